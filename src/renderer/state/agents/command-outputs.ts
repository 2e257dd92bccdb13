/** What commands print while their calls wait for them. Their results take its place. */
import { atom, useAtomValue } from "jotai";
import { useMemo } from "react";
import type { Store } from "../core-target/core-target-atoms";

/**
 * Keyed by tool use id. The session id is kept beside the text so that one session's entries can
 * be dropped together.
 */
const outputsAtom = atom<ReadonlyMap<string, { sessionId: string; output: string }>>(new Map());

/**
 * Each note replaces the text held for its call instead of adding to it. The map is copied because
 * jotai tells subscribers only of a new reference.
 */
export const noteCommandOutput = (store: Store, sessionId: string, toolUseId: string, output: string): void =>
  store.set(outputsAtom, (outputs) => new Map(outputs).set(toolUseId, { sessionId, output }));

export function forgetCommandOutputs(store: Store, sessionId: string): void {
  const outputs = store.get(outputsAtom);
  const others = [...outputs].filter(([, each]) => each.sessionId !== sessionId);
  if (others.length < outputs.size) store.set(outputsAtom, new Map(others));
}

export const useCommandOutput = (toolUseId: string): string | undefined =>
  useAtomValue(useMemo(() => atom((get) => get(outputsAtom).get(toolUseId)?.output), [toolUseId]));
