/** Carries one occurrence of an automation through, and settles it by what the run ledger knows, never by a guess. */
import { hasFailedForNow, restBeforeAttempt } from "@riziro/agent-core/errors";
import { createWorkTime } from "@riziro/agent-core/run-limits";
import { diskReason } from "@riziro/storage/files";
import type { AgentRun } from "@riziro/storage/run-ledger";
import { isProjectThere } from "@riziro/storage/workspaces";
import { messageOf } from "@riziro/shared";
import { describeAutomationSchedule } from "@riziro/shared/automations";
import type { Automation, AutomationRun, AutomationTrigger } from "@riziro/shared/messages";
import { DEFAULT_AGENT_RUNTIME } from "@riziro/shared/sessions";
import { writeTime } from "@riziro/shared/written-times";
import type { AutomationsPorts } from ".";
import type { UnattendedOutcome } from "../../agents/runs";
import { isAskedFor, isPending, manualTriggerId, scheduledTriggerId } from "./occurrences";
import { hasComeAgain, type Outage } from "./record";
import type { AutomationService } from "./service";
import { chooseSession, isToday } from "./session-choice";

const LATE_MS = 30 * 60_000;
const RUN_LIMIT_MS = 4 * 3_600_000;
/** The run's agent has answered, and a command that it has started goes on: nobody knows whether that ever ends. */
const LEFT_RUNNING_MS = 30 * 60_000;
/** Services are down for an hour now and then, and what was to be done is still wanted after that. */
const restBefore = (attempt: number) => restBeforeAttempt(attempt) ?? (attempt === 4 ? 3_600_000 : undefined);
/** After so many failures in a row an automation switches itself off. */
const MOST_FAILURES = 5;
const SCHEDULED_RUN_MARK = "<!--RIZIRO_SCHEDULED_RUN-->";

interface RunnerParts extends AutomationsPorts {
  service: AutomationService;
}

