import { atom } from "jotai";
import { atomWithStorage } from "jotai/utils";

const onFirstRead = { getOnInit: true };

export const sidebarCollapsedAtom = atomWithStorage("riziro-sidebar-collapsed", false, undefined, onFirstRead);
export const listWidthAtom = atomWithStorage("riziro-sidebar-width", 246, undefined, onFirstRead);

/** Which conversations the list shows. */
export const listViewAtom = atom<"current" | "archived">("current");
export const searchOpenAtom = atom(false);
/** The conversation whose deletion the user has asked for and not yet confirmed. */
export const pendingDeletionAtom = atom<string | null>(null);
