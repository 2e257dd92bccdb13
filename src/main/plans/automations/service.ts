/** The stored automations and their occurrences. An operation writes once, at its end; one that throws changes nothing. */
import type { EveryField } from "@riziro/shared";
import { decidingFields, toDayOfMonthList, toDayOfWeekList, toTimeOfDayList } from "@riziro/shared/automations";
import type {
  Automation,
  AutomationCreateInput,
  AutomationRun,
  AutomationTrigger,
  AutomationUpdate,
  AutomationWork,
  PresetReference,
} from "@riziro/shared/messages";
import type { AutomationIndex, AutomationIndexFile } from "./index-file";
import {
  isPending,
  isSettled,
  isWaiting,
  scheduledTriggerId,
  transitionAutomationTrigger,
  type OccurrenceStatus,
} from "./occurrences";
import {
  applyMaxRunsUpdate,
  assign,
  goOn,
  isOnSchedule,
  limitOf,
  nextRunOf,
  recordRun,
  workOf,
  type Outage,
} from "./record";

interface AutomationServicePorts {
  index: Pick<AutomationIndexFile, "read" | "change">;
  /**
   * May answer undefined: the automation then keeps its presetId without a reference.
   */
  presetReferenceForAutomation(workspaceId: string | undefined, presetId: string): PresetReference | undefined;
  /** Throws when the automation names a session that cannot serve it. */
  assertValidBoundAutomation(automation: Automation): void;
  /**
   * Its answer is not used, so it can object only by throwing, which ends the operation before
   * anything is written.
   */
  validatePresetReference(workspaceId: string | undefined, reference: PresetReference): void;
  changed(): void;
}

/** What decides where it works, and when. A change of either means something to the occurrences that wait. */
type Binding = Pick<
  Automation,
  "workspaceId" | "channelId" | "modelId" | "agentRuntime" | "boundSessionId" | "presetId" | "presetReference"
>;
type Schedule = Pick<
  Automation,
  "scheduleType" | "intervalMinutes" | "scheduledAt" | "timeZone" | "timeOfDay" | "dayOfWeek" | "dayOfMonth"
>;

export type AutomationService = ReturnType<typeof createAutomationService>;

/**
 * The trimmed text, or undefined for blank text and for what is no string: " a " gives "a", "  "
 * and 5 give undefined.
 */
const text = (value: unknown) => (typeof value === "string" && value.trim()) || undefined;
/**
 * Compares by content, as lists and references are new objects each time. A missing field and one
 * that is undefined count as the same, but the order of keys matters.
 */
const same = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
const currentZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

function assertZone(timeZone: string): void {
  // The format itself is not needed: making one throws a RangeError for a zone that the runtime
  // does not know.
  Intl.DateTimeFormat("zh-CN", { timeZone });
}

