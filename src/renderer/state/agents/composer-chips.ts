import { mentionLabel, type Chip, type Mention } from "@riziro/shared/quotes";
import { atom } from "jotai";
import type { Store } from "../core-target/core-target-atoms";
import { agentSessionsAtom } from "./session-list";

/** Mentions and quotes on their way into a session's composer, which takes them out. */
export const pendingChipsAtom = atom<readonly { sessionId: string; chip: Chip }[]>([]);

/** They land at the caret, and the composer gets the focus. */
export function addToComposer(store: Store, sessionId: string, ...chips: Chip[]): void {
  store.set(pendingChipsAtom, (pending) => [...pending, ...chips.map((chip) => ({ sessionId, chip }))]);
}

/** A message holds only a session's id; people know it by its title. */
export function mentionNameOf(store: Store, mention: Mention): string {
  const session = mention.kind === "session" && store.get(agentSessionsAtom).find(({ id }) => id === mention.id);
  return session ? session.title : mentionLabel(mention);
}
