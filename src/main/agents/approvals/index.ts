/**
 * The host decides every tool call of an agent (`run-guard.ts`): input guards, a look at the disk, the pure
 * `verdictOn`, then the person. Waiting calls are judged again when the mode changes. A command line counts as reading
 * only when `shared/permissions` understands all of it; what each program does stands in its table (`programs`).
 *
 * A tool of our own says what it does (`effect`); the runtimes' own stand in `shared/permissions/runtime-tools.ts`. What
 * a rewind takes back is written unasked, by whichever tool or command, but for files that programs run or obey by
 * themselves (`ordinary-files.ts`). Deleted unasked is only what the agent has made, or anybody can make anew
 * (`kept-files.ts`).
 */
import type { ApprovalListener, ApprovalPorts, Approvals, KnownFiles, ToolNotice } from "./interface";
import { answerAsParent, answerAsPerson, requestsOf } from "./answers";
import { createRunGuard, type GuardedRun } from "./run-guard";

export type * from "./interface";

export function createApprovals(ports: ApprovalPorts): Approvals {
  const runs = new Set<GuardedRun>();
  const listeners = new Set<ApprovalListener>();
  const notices: ToolNotice[] = [];
  let files: KnownFiles = { canBringBack: () => Promise.resolve(false), changesOf: () => Promise.resolve(null) };

  const emit: ApprovalListener = (sessionId, event) => {
    ports.emit(sessionId, event);
    for (const listener of listeners) {
      try {
        listener(sessionId, event);
      } catch (error) {
        console.error(`[Agent 权限] 请求的消息没有送到: sessionId=${sessionId}`, error);
      }
    }
  };

  function close(run: GuardedRun): void {
    runs.delete(run);
    run.close();
  }

  return {
    answer: (answer) => answerAsPerson(runs, answer),
    follow(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    connectCaptures: (known) => void (files = known),
    addNotice: (notice) => void notices.push(notice),
    guard(toGuard) {
      const run = createRunGuard(toGuard, {
        ...ports,
        emit,
        notices,
        canBringBack: (paths) => files.canBringBack(toGuard.sessionId, paths),
        async filesMadeHere() {
          const changes = await files.changesOf(toGuard.sessionId).catch(() => null);
          return new Set(changes?.filter(({ kind }) => kind === "created").map(({ path }) => path));
        },
      });
      runs.add(run);
      return {
        offer: run.offer,
        canUseTool: run.canUseTool,
        permissionMode: run.permissionMode,
        setMode: run.setMode,
        hearResults: run.hearResults,
        close: () => close(run),
      };
    },
    pendingRequests: () => requestsOf(runs),
    askPerson: async (sessionId, question, signal) =>
      [...runs].findLast((run) => run.sessionId === sessionId)?.askPerson(question, signal),
    answerAsParent: (...answer) => answerAsParent(runs, ...answer),
    forgetSession(sessionId) {
      for (const run of runs) {
        if (run.sessionId !== sessionId) continue;
        run.waiting.refuseAll("会话已结束");
        close(run);
      }
    },
  };
}
