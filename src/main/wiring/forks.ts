/*
 * Registers the folder of checkpoints as data of a session, then creates the forks with their
 * ports and registers their handlers. The checkpoints do not go along with a fork.
 */
import { join } from "node:path";
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { createForks } from "../way-back/forks";
import type { Areas } from "./areas";

export function wireForks({ layout, desktop, services, sessions, runs, runtimeMemories }: Areas): void {
  const { checkpointsDir } = resolveSessionStorePaths(layout.configDir);
  // Earlier versions took them before each turn.
  sessions.addSessionData({
    kind: "Pi 文件检查点",
    onMove: "runtime",
    at: ({ id }) => join(checkpointsDir, id),
    onFork: "nothing",
    comesFrom: { outlivesTurns: "only earlier versions have read them" },
  });
  const forks = createForks({
    layout,
    sessions,
    runs,
    memories: runtimeMemories,
    // Sent as an event of the session's run, so whoever follows that run learns of it.
    historyRewritten: (sessionId) => runs.emitEvent(sessionId, { type: "history_rewritten" }),
    findChannel: (id) => services.channels.store.find(id),
  });
  forks.registerHandlers(desktop.messages);
}
