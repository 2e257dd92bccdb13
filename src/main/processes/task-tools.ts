/** How an agent, on either runtime, starts work in the background, reads its output and stops it. */
import { setTimeout as wait } from "node:timers/promises";
import { BACKGROUND_SHELL_TOOL, defineAgentTool, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import type { Shell } from "@riziro/agent-core/shell";
import * as z from "zod";
import type { SessionRegistry } from "./session-registry";
import type { Task } from "./task";
import { headingOf, reportOf } from "./task-words";

export interface ToolPlace {
  registry: Pick<SessionRegistry, "add" | "find" | "attend">;
  shell: Shell;
  cwd: string;
}

const server = "background";
const MOST_READ_CHARACTERS = 20_000;
const USUAL_WAIT_MS = 5_000;
const LONGEST_WAIT_MS = 30_000;
const task_id = z.string().describe("The id that was answered when the task was started.");

export function createTaskTools({ registry, shell, cwd }: ToolPlace): AgentTool[] {
  // The answer comes when the command has started, not when it ends, so the promise of
  // `runCommand` is never awaited here. Only `started` is, and the `watch` callback settles it.
  const start = defineAgentTool({
    ...{ server, name: BACKGROUND_SHELL_TOOL, knownAs: "Bash" },
    description:
      "Starts a shell command in the background and answers at once with its task id. Use it for servers, watchers, " +
      "and builds or tests that take minutes; do not add `&` or `nohup`. It goes on after your reply, the user can " +
      "see and stop it, and you are woken with its output when it ends: so end your reply rather than poll or sleep.",
    input: z.object({
      command: z.string().min(1),
      description: z.string().optional().describe("What it is for, in a few words of the user's language."),
      keeps_running: z.boolean().optional().describe("True for a server or watcher, which has no end to wait for."),
    }),
    async run({ command, description: intent, keeps_running: keepsRunning }, { toolUseId }) {
      const started = Promise.withResolvers<Task>();
      const order = { command, toolUseId, intent, keepsRunning, isBackground: true };
      // Both output callbacks are empty because the output takes another way: the shell hands the
      // running command to `watch`, and what the registry returns goes back to the shell.
      shell
        .runCommand(command, {
          ...{ cwd, onStdout() {}, onStderr() {} },
          watch(running) {
            // `order` is spread last, so its fields win over fields of the same name in `running`.
            const { task, watch } = registry.add({ ...running, ...order });
            started.resolve(task);
            return watch;
          },
        })
        .catch(started.reject);
      const { id } = await started.promise;
      return textOutcome(`已在后台启动，任务 ID：${id}。结束时会通知你；TaskOutput 读取输出，TaskStop 停止。`);
    },
  });

  const read = defineAgentTool({
    ...{ server, name: "TaskOutput", knownAs: "TaskOutput" },
    description: "Reads how a background task stands, and the end of its output.",
    input: z.object({
      task_id,
      block: z.boolean().optional().describe("Wait for the task to end, at most for `timeout`."),
      timeout: z.number().optional().describe(`Milliseconds. Default ${USUAL_WAIT_MS}, at most ${LONGEST_WAIT_MS}.`),
    }),
    async run({ task_id, block, timeout = USUAL_WAIT_MS }, { signal }) {
      const task = registry.find(task_id);
      // Without `block` the report comes at once. With it, a missing timeout waits up to 5000 ms,
      // and 60000 is cut to 30000. Running out of time is no error: the task is then reported as
      // it stands.
      if (block) await registry.attend(task, () => endOf(task, Math.min(timeout, LONGEST_WAIT_MS), signal));
      return textOutcome(reportOf(task, MOST_READ_CHARACTERS));
    },
  });

  const stop = defineAgentTool({
    ...{ server, name: "TaskStop", knownAs: "TaskStop" },
    description: "Stops a background task of this session, with everything that it has started.",
    input: z.object({ task_id }),
    async run({ task_id }) {
      const task = registry.find(task_id);
      await registry.attend(task, () => stopTask(task));
      return textOutcome(headingOf(task));
    },
  });
  return [start, read, stop];
}

/**
 * A task that is no longer running is left alone, so stopping it twice does no harm. A stop that
 * did not work is thrown, so that no caller takes it for done.
 */
export async function stopTask(task: Task): Promise<void> {
  if (task.status() !== "running") return;
  const { ok, message } = await task.stop();
  if (!ok) throw new Error(`后台任务停止失败: ${message}`);
}

async function endOf(task: Task, mostMs: number, signal: AbortSignal): Promise<void> {
  const over = new AbortController();
  // Whichever comes first ends the wait: the end of the task, the time, or the caller's abort. A
  // negative time counts as zero.
  const timeUp = wait(Math.max(mostMs, 0), undefined, { signal: AbortSignal.any([signal, over.signal]) });
  // An aborted timer rejects; the catch turns that into an ordinary end of the wait, and keeps the
  // abort below from becoming an unhandled rejection.
  await Promise.race([task.ended, timeUp.catch(() => {})]);
  // When the task ended first, this clears the timer, which would otherwise run on for up to 30
  // seconds.
  over.abort();
}