export function createAutomationRunner(parts: RunnerParts) {
  const { service, sessions, runs, reportRun, tellPerson } = parts;
  /** By automation: the session in which one runs now; empty until that is chosen. */
  const running = new Map<string, string>();
  /** By automation: until its present attempt has chosen a session, or has ended without one. */
  const choosing = new Map<string, Promise<void>>();
  /** By automation whose service did not answer: how often it was tried again, when it will be, and for when it was due. */
  const attempts = new Map<string, { count: number; againAt: number; dueAt: number }>();
  /** Riziro ends, and all turns with it. */
  let isClosing = false;
  /** By automation, why it could not even be noted that it is due. */
  const unnoted = new Map<string, string>();

  const tellHindrance = (automation: Automation, reason: string) =>
    tellPerson(automation, `定时任务「${automation.name}」暂时无法执行`, reason);

  /**
   * A hindrance is looked at again and again, and only a new reason is news: every change makes the scheduler look once
   * more.
   */
  function block(automation: Automation, triggerId: string, error: string, isNews = true): void {
    const trigger = service.getAutomationTrigger(triggerId);
    if (trigger?.status === "blocked" && trigger.error === error) return;
    service.transitionAutomationTriggerRecord(triggerId, "blocked", { error });
    if (isNews) tellHindrance(automation, error);
  }

  /**
   * What is due waits until it can begin. What somebody has asked for does not: nobody expects it later any more. They hear
   * why at once, or are told when it has only waited for its session.
   */
  function hinder(automation: Automation, { triggerId, kind }: AutomationTrigger, reason: string, isAsked: boolean) {
    if (kind !== "manual") return block(automation, triggerId, reason);
    service.transitionAutomationTriggerRecord(triggerId, "cancelled", { error: reason });
    if (isAsked) throw new Error(reason);
    tellHindrance(automation, reason);
  }

  /** The automation stays due. Whoever asks for a run hears themselves that the disk is full. */
  function enqueue(automation: Automation, trigger: AutomationTrigger): AutomationTrigger {
    const { id } = automation;
    try {
      const queued = service.enqueueAutomationTrigger(trigger);
      unnoted.delete(id);
      return queued;
    } catch (error) {
      const reason = diskReason(error);
      if (trigger.kind === "scheduled" && unnoted.get(id) !== reason) tellHindrance(automation, reason);
      unnoted.set(id, reason);
      throw error;
    }
  }

  function settle(
    automation: Automation,
    triggerId: string,
    begunAt: number,
    outcome: {
      error?: string | undefined;
      run?: AgentRun | undefined;
      sessionId?: string | undefined;
      outage?: Outage | undefined;
      /** The person wants nothing more of it. */
      isCalledOff?: boolean;
      /** The person has stopped the run, and the automation goes on the next time. */
      isStopped?: boolean;
    },
  ): void {
    const { run, error, sessionId = "", isStopped = false, isCalledOff = isStopped } = outcome;
    const outage = isCalledOff ? { againAt: undefined } : outcome.outage;
    const runAt = run?.startedAt ?? begunAt;
    const record: AutomationRun = {
      runAt,
      sessionId,
      triggerId,
      runId: run?.id,
      status: isStopped ? "stopped" : error === undefined ? "success" : "error",
      durationMs: Math.max((run?.finishedAt ?? Date.now()) - runAt, 0),
      ...(error !== undefined && { error }),
    };
    const settled = service.settleAutomationTrigger(triggerId, record, outage);
    if (!settled || isCalledOff || outage?.againAt !== undefined) return;
    reportRun(automation, record).catch((failure: unknown) =>
      console.error(`[定时任务] 发送完成通知失败: ${automation.name}`, failure),
    );
    if (settled.active && (settled.consecutiveFailures ?? 0) >= MOST_FAILURES) {
      service.updateAutomation({ id: automation.id, active: false });
      const body = `连续 ${MOST_FAILURES} 次运行失败，已自动停用。最近一次：${error ?? "未知错误"}`;
      tellPerson(automation, `定时任务「${automation.name}」已停用`, body);
    }
  }

  const isDeleted = (sessionId: string) => !sessions.getSession(sessionId) || sessions.isBeingDeleted(sessionId);

  function dueTimeOf({ automationId, scheduledAt }: AutomationTrigger): number {
    const last = attempts.get(automationId);
    return last?.againAt === scheduledAt ? last.dueAt : scheduledAt;
  }

  /** Undefined when it was no passing trouble of the network or the service. */
  function outageOf(occurrence: AutomationTrigger, { status, completion }: UnattendedOutcome): Outage | undefined {
    const { automationId: id, kind } = occurrence;
    const hasFailed = status === "failed" && completion !== undefined && hasFailedForNow(completion);
    const count = (attempts.get(id)?.count ?? 0) + 1;
    const rest = hasFailed && kind !== "manual" ? restBefore(count) : undefined;
    const againAt = rest && Date.now() + rest;
    if (againAt) attempts.set(id, { count, againAt, dueAt: dueTimeOf(occurrence) });
    else attempts.delete(id);
    return hasFailed ? { againAt } : undefined;
  }

  /** True when an earlier attempt has left traces: then nothing may begin. */
  function isKnownToLedger(
    automation: Automation,
    trigger: AutomationTrigger,
    begunAt: number,
    isAsked: boolean,
  ): boolean {
    const { triggerId, runId, targetSessionId: sessionId } = trigger;
    const mayHaveBegun = Boolean(runId ?? sessionId);
    try {
      const run = runs.findRunByTrigger(triggerId);
      if (!run) {
        if (!mayHaveBegun) return false;
        block(automation, triggerId, "无法确认此前执行状态：共享 Run 不存在；不自动重放");
        return true;
      }
      const outcome = runs.outcomeOf(run);
      if (outcome.status === "unproven") {
        service.linkAutomationTriggerRun(triggerId, run.id, sessionId);
        block(automation, triggerId, `${outcome.error?.split("；")[0]}；等待对账，不自动重放`);
      } else settle(automation, triggerId, begunAt, { ...outcome, sessionId });
    } catch (error) {
      const reason = `共享 Run 对账失败，不自动重放：${messageOf(error)}`;
      if (mayHaveBegun) block(automation, triggerId, reason);
      else hinder(automation, trigger, reason, isAsked);
    }
    return true;
  }

  async function carryThrough(
    automation: Automation,
    occurrence: AutomationTrigger,
    begunAt: number,
    isAsked: boolean,
  ): Promise<void> {
    const { triggerId, kind } = occurrence;
    const { id, name, boundSessionId, channelId } = automation;
    let hasBegun = false;
    // From now on: every change is a reason to look for what is due.
    running.set(id, "");
    const { promise, resolve: hasChosen } = Promise.withResolvers<void>();
    choosing.set(id, promise);
    try {
      // A machine that wakes up has no network yet, and would spend the day's run on that. A person who asks for a run sees
      // what becomes of it.
      const hindrance = kind !== "manual" && channelId && (await parts.whyUnreachable(channelId));
      // It may have been deleted meanwhile.
      if (!service.getAutomation(id)) return;
      if (hindrance) return block(automation, triggerId, `${hindrance}。恢复后会自动执行`, false);
      const sessionId = await chooseSession(automation, parts);
      if (service.getAutomationTrigger(triggerId)?.status === "blocked") {
        service.transitionAutomationTriggerRecord(triggerId, "queued", { error: undefined });
      }
      if (!runs.isReady(sessionId)) {
        return void console.info(`[定时任务] ${name} 目标会话忙，保留 queued trigger: ${triggerId}`);
      }
      running.set(id, sessionId);
      hasChosen();
      service.transitionAutomationTriggerRecord(triggerId, "running", { targetSessionId: sessionId });
      hasBegun = true;
      // The next run may ask the same.
      const time = createWorkTime(RUN_LIMIT_MS, () => !hasComeAgain(automation, begunAt));
      const due = { ...occurrence, scheduledAt: dueTimeOf(occurrence) };
      const outcome = await runs.runUnattended(requestFor(automation, sessionId, due, begunAt), {
        source: "automation",
        time,
        leftRunningMs: LEFT_RUNNING_MS,
      });
      if (outcome.status !== "completed" && isDeleted(sessionId)) {
        const error = "会话已删除，这次执行没有完成";
        return settle(automation, triggerId, begunAt, { ...outcome, error, sessionId, isCalledOff: true });
      }
      // Whoever answers its question with a stop does not want that, and it is no failure of the automation.
      if (outcome.completion?.stoppedByUser) {
        return settle(automation, triggerId, begunAt, { ...outcome, error: "已手动停止", sessionId, isStopped: true });
      }
      // The next start finds it as after a crash, and tells the person then.
      if (isClosing && outcome.status !== "completed") return;
      if (outcome.status !== "unproven") {
        const outage = outageOf(occurrence, outcome);
        await parts.childrenEnded(sessionId, time);
        if (isClosing) return;
        return settle(automation, triggerId, begunAt, { ...outcome, sessionId, outage });
      }
      if (outcome.run) service.linkAutomationTriggerRun(triggerId, outcome.run.id, sessionId);
      block(automation, triggerId, outcome.error!);
    } catch (error) {
      const message = messageOf(error);
      const trigger = service.getAutomationTrigger(triggerId);
      if (isClosing || !trigger || !isPending(trigger)) return;
      if (!hasBegun && (boundSessionId || kind === "manual")) hinder(automation, occurrence, message, isAsked);
      else settle(automation, triggerId, begunAt, { error: message, sessionId: trigger.targetSessionId });
    } finally {
      running.delete(id);
      hasChosen();
    }
  }

  return {
    close: () => void (isClosing = true),

    sessionOf: (automationId: string): string | undefined => running.get(automationId),

    /** Resolves when the present attempt has a session, or has ended without one: its service may not answer. */
    hasChosen: (automationId: string): Promise<void> | undefined => choosing.get(automationId),

    /** The automation that runs in this session now. */
    runningIn: (sessionId: string): string | undefined =>
      [...running].find(([, itsSessionId]) => itsSessionId === sessionId)?.[0],

    /** Resolves when the attempt has ended, whatever has become of it. */
    async run(automation: Automation, isManual = false): Promise<void> {
      const { id, name, workspaceId, boundSessionId, nextRunAt = Date.now() } = automation;
      const now = Date.now();
      const workspace = workspaceId ? sessions.getWorkspace(workspaceId) : undefined;
      if (workspaceId && !workspace) {
        console.warn(`[定时任务] ${name} 绑定的工作区已不存在（workspaceId=${workspaceId}），已停用，本次不执行`);
        service.updateAutomation({ id, active: false });
        if (isManual) throw new Error("该定时任务绑定的项目已被移除，请重新选择工作区后再运行");
        return;
      }
      const triggerId = isManual ? manualTriggerId(id, now) : scheduledTriggerId(id, nextRunAt);
      const trigger =
        service.getPendingAutomationTrigger(id, isManual ? isAskedFor : isPending) ??
        enqueue(automation, {
          triggerId,
          occurrenceId: triggerId,
          automationId: id,
          kind: isManual ? "manual" : "scheduled",
          scheduledAt: isManual ? now : nextRunAt,
          status: "queued",
          boundSessionId,
          createdAt: now,
          updatedAt: now,
        });
      if (running.has(id)) return;
      if (!isPending(trigger)) {
        // The due time is spent: it has run, or was called off.
        if (automation.scheduleType === "once") service.updateAutomation({ id, active: false });
        else service.skipDueTime(id);
        return;
      }
      if (isKnownToLedger(automation, trigger, now, isManual)) return;
      if (workspace?.rootPath && !isProjectThere(workspace.rootPath)) {
        return hinder(automation, trigger, `项目路径不可用：${workspace.name}，请先重新定位项目`, isManual);
      }
      await carryThrough(automation, trigger, now, isManual);
    },
  };
}

