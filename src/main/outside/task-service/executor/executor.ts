/** Carries a task through as one unattended turn in a session of its own. */
import { createWorkTime, type WorkTime } from "@riziro/agent-core/run-limits";
import type { AgentRun } from "@riziro/storage/run-ledger";
import { messageOf } from "@riziro/shared";
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import { byKind, fromWire } from "@riziro/shared/permissions";
import type { AppSettings } from "@riziro/shared/settings";
import type { SharedRuns, SharedSessions } from "../../core";
import type { TaskConfig } from "../config";
import type { TaskExecutor, TaskReporter } from "../gateway/dispatch";
import type { Task, TaskArtifact, TaskResult } from "../protocol/task";
import { isWriting } from "../protocol/task-request";
import { chooseModel, type TaskChannel } from "./choose-model";
import { buildTaskPrompt, buildTaskResult, messagesOfTask, renderTranscript, sessionOfArtifact } from "./task-words";

/** A task that nobody answers, or that never comes to its end, does not keep its place for ever. */
const TASK_LIMIT_MS = 4 * 3_600_000;
/**
 * Counted in code points, as the title is spread into an array before it is cut, so no surrogate
 * pair is split.
 */
const TITLE_CHARACTERS = 40;

export interface ExecutorPorts {
  settings(): Pick<AppSettings, "agentChannelId" | "agentModelId" | "agentRuntime">;
  findChannel(id: string): TaskChannel | undefined;
  sessions: Pick<SharedSessions, "createSession" | "getSession" | "readMessages">;
  runs: Pick<SharedRuns, "runUnattended" | "findRunByTrigger" | "follow" | "stop">;
  /** The sessions with which an agent shares its work. */
  children: {
    childrenEnded(sessionId: string, time: WorkTime): Promise<void>;
    stopChildren(sessionId: string): void;
  };
}

/** A task that runs now. */
interface Work {
  /** Absent until it is made. */
  sessionId?: string;
  /**
   * Once set it stays. carryOut looks at it after the waits during which a cancellation could
   * otherwise pass unnoticed.
   */
  isCancelled?: true;
}

interface LocalExecutor extends TaskExecutor {
  /** Undefined for what is no transcript, and when its session is gone. */
  readTranscript(artifact: TaskArtifact): Promise<{ content: string; mimeType: string } | undefined>;
  stopAll(): void;
}

