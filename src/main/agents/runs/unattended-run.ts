/** A turn that nobody watches: it runs to its very end, background tasks included, and the ledger says how it went. */
import type { WorkTime } from "@riziro/agent-core/run-limits";
import type { AgentRun } from "@riziro/storage/run-ledger";
import { messageOf } from "@riziro/shared";
import type { RunCompletion } from "@riziro/shared/messages";
import type { RunEntries } from "./entries";
import type { RunLedger } from "./ledger/run-ledger";
import type { RunRequest } from "./request/run-request";

interface UnattendedRequest extends RunRequest {
  /** A trigger that has a run already is never run again. */
  triggerId: string;
}

interface UnattendedOptions {
  /** The caller's name. */
  source: string;
  /** When it is over, the turn is stopped. */
  time: WorkTime;
  /** When its agent has answered, what runs on in the background is waited for no longer than this. */
  leftRunningMs?: number;
}

export interface UnattendedOutcome {
  /** "unproven": the ledger cannot say how it ended, so nobody may do it again on a guess. */
  status: "completed" | "failed" | "unproven";
  error?: string;
  run?: AgentRun;
  /** What the turn has said last about itself; none when it took too long or never began. */
  completion?: RunCompletion | undefined;
}

interface UnattendedPorts {
  runAgentHeadless: RunEntries["runAgentHeadless"];
  findByTrigger: RunLedger["findByTrigger"];
  stop(sessionId: string): Promise<unknown>;
  /** The agent has answered, and waits for its work in the background. */
  isWaiting(sessionId: string): boolean;
  waitsForPerson(sessionId: string): boolean;
}

export type RunUnattended = ReturnType<typeof createUnattendedRuns>;

const LOOK_MS = 60_000;

export function createUnattendedRuns(ports: UnattendedPorts) {
  const { runAgentHeadless, findByTrigger, stop, isWaiting, waitsForPerson } = ports;
  return async (
    request: UnattendedRequest,
    { source, time, leftRunningMs }: UnattendedOptions,
  ): Promise<UnattendedOutcome> => {
    let failure: string | undefined;
    let completion: RunCompletion | undefined;
    /** Why its time is over. */
    let overTime: string | undefined;
    const timer = setInterval(() => {
      overTime = time.whyOver(waitsForPerson(request.sessionId));
      if (!overTime) return;
      clearInterval(timer);
      stop(request.sessionId).catch((error: unknown) => console.warn(`[${source}] 停止 Agent 异常:`, error));
    }, LOOK_MS);
    let patience: NodeJS.Timeout | undefined;
    const isLeftRunning = Promise.withResolvers<true>();
    function waitForWork(): void {
      clearTimeout(patience);
      if (leftRunningMs === undefined || !completion?.backgroundTasksPending) return;
      patience = setTimeout(
        () => (isWaiting(request.sessionId) ? isLeftRunning.resolve(true) : waitForWork()),
        leftRunningMs,
      );
    }
    async function runToItsEnd(): Promise<false> {
      try {
        await runAgentHeadless(request, {
          source,
          limitMs: time.limitMs,
          onError: (message) => (failure = message),
          onComplete(told) {
            completion = told;
            failure = failureOf(told) ?? failure;
            waitForWork();
          },
        });
      } catch (error) {
        failure = messageOf(error);
      } finally {
        clearInterval(timer);
        clearTimeout(patience);
      }
      return false;
    }
    const hasLeftWork = await Promise.race([runToItsEnd(), isLeftRunning.promise]);
    const run = findByTrigger(request.triggerId);
    if (hasLeftWork)
      return { status: failure ? "failed" : "completed", ...(failure && { error: failure }), run, completion };
    if (overTime) return { status: "failed", run, error: overTime };
    return { ...outcomeOf(run, failure), completion };
  };
}

/** What the ledger says goes before every message. */
export function outcomeOf(run: AgentRun | undefined, failure?: string): UnattendedOutcome {
  if (run?.status === "completed") return { status: "completed", run };
  if (run?.status === "stopped") return { status: "failed", run, error: run.failureReason ?? "共享 Run 已停止" };
  if (run?.status === "failed")
    return { status: "failed", run, error: run.failureReason ?? failure ?? "共享 Run 执行失败" };
  if (run) {
    const error = `共享 Run ${run.id} 状态 ${run.status}，执行终态无法确认；不自动重放`;
    return { status: "unproven", run, error };
  }
  return failure
    ? { status: "failed", error: failure }
    : { status: "unproven", error: "无法确认真实 Run 终态：共享账本记录不存在；不自动重放" };
}

function failureOf(completion: RunCompletion): string | undefined {
  const {
    resultErrors,
    stoppedByUser,
    resultSubtype = "success",
    endReason = "completed",
    endReasonLabel,
  } = completion;
  if (resultErrors?.length) return resultErrors.join("\n");
  if (stoppedByUser) return "Agent 已停止";
  if (resultSubtype !== "success") return `Agent 执行失败：${resultSubtype}`;
  return endReason === "completed" ? undefined : (endReasonLabel ?? `Agent 执行结束：${endReason}`);
}
