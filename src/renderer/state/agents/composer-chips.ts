import { mentionLabel, type Chip, type Mention } from "@riziro/shared/quotes";
import { atom, useAtomValue, type Getter } from "jotai";
import { useMemo } from "react";
import type { Store } from "../core-target/core-target-atoms";
import { agentSessionsAtom } from "./session-list";
import { skillNamesAtom } from "./skill-names";

/** Mentions and quotes on their way into a session's composer, which takes them out. */
export const pendingChipsAtom = atom<readonly { sessionId: string; chip: Chip }[]>([]);

/** They land at the caret, and the composer gets the focus. */
export function addToComposer(store: Store, sessionId: string, ...chips: Chip[]): void {
  store.set(pendingChipsAtom, (pending) => [...pending, ...chips.map((chip) => ({ sessionId, chip }))]);
}

/** A message holds only ids; people know sessions and Skills by their names. */
function nameIn(get: Getter, mention: Mention): string {
  const { kind, id } = mention;
  const known =
    kind === "session"
      ? get(agentSessionsAtom).find((session) => session.id === id)?.title
      : kind === "skill" && get(skillNamesAtom).get(id);
  return known || mentionLabel(mention);
}

export const mentionNameOf = (store: Store, mention: Mention) => nameIn(store.get, mention);

export function useMentionName({ kind, id }: Mention): string {
  return useAtomValue(useMemo(() => atom((get) => nameIn(get, { kind, id })), [kind, id]));
}