export function createLocalExecutor(ports: ExecutorPorts, config: TaskConfig): LocalExecutor {
  const { settings, findChannel, sessions, runs, children } = ports;
  // Filled from just before the session is made until the task ends in whatever way. It keeps a
  // task from starting twice and lets cancel and stopAll reach it.
  const active = new Map<string, Work>();

  // The mark comes first because there may be no session to stop yet; carryOut then gives up as
  // soon as createSession returns.
  function stop(work: Work): void {
    work.isCancelled = true;
    if (!work.sessionId) return;
    // The children may still be at work when the session's own turn has ended.
    children.stopChildren(work.sessionId);
    runs
      .stop(work.sessionId, "delegation_cancel")
      .catch((error: unknown) => console.warn("[DozerOdedid] 任务的运行没能按时停止:", error));
  }

  const messagesIn = async (sessionId: string, taskId: string) =>
    messagesOfTask(await sessions.readMessages(sessionId), taskId);

  // Starts a task at most once as far as the ledger knows: an earlier run is answered with its
  // result or refused with its reason, but not repeated.
  async function carryOut({ request }: Task, reporter: TaskReporter): Promise<TaskResult> {
    const { taskId, workspaceId, objective, preset, origin, authorization } = request;
    const triggerId = `fabric:${taskId}`;

    // Asked before the start, while payloads stream and after the turn. Each run found is reported
    // as admitted, so the reporter can hear of the same run more than once. With a session id the
    // run must belong to that session as well.
    function findRun(sessionId?: string): AgentRun | undefined {
      const run = runs.findRunByTrigger(triggerId);
      if (!run) return undefined;
      const isOurs = run.taskId === taskId && run.triggerId === triggerId;
      if (!isOurs || (sessionId && run.sessionRef !== sessionId)) {
        throw new Error(`Fabric 任务 ${taskId} 的 Run 关联不一致，禁止重放执行`);
      }
      reporter.runAdmitted({ runId: run.id, triggerId, ...sessionOf(run) });
      return run;
    }

    const earlier = findRun();
    if (earlier) {
      const { sessionId } = sessionOf(earlier);
      // Only a completed run whose session is known can be answered again, because the result is
      // rebuilt from the messages of that session.
      if (earlier.status !== "completed" || !sessionId) throw new Error(whyNotRepeated(earlier));
      return buildTaskResult(taskId, await messagesIn(sessionId, taskId), sessionId);
    }

    // Covers the time in which the task has begun but its run is not yet in the ledger. Nothing is
    // awaited from here until the task is entered in active, so two starts cannot both pass.
    if (active.has(taskId)) throw new Error(`Fabric 任务 ${taskId} 尚未结束，禁止重复启动`);
    const { agentRuntime, agentChannelId, agentModelId } = settings();
    // Channel and model fall back separately, so a channel from the configuration may meet a model
    // from the settings. If that channel does not offer it, chooseModel takes the first usable
    // one.
    const chosen = chooseModel({
      channelId: config.defaultChannelId || agentChannelId,
      modelId: config.defaultModelId || agentModelId,
      runtime: agentRuntime,
      findChannel,
    });
    const work: Work = {};
    active.set(taskId, work);
    let unfollow: (() => void) | undefined;
    try {
      // Runs of white space, control and direction characters in the objective become one space,
      // so that a title of several lines stays on one.
      const { id: sessionId } = await sessions.createSession({
        ...chosen,
        workspaceId,
        agentRuntime,
        presetId: preset,
        title: `[Fabric] ${[...objective.trim().replace(/[\s\p{Cc}\p{Bidi_C}]+/gu, " ")].slice(0, TITLE_CHARACTERS).join("")}`,
      });
      // A cancellation during createSession found no session id and could only leave its mark, so
      // the turn must not begin.
      if (work.isCancelled) throw new Error("执行已停止");
      work.sessionId = sessionId;
      const report = createProgressReport(sessionId, reporter);
      let isAdmitted = false;
      // Follows before the turn starts so that its first payloads are not missed. The payloads of
      // other sessions come by here too and are passed over. Until the run is found each payload
      // looks for it again, ahead of the progress report; afterwards the ledger is left alone.
      unfollow = runs.follow((from, payload) => {
        if (from !== sessionId) return;
        isAdmitted ||= findRun(sessionId) !== undefined;
        report(payload);
      });
      // One allowance for the turn and for the wait for its children, not four hours for each.
      const time = createWorkTime(TASK_LIMIT_MS);
      const outcome = await runs.runUnattended(
        {
          ...chosen,
          sessionId,
          workspaceId,
          taskId,
          triggerId,
          taskOrigin: origin,
          taskAuthorization: authorization,
          messageAuthor: origin.actor,
          userMessage: buildTaskPrompt(request),
          initiator: "delegation",
          readsOnly: !isWriting(request),
          // Whatever the session may do otherwise: nobody here has written the order.
          permissionModeOverride: "auto",
        },
        { source: "bridge", time },
      );
      // A turn that has streamed nothing has not been reported yet, and a run that does not match
      // must throw before a result is built.
      findRun(sessionId);
      const { completion, status, error } = outcome;
      // What the completion says goes before the error of the outcome, which counts only when the
      // status is not completed.
      const failure = (completion && failureOf(completion)) ?? (status === "completed" ? undefined : error);
      if (failure !== undefined) throw new Error(failure);
      if (!completion) throw new Error("执行器退出但没有报告真实终态");
      // The result is built from the messages as they stand once the children have ended, so this
      // wait comes before the reading.
      await children.childrenEnded(sessionId, time);
      // The turn itself had ended well, so only the mark tells of a cancellation while the
      // children were at work.
      if (work.isCancelled) throw new Error("执行已停止");
      return buildTaskResult(taskId, await messagesIn(sessionId, taskId), sessionId);
    } finally {
      unfollow?.();
      active.delete(taskId);
    }
  }

  return {
    start({ task, reporter }) {
      // Returns at once; the end is told through the reporter. Both handlers sit in one then, so
      // an error thrown while recording a success goes to the last catch and is not reported as a
      // failure of the task.
      carryOut(task, reporter)
        .then(
          (result) => {
            // The artifacts are announced before the task is complete.
            result.artifacts.forEach(reporter.artifactCreated);
            reporter.complete(result);
          },
          (error: unknown) => reporter.fail(messageOf(error)),
        )
        .catch((error: unknown) => console.error("[DozerOdedid] 任务的结束未能记录:", error));
    },
    cancel(taskId) {
      const work = active.get(taskId);
      if (work) stop(work);
    },
    stopAll: () => active.forEach(stop),
    async readTranscript(artifact) {
      const sessionId = sessionOfArtifact(artifact);
      // The artifact may outlive its session, so the session is looked up before its messages are
      // read.
      if (!sessionId || !sessions.getSession(sessionId)) return undefined;
      const content = renderTranscript(await messagesIn(sessionId, artifact.taskId));
      return content ? { content, mimeType: artifact.mimeType } : undefined;
    },
  };
}

