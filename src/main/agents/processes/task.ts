/** A command that is kept in sight: its output, how it stands, and the way to stop it. */
import { randomBytes } from "node:crypto";
import type { StartedCommand } from "@riziro/agent-core/contract";
import type { SweepEnd } from "@riziro/agent-core/processes";
import { createOutputTail } from "@riziro/agent-core/shell";
import type { BackgroundTaskStatus, TaskOutput } from "@riziro/shared/messages";
import { detachesItself, looksLikeService } from "./service-rule";

export interface TaskOrder extends StartedCommand {
  toolUseId: string;
  /** As the agent has said it, where it has. */
  keepsRunning?: boolean | undefined;
  /** Nobody waits for its call, so the agent has to be told of its end. */
  isBackground: boolean;
}

export type Task = ReturnType<typeof createTask>;

/** A server gets longer than a turn's commands do: it may have connections to close. */
export const TIDY_UP_MS = 2_500;

export function describeStop(pid: number, end: SweepEnd): { ok: boolean; message: string } {
  if (end === "survived") return { ok: false, message: `强制结束进程树 ${pid} 失败` };
  return { ok: true, message: end === "forced" ? `优雅停止超时，已强制结束进程树 ${pid}` : `已优雅结束进程 ${pid}` };
}

export function createTask(order: TaskOrder, onEnded: () => void) {
  const { command, pid, scope, keepsRunning } = order;
  const tail = createOutputTail();
  const ended = Promise.withResolvers<void>();
  let status: BackgroundTaskStatus = "running";
  let summary: string | undefined;
  let exitCode: number | undefined;
  let isService = keepsRunning ?? looksLikeService(command);
  let stops = 0;

  function end(as: BackgroundTaskStatus, words: string): void {
    if (status !== "running") return;
    [status, summary] = [as, words];
    onEnded();
    ended.resolve();
  }

  function endByItself(): void {
    if (stops > 0) return;
    if (exitCode) end("failed", `退出码 ${exitCode}`);
    // How something ended that its shell had let go of, nobody knows.
    else end("completed", detachesItself(command) ? "进程已退出" : "退出码 0");
  }

  return {
    ...order,
    id: randomBytes(4).toString("hex"),
    startTime: Date.now(),
    ended: ended.promise,
    status: () => status,
    isService: () => isService,
    read: (most?: number): TaskOutput => ({
      ...tail.read(most),
      status,
      isComplete: status !== "running",
      ...(summary && { summary }),
    }),

    onOutput: tail.append,
    onExit(code: number): void {
      exitCode = code;
      // A build is over with its shell, even if it leaves a daemon behind.
      if (!isService && !detachesItself(command)) endByItself();
    },
    hasExited: () => exitCode !== undefined,
    /** Nothing of it is left. */
    onGone: endByItself,
    onListening: () => void (isService = keepsRunning ?? true),

    async stop(tidyUpMs = TIDY_UP_MS): Promise<{ ok: boolean; message: string }> {
      stops++;
      try {
        const outcome = describeStop(pid, await scope.stop(tidyUpMs));
        if (outcome.ok) end("stopped", outcome.message);
        return outcome;
      } finally {
        stops--;
      }
    },
    /** The task's scope is being ended by somebody else. */
    abandon: () => end("stopped", "已随本轮停止"),
  };
}
