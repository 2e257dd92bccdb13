import { atom } from "jotai";
import { remembered } from "../../lib/remembered";
import { activeMainViewAtom } from "../../state";

const narrowWindow = matchMedia("(width < 720px)");
const isDrawerOpenAtom = atom(false);

/** There is no room for the list beside a conversation: it is put away, and lies over it when it is asked for. */
export const isNarrowAtom = atom(narrowWindow.matches);
isNarrowAtom.onMount = (set) => {
  const follow = () => set(narrowWindow.matches);
  follow();
  narrowWindow.addEventListener("change", follow);
  return () => narrowWindow.removeEventListener("change", follow);
};

/** What the user has chosen for a wide window comes back with the room. */
const isPutAwayAtom = remembered("riziro-sidebar-collapsed", false);
/** The list would not be there beside a conversation either. */
export const isListHiddenAtom = atom((get) => (get(isNarrowAtom) ? !get(isDrawerOpenAtom) : get(isPutAwayAtom)));
/** The list belongs to the conversations: a page that covers them stands beside the rail, and opening the list leaves it. */
export const sidebarCollapsedAtom = atom(
  (get) => get(activeMainViewAtom) !== "conversations" || get(isListHiddenAtom),
  (get, set, isCollapsed: boolean) => {
    if (!isCollapsed) set(activeMainViewAtom, "conversations");
    if (get(isNarrowAtom)) set(isDrawerOpenAtom, !isCollapsed);
    else set(isPutAwayAtom, isCollapsed);
  },
);
export const listWidthAtom = remembered("riziro-sidebar-width", 246);

/** Which sessions the list shows. */
export const listViewAtom = atom<"current" | "archived">("current");
export const searchOpenAtom = atom(false);

/** "all" lists the sessions of a mode, "open" those that have a tab. The same session can stand in both. */
export type ListName = "all" | "open";
/** The tabs show the same already, and the list above has them too. */
export const openListShownAtom = remembered("riziro-open-sessions-shown", false);
export const renamedRowAtom = atom<{ list: ListName; id: string } | null>(null);

/** Sessions for which a model is thinking of a title. */
export const regeneratingTitleIdsAtom = atom<readonly string[]>([]);

export const foldedWorkspaceIdsAtom = remembered<readonly string[]>("riziro-folded-workspaces", [], Array.isArray);
/** Of which sessions the person has shown (true) or hidden the children, whether or not these are at work. */
export const openFamiliesAtom = atom<Readonly<Record<string, boolean>>>({});
/** How many more sessions than at first each workspace shows. */
export const extraCountsAtom = atom<Readonly<Record<string, number>>>({});

export const newProjectOpenAtom = atom(false);
/** The session for which the person is choosing another workspace. */
export const movedSessionIdAtom = atom<string | null>(null);

interface PendingDeletion {
  title: string;
  /** What is deleted, unless the warning names it. */
  name?: string;
  warning: string;
  confirmLabel: string;
  confirmTestId?: string;
  busyLabel?: string;
  /** Heads the host's words when it refuses. */
  failure: string;
  /** Whether the Core is still selected that has it. */
  isSameCore(): boolean;
  remove(): Promise<void>;
}
/** What the user has asked to delete and not yet confirmed. */
export const pendingDeletionAtom = atom<PendingDeletion | null>(null);
