/** How an agent, on any runtime, reads the output of a background task and stops it. */
import { setTimeout as wait } from "node:timers/promises";
import { defineAgentTool, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import type { SessionRegistry } from "./session-registry";
import type { Task } from "./task";
import { headingOf, reportOf } from "./task-words";

const server = "background";
const MOST_READ_CHARACTERS = 20_000;
const USUAL_WAIT_MS = 5_000;
const LONGEST_WAIT_MS = 30_000;
const task_id = z.string().describe("The id that was answered when the task was started.");

export function createTaskTools(registry: Pick<SessionRegistry, "find" | "attend">): AgentTool[] {
  const read = defineAgentTool({
    server,
    name: "TaskOutput",
    knownAs: "TaskOutput",
    leaves: "nothing",
    description: "Reads how a background task stands, and the end of its output.",
    input: () =>
      z.object({
        task_id,
        block: z.boolean().optional().describe("Wait for the task to end, at most for `timeout`."),
        timeout: z.number().optional().describe(`Milliseconds. Default ${USUAL_WAIT_MS}, at most ${LONGEST_WAIT_MS}.`),
      }),
    // `block` decides whether the call waits; without it `timeout` has no effect and the report
    // shows the task as it stands now. A `timeout` of 60000 is cut to 30000. A task that outlasts
    // the wait is not touched, and its report says that it still runs.
    async run({ task_id, block, timeout = USUAL_WAIT_MS }, { signal }) {
      const task = registry.find(task_id);
      if (block) await registry.attend(task, () => endOf(task, Math.min(timeout, LONGEST_WAIT_MS), signal));
      return textOutcome(reportOf(task, MOST_READ_CHARACTERS));
    },
  });

  const stop = defineAgentTool({
    server,
    name: "TaskStop",
    knownAs: "TaskStop",
    leaves: "nothing",
    description: "Stops a background task of this session, with everything that it has started.",
    input: () =>
      z.object({
        task_id: task_id.optional(),
        shell_id: z.string().optional().describe("Older name of task_id."),
      }),
    // The order of the two names matters: the default of `task_id` reads `shell_id`, which must be
    // bound by then. Where both are given, `task_id` wins.
    async run({ shell_id = "", task_id = shell_id }) {
      const task = registry.find(task_id);
      await registry.attend(task, () => stopTask(task));
      return textOutcome(headingOf(task));
    },
  });
  return [read, stop];
}

/**
 * A task that has already ended is left as it is, so stopping twice does no harm. After a failed
 * stop the task still counts as running, so a later call tries again.
 */
export async function stopTask(task: Task): Promise<void> {
  if (task.status() !== "running") return;
  const { ok, message } = await task.stop();
  if (!ok) throw new Error(`后台任务停止失败: ${message}`);
}

async function endOf(task: Task, mostMs: number, signal: AbortSignal): Promise<void> {
  const over = new AbortController();
  // The caller's signal cuts the wait short, and a negative time counts as 0.
  const timeUp = wait(Math.max(mostMs, 0), undefined, { signal: AbortSignal.any([signal, over.signal]) });
  // An aborted wait rejects; the catch turns that into an ordinary end, so the caller still gets
  // its report.
  await Promise.race([task.ended, timeUp.catch(() => {})]);
  // Clears the timer when the task has ended first; otherwise it would stay pending for up to 30
  // seconds.
  over.abort();
}
