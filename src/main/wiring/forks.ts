import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { createCheckpoints, createForks } from "../forks";
import type { Runs } from "../runs";
import type { Base } from "./base";
import type { CapturesArea } from "./captures";
import type { wireContext } from "./context";
import type { EnvironmentArea } from "./environment";
import type { FilesArea } from "./files";
import type { PicturesArea } from "./pictures";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";
import type { VisualizationsArea } from "./visualizations";

interface AreasBelow {
  services: Services;
  environment: EnvironmentArea;
  sessions: SessionsArea;
  files: FilesArea;
  captures: CapturesArea;
  visualizations: Pick<VisualizationsArea, "passOn">;
  pictures: Pick<PicturesArea, "passOn">;
  context: ReturnType<typeof wireContext>;
}

/** Checkpoints go along with the runs, and forks and handoffs stand on them: so the runs are connected afterwards. */
export function wireForks(
  base: Base,
  { services, environment, sessions, files, captures, visualizations, pictures, context }: AreasBelow,
) {
  const { layout, desktop } = base;
  const { checkpointsDir } = resolveSessionStorePaths(layout.configDir);
  const checkpoints = createCheckpoints({ rootDir: checkpointsDir, git: environment.git });
  sessions.addSessionData({ kind: " Pi 文件检查点", onMove: "runtime", remove: ({ id }) => checkpoints.remove(id) });

  return {
    companion: checkpoints.companion,
    finishCheckpoints: checkpoints.settled,
    connectRuns(runs: Runs): void {
      createForks({
        layout,
        sessions,
        runs,
        checkpoints,
        historyRewritten: (sessionId) => runs.emitEvent(sessionId, { type: "history_rewritten" }),
        attachedTo: files.attachedTo,
        findChannel: (id) => services.channels.store.find(id),
        copiedIntoForks: [
          {
            name: " Graph JSONL ",
            pass: (fork) => context.graphs.fork(fork.sourceSessionId, fork.newSessionId, fork.cutAt),
          },
          {
            name: " Du Vuzuzod 账本",
            pass: (fork) => context.forkHarnessLog(fork.sourceSessionId, fork.newSessionId, fork.cutAt),
          },
          { name: "分叉边界", pass: captures.recordFork },
          {
            name: "可视化",
            pass: (fork) => visualizations.passOn(fork.sourceSessionId, fork.newSessionId, fork.cutAt),
          },
          { name: "图片", pass: (fork) => pictures.passOn(fork.sourceSessionId, fork.newSessionId, fork.cutAt) },
        ],
      }).registerHandlers(desktop.messages);
    },
  };
}
