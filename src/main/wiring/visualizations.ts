import { homedir } from "node:os";
import type { ToolServers } from "../agent-setup/tool-servers";
import type { Runs } from "../runs";
import { createVisualizations } from "../visualizations";
import type { Base } from "./base";
import type { FilesArea } from "./files";
import type { SessionsArea } from "./sessions";

interface AreasBelow {
  sessions: SessionsArea;
  files: FilesArea;
  runs(): Runs;
}

export type VisualizationsArea = ReturnType<typeof wireVisualizations>;

/** Agents answer with charts and pages. */
export function wireVisualizations(base: Base, { sessions, files, runs }: AreasBelow) {
  const { layout, desktop } = base;
  const visualizations = createVisualizations({
    folder: layout.visualizationsDir,
    homeDir: homedir(),
    schemes: desktop.schemes,
    dialogs: desktop.dialogs,
    getSession: sessions.getSession,
    hasWorkspace: (id) => sessions.getWorkspace(id) !== undefined,
    foldersInReach: files.foldersInReach,
    safetyCheck: files.safetyCheck,
    turnOf(sessionId) {
      const turn = runs().ownerOf(sessionId);
      return turn && { isStopping: turn.isStopping, isPlanning: turn.permissionMode() === "plan" };
    },
    changed: (record) =>
      runs().emitEvent(record.sessionId, { type: "visualization_updated", sessionId: record.sessionId, record }),
  });
  visualizations.registerHandlers(desktop.messages);
  sessions.addSessionData({ kind: "可视化", onMove: "stays", at: ({ id }) => visualizations.pathOf(id) });
  const toolServers: ToolServers = {
    visualization: (turn) => (sessions.getSession(turn.sessionId)?.workspaceId ? visualizations.toolsFor(turn) : []),
  };
  return { toolServers, passOn: visualizations.passOn };
}