/**
 * Gives an object without the key, not one with an undefined id, so that spreading it into a
 * report adds nothing.
 */
const sessionOf = ({ sessionRef }: AgentRun): { sessionId?: string } =>
  typeof sessionRef === "string" ? { sessionId: sessionRef } : {};

function whyNotRepeated({ id, status, failureReason }: AgentRun): string {
  if (status === "stopped") return failureReason ?? "执行已停止";
  if (status === "failed") return failureReason ?? "执行失败";
  // A completed run comes here only when its session is unknown. Any other status left counts as
  // not yet ended.
  return status === "completed" ? "执行失败" : `Run ${id} 尚未结束，需由宿主确认恢复`;
}

/** Undefined when the agent has come to its end. */
function failureOf(completion: RunCompletion): string | undefined {
  const { stoppedByUser, resultErrors, endReason = "completed", endReasonLabel } = completion;
  const { resultSubtype = "success" } = completion;
  // The order decides what is told: a stop by the user hides the errors that it may have caused,
  // and the errors hide the reason for the end. A missing reason or subtype counts as a good end.
  if (stoppedByUser) return "执行被用户停止";
  if (resultErrors?.length) return resultErrors.join("\n");
  if (endReason !== "completed") return endReasonLabel || `执行中断：${endReason}`;
  return resultSubtype === "success" ? undefined : `执行未完成：${resultSubtype}`;
}

const idOfRequest = byKind<{ approvalId: string } | { inputRequestId: string }>({
  permission: ({ requestId }) => ({ approvalId: requestId }),
  question: ({ requestId }) => ({ inputRequestId: requestId }),
  plan: ({ requestId }) => ({ approvalId: requestId }),
});

/** Says what kind of thing happens, not what is said, and when the person is asked. */
function createProgressReport(sessionId: string, reporter: TaskReporter): (payload: AgentStreamPayload) => void {
  // Several requests can be open at once, and a Map keeps them in the order in which they were
  // asked.
  const open = new Map<string, ReturnType<typeof idOfRequest>>();
  return (payload) => {
    if (payload.kind === "sdk_message") {
      const { type, _partial } = payload.message;
      // Partial messages are left out, so a message that streams in pieces is not reported for
      // each piece.
      if (!_partial) reporter.progress({ sessionId, messageType: type });
      return;
    }
    if (payload.kind !== "riziro_event") return;
    const { event } = payload;
    reporter.progress({ sessionId, riziroEvent: event.type });
    const told = fromWire(event);
    if (!told) return;
    if (told.type === "asked") open.set(told.request.requestId, idOfRequest(told.request));
    else open.delete(told.requestId);
    // The latest open request is the one waited for. After A and B are asked it is B; when B is
    // answered it is A again, and when A is answered too it is undefined.
    reporter.waitsFor([...open.values()].at(-1));
  };
}