/** A computer that has slept over Monday evening does its work on Tuesday, when "today" is another day. */
function delayOf({ scheduleType }: Automation, { kind, scheduledAt }: AutomationTrigger): string {
  if (scheduleType === "interval" || kind === "manual") return "";
  if (isToday(scheduledAt) && Date.now() - scheduledAt < LATE_MS) return "";
  const why = "当时没能开始，例如电脑在休眠";
  return `这次执行原定于 ${writeTime(scheduledAt)}（${why}）。任务内容里的“今天”“昨天”“本周”以原定时间为准。`;
}

function requestFor(automation: Automation, sessionId: string, occurrence: AutomationTrigger, startedAt: number) {
  const {
    id,
    name,
    prompt,
    channelId = "",
    modelId,
    workspaceId,
    agentRuntime = DEFAULT_AGENT_RUNTIME,
    permissionMode,
  } = automation;
  const actor = { type: "automation" as const, id };
  return {
    sessionId,
    channelId,
    modelId,
    workspaceId,
    agentRuntime,
    startedAt,
    triggerId: occurrence.triggerId,
    userMessage: `${prompt}\n${SCHEDULED_RUN_MARK}`,
    internalPrompt: [
      `当前由定时任务「${name}」（id: ${id}，${describeAutomationSchedule(automation)}）自动执行。`,
      "这次执行本身就是那个定时任务：直接完成任务内容，不要建议再创建定时任务。",
      delayOf(automation, occurrence),
      "如果任务反复失败、收获很少、频率不合适或提示词不完整，可以用 automation 的工具读取并修改当前任务。",
      `\n\n${prompt}`,
    ].join(""),
    permissionModeOverride: permissionMode,
    initiator: "automation" as const,
    messageAuthor: actor,
    taskOrigin: { actor, source: { type: "automation" as const, id } },
    taskAuthorization: { kind: "policy" as const },
  };
}
