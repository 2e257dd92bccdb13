/*
 * Joins visualizations to sessions, files and runs, so that agents can make them in a turn and
 * pages hear of changes. Those of a Core are read over its connection but framed and saved here.
 * The session data entry tells where the files lie and what happens to them on a move or a fork.
 */
import { homedir } from "node:os";
import { createVisualizations } from "../viewing/visualizations";
import type { Areas } from "./areas";

/** Agents answer with charts and pages. */
export function wireVisualizations({ layout, core, desktop, sessions, files, runs }: Areas): void {
  const visualizations = createVisualizations({
    folder: layout.visualizationsDir,
    homeDir: homedir(),
    schemes: desktop.schemes,
    dialogs: desktop.dialogs,
    getSession: sessions.getSession,
    hasWorkspace: (id) => sessions.getWorkspace(id) !== undefined,
    foldersInReach: files.foldersInReach,
    safetyCheck: files.safetyCheck,
    // Asked when needed, because the owner and its permission mode change. Without a running turn
    // the answer is undefined, which differs from a turn that is not planning.
    turnOf(sessionId) {
      const turn = runs.ownerOf(sessionId);
      return turn && { isStopping: turn.isStopping, isPlanning: turn.permissionMode() === "plan" };
    },
    changed: (record) =>
      runs.emitEvent(record.sessionId, { type: "visualization_updated", sessionId: record.sessionId, record }),
  });
  visualizations.registerHandlers(desktop.messages);
  // Visualizations of a Core are shown by pages of this desktop, and saved on it.
  core.answerOnDesktop({
    "visualization:read": async ({ window }, input) =>
      visualizations.framed(await core.askFor(window)("visualization:read", input)),
    // Both the content and the state of the view come from the Core that this window works with.
    // The content is read first: if that fails, nothing is saved. It goes to save as it was read,
    // without the framing that a read for display gets.
    async "visualization:export"({ window }, input) {
      const ask = core.askFor(window);
      const content = await ask("visualization:read", input);
      return visualizations.save({ content, state: await ask("visualization:view-state", input) }, window);
    },
  });
  sessions.addSessionData({
    kind: "可视化",
    onMove: "stays",
    at: ({ id }) => visualizations.pathOf(id),
    packedAs: (id) => `sessions/visualizations/${id}`,
    comesFrom: { turns: "noted with them", follow: visualizations.followHistory },
    // A fork takes over what belongs to the calls it kept, up to the point where the history was
    // cut.
    onFork: ({ sourceSessionId, newSessionId, callIds, cutAt: until }) =>
      visualizations.passOn(sourceSessionId, newSessionId, { callIds, until }),
  });
  runs.addTools({
    name: "visualization",
    group: "preview",
    // A session without a workspace gets no visualization tools.
    toolsFor: (turn) => (sessions.getSession(turn.sessionId)?.workspaceId ? visualizations.toolsFor(turn) : []),
  });
}
