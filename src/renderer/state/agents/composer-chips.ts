import type { BrowserFileSelection } from "@riziro/shared/messages";
import { mentionLabel, quoteFrom, type Chip, type Mention, type Quote } from "@riziro/shared/quotes";
import { atom, useAtomValue, type Getter } from "jotai";
import { useMemo } from "react";
import { legiblePath } from "../../lib/display-path";
import type { Store } from "../core-target/core-target-atoms";
import { agentSessionsAtom } from "./session-list";
import { skillNamesAtom } from "./skill-names";

type PendingChip = { sessionId: string } & (
  | { chip: Chip }
  /** Whoever works elsewhere goes on there. */
  | { selected?: Quote; before?: Quote }
);

/** Mentions and quotes on their way into a session's composer, which takes them out. */
export const pendingChipsAtom = atom<readonly PendingChip[]>([]);

/** The chips land at the caret, and the composer gets the focus. */
export function addToComposer(store: Store, sessionId: string, ...chips: Chip[]): void {
  store.set(pendingChipsAtom, (pending) => [...pending, ...chips.map((chip) => ({ sessionId, chip }))]);
}

/** What stands selected in a file that the browser shows, by session. */
const selectedPassages = atom<ReadonlyMap<string, Quote>>(new Map());

/** The composer holds the passage until another one is selected, or none. */
export function quoteSelection(store: Store, { sessionId, text, filePath }: BrowserFileSelection): void {
  const passages = new Map(store.get(selectedPassages));
  const before = passages.get(sessionId);
  const selected = text ? quoteFrom({ sourceType: "file", path: filePath }, text) : undefined;
  if (selected) passages.set(sessionId, selected);
  else passages.delete(sessionId);
  store.set(selectedPassages, passages);
  store.set(pendingChipsAtom, (pending) => [...pending, { sessionId, selected, before }]);
}

/** A message holds only ids; people know sessions and Skills by their names. */
function nameIn(get: Getter, mention: Mention): string {
  const { kind, id } = mention;
  const known =
    kind === "session"
      ? get(agentSessionsAtom).find((session) => session.id === id)?.title
      : kind === "skill" && get(skillNamesAtom).get(id);
  return known || legiblePath(mentionLabel(mention));
}

export const mentionNameOf = (store: Store, mention: Mention) => nameIn(store.get, mention);

export function useMentionName({ kind, id }: Mention): string {
  return useAtomValue(useMemo(() => atom((get) => nameIn(get, { kind, id })), [kind, id]));
}
