import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { createCheckpoints, createForks } from "../forks";
import type { With } from "./areas";

export function wireForks(areas: With<"services" | "environment" | "sessions" | "files" | "runs">) {
  const { layout, desktop, services, environment, sessions, files, runs } = areas;
  const { checkpointsDir } = resolveSessionStorePaths(layout.configDir);
  const checkpoints = createCheckpoints({ rootDir: checkpointsDir, git: environment.git });
  sessions.addSessionData({ kind: " Pi 文件检查点", onMove: "runtime", remove: ({ id }) => checkpoints.remove(id) });
  runs.addCompanion(checkpoints.companion);
  const forks = createForks({
    layout,
    sessions,
    runs,
    checkpoints,
    historyRewritten: (sessionId) => runs.emitEvent(sessionId, { type: "history_rewritten" }),
    attachedTo: files.attachedTo,
    findChannel: (id) => services.channels.store.find(id),
  });
  forks.registerHandlers(desktop.messages);
  return {
    addForkData: forks.addForkData,
    removeCheckpoints: checkpoints.remove,
    finishCheckpoints: checkpoints.settled,
  };
}
