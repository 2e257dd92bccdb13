import { atom } from "jotai";
import { atomWithStorage, createJSONStorage } from "jotai/utils";

/** A window begins as the last one was left, and then goes its own way. */
function remembered<Value>(key: string, initial: Value) {
  const storage = createJSONStorage<Value>(() => localStorage);
  return atomWithStorage(key, initial, { ...storage, subscribe: undefined }, { getOnInit: true });
}

export const sidebarCollapsedAtom = remembered("riziro-sidebar-collapsed", false);
export const listWidthAtom = remembered("riziro-sidebar-width", 246);

/** Which conversations the list shows. */
export const listViewAtom = atom<"current" | "archived">("current");
export const searchOpenAtom = atom(false);

/** "all" lists conversations by day, "open" those that have a tab. The same conversation can stand in both. */
export type ListName = "all" | "open";
export const renamedRowAtom = atom<{ list: ListName; id: string } | null>(null);

export interface PendingDeletion {
  id: string;
  title: string;
  /** Whether the Core is still selected that has the conversation. */
  isSameCore(): boolean;
}
/** What the user has asked to delete and not yet confirmed. */
export const pendingDeletionAtom = atom<PendingDeletion | null>(null);
