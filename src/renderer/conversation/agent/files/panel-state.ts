import type { GitWorktree } from "@riziro/shared/messages";
import { atom } from "jotai";
import { remembered } from "../../../lib/remembered";
import {
  narrowestConversation,
  rightSurfaceShownAtom,
  roomWidthAtom,
  shownSplitAtom,
  workWidthWithoutFilesAtom,
} from "../../../state";
import { agentStateOf } from "../../../state/agents";
import { agentFileChangesIn } from "./changes/agent-file-changes";

export const PANEL_WIDTHS = { narrowest: 280, widest: 760 };
const usualWidth = 340;
const FILE_VIEWS = ["session", "workspace", "changes"] as const;
export type FileView = (typeof FILE_VIEWS)[number];

/**
 * Where the panel stands: beside the conversation; in a narrow window over it, until something else is done; and where
 * other work has the room beside the conversation, among the tabs of that.
 */
export const filePanelPlaceAtom = atom((get): "beside" | "over" | "among-tabs" => {
  const hasWork = get(rightSurfaceShownAtom);
  const main = get(roomWidthAtom) - (hasWork ? get(workWidthWithoutFilesAtom) : 0);
  const conversation = get(shownSplitAtom) ? main / 2 : main;
  if (conversation >= narrowestConversation + usualWidth) return "beside";
  return hasWork ? "among-tabs" : "over";
});
const keptOpenAtom = remembered("riziro-file-panel-open", false);
export const openOverAtom = atom(false);
export const filePanelOpenAtom = atom(
  (get) => get(get(filePanelPlaceAtom) === "over" ? openOverAtom : keptOpenAtom),
  (get, set, isOpen: boolean) => set(get(filePanelPlaceAtom) === "over" ? openOverAtom : keptOpenAtom, isOpen),
);
export const filePanelWidthAtom = remembered("riziro-file-panel-width", usualWidth);
/** Null until the person has chosen one. */
export const fileViewAtom = remembered<FileView | null>("riziro-file-panel-view", null, (stored) =>
  FILE_VIEWS.includes(stored as FileView),
);

function createPanelState(sessionId: string) {
  const agentChanges = atom((get) => agentFileChangesIn(get(agentStateOf(sessionId).messages)));
  /** What the agent has done before this window was there is no news. */
  const seenUntil = atom(Date.now());
  return {
    agentChanges,
    seenUntil,
    hasUnseenChanges: atom((get) =>
      get(agentChanges).some(({ at, isByCommand }) => !isByCommand && at > get(seenUntil)),
    ),
    expanded: atom<ReadonlySet<string>>(new Set<string>()),
    selected: atom<readonly string[]>([]),
    /** The folders among the listed rows. */
    folders: new Set<string>(),
    /** The row that comes into view as soon as it is drawn. */
    revealed: atom<string | null>(null),
    renamed: atom<string | null>(null),
    /** Whose changes are listed; null for what the session works on. */
    worktree: atom<GitWorktree | null>(null),
    /** The change that was looked at last. */
    openedChange: atom<string | null>(null),
    /** The line counts of each changed file when the person last saw it; null before the first listing. */
    seenCounts: atom<ReadonlyMap<string, string> | null>(null),
  };
}

const states = new Map<string, ReturnType<typeof createPanelState>>();

/** A session's panel is found as it was left. */
export function panelStateOf(sessionId: string) {
  if (!states.has(sessionId)) states.set(sessionId, createPanelState(sessionId));
  return states.get(sessionId)!;
}
