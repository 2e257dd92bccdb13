/*
 * Answers the page's requests about what sessions have running: listing, counting, reading output
 * and stopping. Object requests are parsed first, then the session's registry is looked up in a
 * map that the caller owns and keeps changing. Nothing here creates a registry, so a session
 * without one has an empty list, and its tasks count as not found.
 */
import { isSameProcess, sweep } from "@riziro/agent-core/processes";
import type { PageMessages } from "@riziro/desktop";
import { readThrough } from "@riziro/shared";
import * as z from "zod";
import { noSuchTask, type SessionRegistry } from "./session-registry";
import { describeStop, TIDY_UP_MS } from "./task";
import { stopTask } from "./task-tools";

const ofSession = z.object({ sessionId: z.string() });
const ofTask = ofSession.extend({ taskId: z.string() });
const outputRequest = ofTask.extend({ tail: z.int().positive().optional() });
const stopRequest = ofTask.extend({ type: z.string().optional() });
const killRequest = ofSession.extend({ pid: z.int(), startTime: z.number() });

const read = <Value>(schema: z.ZodType<Value>, sent: unknown): Value => readThrough(schema, sent, "无效的后台任务请求");

export function registerProcessHandlers(
  messages: PageMessages,
  registries: ReadonlyMap<string, SessionRegistry>,
  { stopSubAgent }: { stopSubAgent(sessionId: string, taskId: string): Promise<void> },
) {
  // An unknown session gives the same error as an unknown task, which `find` throws itself.
  function taskOf({ sessionId, taskId }: z.output<typeof ofTask>) {
    const registry = registries.get(sessionId);
    if (!registry) throw noSuchTask(taskId);
    return registry.find(taskId);
  }
  const listOf = (sessionId: string) => registries.get(sessionId)?.list() ?? [];

  messages.handle("agent:list-session-processes", (_, sent) => listOf(read(ofSession, sent).sessionId));
  messages.handle("agent:get-session-process-count", (_, sessionId) => listOf(sessionId).length);
  messages.handle("agent:get-task-output", (_, sent) => {
    const request = read(outputRequest, sent);
    return taskOf(request).read(request.tail);
  });
  messages.handle("agent:stop-task", async (_, sent) => {
    const { type = "shell", ...request } = read(stopRequest, sent);
    // This comes before the lookup because sub-agents are stopped through their own port, and
    // `taskOf` would throw for an id that the registry does not hold.
    if (type === "agent") return stopSubAgent(request.sessionId, request.taskId);
    const task = taskOf(request);
    if (type !== "shell") throw new Error(`后台任务类型不匹配: 期望 ${type}，实际 shell`);
    await stopTask(task);
  });

  // The page only points at a row. What is signalled is found anew, among the session's own.
  messages.handle("agent:kill-process", async (_, sent) => {
    const { sessionId, ...named } = read(killRequest, sent);
    const registry = registries.get(sessionId);
    // Looks before searching, so that a process that has ended since the page drew its row is no
    // longer found.
    const isFresh = await registry?.look();
    const row = registry?.list().find((one) => isSameProcess(one, named));
    if (!registry || !row) return { ok: false, message: "进程已退出，或不属于当前会话" };
    // A task is stopped through its own object, which does not depend on the look having
    // succeeded.
    if (row.task) return registry.find(row.task.id).stop();
    // After a failed look the leftovers are those of an earlier survey, and the system may have
    // given the pid to another process since.
    if (!isFresh) return { ok: false, message: "暂时无法确认这个进程，请稍后重试" };
    const end = await sweep({ roots: [{ pid: row.pid, startedAt: Date.now() }] }, TIDY_UP_MS);
    // Looks again before answering, so that the list already reflects the sweep.
    await registry.look();
    return describeStop(row.pid, end);
  });
}
