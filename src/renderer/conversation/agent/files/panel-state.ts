import { atom } from "jotai";
import { remembered } from "../../../lib/remembered";
import { agentStateOf } from "../../../state/agents";
import { agentFileChangesIn } from "./changes/agent-file-changes";

export const PANEL_WIDTHS = { narrowest: 280, widest: 760 };
export const FILE_VIEWS = ["session", "workspace", "changes"] as const;
export type FileView = (typeof FILE_VIEWS)[number];

export const filePanelOpenAtom = remembered("riziro-file-panel-open", false);
export const filePanelWidthAtom = remembered("riziro-file-panel-width", 340);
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
    hasUnseenChanges: atom((get) => get(agentChanges).some(({ at }) => at > get(seenUntil))),
    expanded: atom<ReadonlySet<string>>(new Set<string>()),
    selected: atom<readonly string[]>([]),
    /** The row that comes into view as soon as it is drawn. */
    revealed: atom<string | null>(null),
    renamed: atom<string | null>(null),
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