export function createAutomationService(ports: AutomationServicePorts) {
  const { index, presetReferenceForAutomation, assertValidBoundAutomation, validatePresetReference, changed } = ports;

  /** Answering undefined leaves the file as it is. */
  function change<Result>(step: (draft: AutomationIndex) => Result | undefined): Result | undefined {
    const result = index.change(step);
    // A step that throws never gets here, and one that answers undefined is not announced.
    if (result !== undefined) changed();
    return result;
  }

  // What a person still has to see, grouped by automation. Completed, failed and cancelled
  // occurrences stay in the index but are left out here.
  const shownTriggers = () =>
    Map.groupBy(
      index.read().triggers.filter((one) => isPending(one) || one.status === "interrupted"),
      ({ automationId }) => automationId,
    );
  // Builds a shallow copy for callers, so that pendingTriggers and the reason of a blocked
  // occurrence are worked out at each reading and are not stored with the automation.
  const listed = (automation: Automation, triggers = shownTriggers()): Automation => {
    // The earliest due comes first, and equal times are ordered by id, so the list looks the same
    // at each reading.
    const pendingTriggers = (triggers.get(automation.id) ?? []).sort(
      (one, other) => one.scheduledAt - other.scheduledAt || (one.triggerId < other.triggerId ? -1 : 1),
    );
    // Of several blocked occurrences the earliest due gives the reason, which hides the
    // automation's own stored one.
    const blocked = pendingTriggers.find(({ status }) => status === "blocked");
    return { ...automation, pendingTriggers, ...(blocked?.error && { dispatchBlockReason: blocked.error }) };
  };
  const getAutomation = (id: string): Automation | undefined => {
    const automation = index.read().automations.find((one) => one.id === id);
    return automation && listed(automation);
  };

  /** Gives those of an automation that have not begun another state. */
  function settleWaiting(
    draft: AutomationIndex,
    id: string,
    status: OccurrenceStatus,
    patch: Partial<AutomationTrigger>,
  ) {
    draft.triggers = draft.triggers.map((trigger) =>
      trigger.automationId === id && isWaiting(trigger)
        ? transitionAutomationTrigger(trigger, status, Date.now(), patch)
        : trigger,
    );
  }

  /** `inPassing`: the person has changed nothing. */
  function updateAutomation(input: AutomationUpdate, { inPassing = false } = {}): Automation | undefined {
    // All steps work on one draft, so an error in a late step also undoes the early ones. Their
    // order counts: switching on looks at the channel, the workspace and the due time, which the
    // same update may have just set.
    const updated = change((draft) => {
      const automation = draft.automations.find(({ id }) => id === input.id);
      if (!automation) return undefined;
      // Taken first, because the steps below change the automation in place.
      const workBefore = workOf(automation);
      // A key that is there but blank takes the workspace away; a missing key leaves it.
      const workspaceId = "workspaceId" in input ? text(input.workspaceId) : automation.workspaceId;
      // Checked against the workspace that the automation is about to have, not the one it is
      // leaving.
      if (input.presetReference) validatePresetReference(workspaceId, input.presetReference);
      if (input.timeZone !== undefined) {
        if (!text(input.timeZone)) throw new Error("任务时区不能为空");
        assertZone(input.timeZone);
      }
      // The workspace is already resolved here, so rebind takes it as it is, even when it is
      // undefined.
      rebind(draft, automation, { ...input, workspaceId });
      const { name, prompt, permissionMode, sessionMode, notificationTargets, promptAuthor } = input;
      // In which session it was made is settled.
      type Others = "id" | "sourceSessionId" | "maxRuns" | "active" | keyof Binding | keyof Schedule;
      // The fields named in Others are missing here on purpose: the id and the source session do
      // not change, and the remaining ones need the steps around this one.
      const plain = { name, prompt, permissionMode, sessionMode, notificationTargets, promptAuthor };
      assign(automation, plain satisfies EveryField<AutomationUpdate, Others>);
      // Being given counts, not the value: undefined or 0 lifts the limit. With 3 runs done, going
      // from 5 to 10 allows ten more, while giving 5 again leaves the count at 3.
      if ("maxRuns" in input) applyMaxRunsUpdate(automation, input.maxRuns);
      reschedule(draft, automation, input);
      switchOnOrOff(draft, automation, input.active);
      // Taking the workspace from an active automation switches it off without an error. An error
      // comes only when one that is off is to be switched on without it.
      if (!automation.channelId || !automation.workspaceId) automation.active = false;
      // The change is still written and announced, but neither of the two times moves.
      if (inPassing) return automation;
      automation.updatedAt = Date.now();
      // Moves only with the fields that workOf covers. Switching off or choosing other
      // notification targets moves updatedAt alone.
      if (workOf(automation) !== workBefore) automation.editedAt = automation.updatedAt;
      return automation;
    });
    // Read anew, so that the answer shows the occurrences as this update has left them.
    return updated && getAutomation(updated.id);
  }

  function rebind(draft: AutomationIndex, automation: Automation, input: AutomationUpdate): void {
    const { presetReference, presetId } = input;
    // A given reference wins and brings its own presetId. Otherwise a given presetId is looked up,
    // and a blank one clears both. With neither given, both stay. Channel, model and runtime can
    // be replaced here, but not cleared.
    const binding: Partial<Automation> = {
      workspaceId: input.workspaceId,
      channelId: input.channelId ?? automation.channelId,
      modelId: input.modelId ?? automation.modelId,
      agentRuntime: input.agentRuntime ?? automation.agentRuntime,
      boundSessionId: "boundSessionId" in input ? text(input.boundSessionId) : automation.boundSessionId,
      ...(presetReference
        ? { presetReference, presetId: presetReference.presetId }
        : presetId !== undefined
          ? presetOf(input.workspaceId, presetId)
          : { presetReference: automation.presetReference, presetId: automation.presetId }),
    } satisfies EveryField<Binding>;
    const isChanged = Object.entries(binding).some(
      ([field, value]) => !same(value, automation[field as keyof Automation]),
    );
    // Without a change the binding is not checked again, so an automation can be renamed or
    // switched off even when its present binding would be refused.
    if (!isChanged) return;
    assertValidBoundAutomation({ ...automation, ...binding });
    // Unlike assign, this also writes undefined, which is how a session, preset or workspace is
    // taken away.
    Object.assign(automation, binding);
    // Waiting occurrences still carry the old session. They move to the new one and lose the error
    // that belonged to the old binding.
    settleWaiting(draft, automation.id, "queued", { boundSessionId: binding.boundSessionId, error: undefined });
  }

  function presetOf(workspaceId: string | undefined, givenId: unknown) {
    const presetId = text(givenId);
    return { presetId, presetReference: presetId ? presetReferenceForAutomation(workspaceId, presetId) : undefined };
  }

  function reschedule(draft: AutomationIndex, automation: Automation, input: AutomationUpdate): void {
    const { scheduleType, intervalMinutes, scheduledAt, timeZone, timeOfDay, dayOfWeek, dayOfMonth } = input;
    // Must be read before assign, which overwrites these fields in place.
    const before = decidingFields(automation);
    // The lists are converted only when given; undefined makes assign keep the stored value.
    assign(automation, {
      scheduleType,
      intervalMinutes,
      scheduledAt,
      timeZone,
      timeOfDay: timeOfDay === undefined ? undefined : toTimeOfDayList(timeOfDay),
      dayOfWeek: dayOfWeek === undefined ? undefined : toDayOfWeekList(dayOfWeek),
      dayOfMonth: dayOfMonth === undefined ? undefined : toDayOfMonthList(dayOfMonth),
    } satisfies EveryField<Schedule>);
    if (same(before, decidingFields(automation))) return;
    // Cancelled, and not failed: enqueueAutomationTrigger replaces a cancelled occurrence, so a
    // schedule that is moved from 09:00 to 10:00 and back can still run at 09:00.
    settleWaiting(draft, automation.id, "cancelled", { error: "调度配置已变更" });
    // An error here refuses the whole update, whereas goOn would catch it and switch the
    // automation off.
    automation.nextRunAt = nextRunOf(automation);
  }

  function switchOnOrOff(draft: AutomationIndex, automation: Automation, active: boolean | undefined): void {
    // Saving an automation that is on already must not reset its counts or its next time.
    if (active === undefined || active === automation.active) return;
    automation.active = active;
    // Failed occurrences keep their due time spent while the automation is off. Switching on
    // removes those that have neither run nor session.
    if (!active) return settleWaiting(draft, automation.id, "failed", { error: "定时任务已暂停" });
    if (!automation.channelId || !automation.workspaceId) throw new Error("启用定时任务前必须配置模型与工作区");
    // A due time that came while it was off, and never ran, is not spent.
    draft.triggers = draft.triggers.filter(
      (trigger) =>
        trigger.automationId !== automation.id || isPending(trigger) || trigger.runId || trigger.targetSessionId,
    );
    // The id is made from the automation and its due time, so it finds the occurrence of exactly
    // this time. After the filter above, a settled one that is left has a run or a session: this
    // time was used.
    const ownId = scheduledTriggerId(automation.id, automation.scheduledAt ?? 0);
    const own = draft.triggers.find(({ triggerId }) => triggerId === ownId);
    if (automation.scheduleType === "once" && own && isSettled(own)) {
      throw new Error("这个任务已经在设定的时间执行过，请先设置新的时间");
    }
    // Old counts would end it again at once: with a limit of 3 and 3 runs done, the next run would
    // be the fourth and switch it off, and after five failures in a row a sixth would do the same.
    Object.assign(automation, {
      dispatchBlockReason: undefined,
      completedAt: undefined,
      consecutiveFailures: 0,
      runCount: 0,
      nextRunAt: nextRunOf(automation),
    });
  }

  const onTrigger = <Result>(
    triggerId: string,
    step: (
      trigger: AutomationTrigger,
      replace: (next: AutomationTrigger) => AutomationTrigger,
      draft: AutomationIndex,
    ) => Result | undefined,
  ) =>
    change((draft) => {
      // An unknown id gives -1, and there is no trigger at that place, so the step is not called
      // and nothing is written. The place holds only while the step leaves the list itself alone.
      const place = draft.triggers.findIndex((trigger) => trigger.triggerId === triggerId);
      const trigger = draft.triggers[place];
      return trigger && step(trigger, (next) => (draft.triggers[place] = next), draft);
    });

  return {
    listAutomations(): Automation[] {
      // Grouped once for the whole list, and not again for each automation.
      const triggers = shownTriggers();
      return index
        .read()
        .automations.toSorted((one, other) => one.createdAt - other.createdAt)
        .map((automation) => listed(automation, triggers));
    },
    getAutomation,
    updateAutomation,

    createAutomation(input: AutomationCreateInput): Automation {
      const { presetReference, timeZone, active = true } = input;
      const workspaceId = text(input.workspaceId);
      if (presetReference) validatePresetReference(workspaceId, presetReference);
      if (timeZone) assertZone(timeZone);
      const now = Date.now();
      const { name, prompt, scheduleType = "interval", intervalMinutes, scheduledAt, agentRuntime, channelId } = input;
      const { modelId, sessionMode, notificationTargets, sourceSessionId, promptAuthor } = input;
      // All but the next time, which is computed from these fields. Without channel or workspace
      // it is created switched off, with no error. A missing zone becomes the computer's present
      // one and is stored, so wall times stay in it.
      const fields: Omit<Automation, "nextRunAt"> = {
        id: crypto.randomUUID(),
        name,
        prompt,
        scheduleType,
        intervalMinutes,
        scheduledAt,
        agentRuntime,
        channelId,
        modelId,
        workspaceId,
        sessionMode,
        notificationTargets,
        sourceSessionId,
        promptAuthor,
        active: active && Boolean(channelId && workspaceId),
        timeOfDay: toTimeOfDayList(input.timeOfDay),
        dayOfWeek: toDayOfWeekList(input.dayOfWeek),
        dayOfMonth: toDayOfMonthList(input.dayOfMonth),
        timeZone: timeZone ?? currentZone(),
        maxRuns: limitOf(input.maxRuns),
        permissionMode: input.permissionMode ?? "bypassPermissions",
        ...(presetReference
          ? { presetReference, presetId: presetReference.presetId }
          : presetOf(workspaceId, input.presetId)),
        boundSessionId: text(input.boundSessionId),
        createdAt: now,
        updatedAt: now,
        editedAt: now,
        runCount: 0,
        runHistory: [],
      } satisfies EveryField<AutomationWork, "presetId"> & Partial<Automation>;
      // Both this and the check below may throw, and come before the write so that nothing half
      // valid is stored.
      const automation: Automation = { ...fields, nextRunAt: nextRunOf(fields, now) };
      assertValidBoundAutomation(automation);
      // push answers the new length, which is never undefined, so the draft is written.
      change((draft) => draft.automations.push(automation));
      console.info(`[定时任务] 已创建: ${name} (${automation.id}), 模式 ${scheduleType}`);
      return automation;
    },

    deleteAutomation(id: string): boolean {
      const isDeleted = change((draft) => {
        const remaining = draft.automations.filter((automation) => automation.id !== id);
        // Nothing was removed, so nothing is written and the answer is false.
        if (remaining.length === draft.automations.length) return undefined;
        draft.automations = remaining;
        // A running occurrence goes too. When its attempt ends, settleAutomationTrigger finds no
        // trigger and records nothing.
        draft.triggers = draft.triggers.filter(({ automationId }) => automationId !== id);
        return true;
      });
      if (isDeleted) console.info(`[定时任务] 已删除: ${id}`);
      return isDeleted === true;
    },

    pauseAutomationsForWorkspace(workspaceId: string): string[] {
      const ids = index
        .read()
        .automations.flatMap((one) => (one.active && one.workspaceId === workspaceId ? [one.id] : []));
      // Each is a write of its own, so an error leaves those before it paused. The ids are
      // collected first and name just those that were active.
      for (const id of ids) updateAutomation({ id, active: false });
      if (ids.length > 0) console.info(`[定时任务] 工作区 ${workspaceId} 已移除，停用 ${ids.length} 个绑定任务`);
      return ids;
    },

    /** The schedule goes on behind a due time that is spent. */
    skipDueTime(id: string): void {
      change((draft) => {
        const automation = draft.automations.find((one) => one.id === id);
        if (automation) goOn(automation);
        return automation;
      });
    },
    /** A due time that was set while the clock was ahead would come much too late. */
    correctDueTimes(): void {
      // Spares a write when no time is wrong. Automations that are off count as on schedule and
      // stay untouched.
      if (index.read().automations.every(isOnSchedule)) return;
      change((draft) => {
        // Suppose the clock showed Tuesday and a daily task got Wednesday 09:00. Set back to
        // Monday 08:00, the schedule gives Monday 09:00, which is earlier, so the task moves
        // there.
        for (const automation of draft.automations) if (!isOnSchedule(automation)) goOn(automation);
        return true;
      });
    },
    // Leaves updatedAt as it is.
    setLastSessionId: (id: string, lastSessionId: string) => setFields(id, { lastSessionId }),

    getAutomationTrigger: (triggerId: string) => index.read().triggers.find((one) => one.triggerId === triggerId),
    // The first in stored order, which need not be the earliest due. A caller may narrow the
    // choice, as the runner does for runs that somebody asked for.
    getPendingAutomationTrigger: (automationId: string, isMeant = isPending) =>
      index.read().triggers.find((one) => one.automationId === automationId && isMeant(one)),

    /** A due time that is known already stays as it is, unless it was cancelled. */
    enqueueAutomationTrigger(trigger: AutomationTrigger): AutomationTrigger {
      const known = index.read().triggers.find(({ triggerId }) => triggerId === trigger.triggerId);
      // The caller may get a settled occurrence back. The runner takes that as a due time already
      // spent, and so does not run it twice.
      if (known && known.status !== "cancelled") return known;
      change((draft) => {
        // The cancelled one must go, since occurrences are found by id and the first match counts.
        draft.triggers = draft.triggers.filter(({ triggerId }) => triggerId !== trigger.triggerId);
        return draft.triggers.push(trigger);
      });
      return trigger;
    },

    transitionAutomationTriggerRecord: (
      triggerId: string,
      status: OccurrenceStatus,
      patch?: Partial<AutomationTrigger>,
    ) =>
      onTrigger(triggerId, (trigger, replace) =>
        replace(transitionAutomationTrigger(trigger, status, Date.now(), patch)),
      ),

    linkAutomationTriggerRun: (triggerId: string, runId: string, sessionId?: string) =>
      onTrigger(triggerId, (trigger, replace) => {
        // An occurrence belongs to one run for good; a second link would hide what the first has
        // done.
        if (trigger.runId && trigger.runId !== runId) throw new Error("同一自动化 trigger 不能关联另一个 Run");
        const targetSessionId = sessionId ?? trigger.targetSessionId;
        // The same link again is no change, so it is neither written nor announced.
        if (trigger.runId === runId && trigger.targetSessionId === targetSessionId) return undefined;
        return replace({ ...trigger, runId, targetSessionId, updatedAt: Date.now() });
      }),

    /** Undefined when the occurrence was settled already. */
    settleAutomationTrigger: (triggerId: string, run: AutomationRun, outage?: Outage): Automation | undefined =>
      onTrigger(triggerId, (trigger, replace, draft) => {
        const automation = draft.automations.find(({ id }) => id === trigger.automationId);
        // Guards against counting a run twice: the second caller gets undefined, and the runner
        // then sends no report.
        if (!automation || !isPending(trigger)) return undefined;
        if (run.status === "skipped") throw new Error("自动化 trigger 终态不能使用 skipped");
        if (run.runId && trigger.runId && run.runId !== trigger.runId) {
          throw new Error("自动化终态 Run 与 trigger 已关联的 Run 不一致");
        }
        const runId = run.runId ?? trigger.runId;
        const targetSessionId = run.sessionId || trigger.targetSessionId;
        // A stopped run also ends its occurrence as failed, while the history keeps the status
        // "stopped".
        const status = run.status === "success" ? "completed" : "failed";
        replace(transitionAutomationTrigger(trigger, status, Date.now(), { runId, targetSessionId, error: run.error }));
        // Gets the trigger as it was before the replacement, for its kind and due time. Both
        // changes are in one draft, so an occurrence is never settled without its entry in the
        // history.
        recordRun(automation, { ...run, triggerId, runId }, trigger, outage);
        return automation;
      }),
  };

  function setFields(id: string, fields: Partial<Automation>): Automation | undefined {
    return change((draft) => {
      const automation = draft.automations.find((one) => one.id === id);
      return automation && Object.assign(automation, fields);
    });
  }
}
