/** What becomes of one automation's record. Its fields get new values, and none is changed inside. */
import { messageOf, withoutAbsent, type EveryField } from "@riziro/shared";
import { computeNextRunAt, isWhole, type Schedule } from "@riziro/shared/automations";
import type { Automation, AutomationRun, AutomationTrigger, AutomationWork } from "@riziro/shared/messages";

export const LONGEST_HISTORY = 20;

export const workFields = Object.keys({
  name: true,
  prompt: true,
  scheduleType: true,
  intervalMinutes: true,
  timeOfDay: true,
  timeZone: true,
  dayOfWeek: true,
  dayOfMonth: true,
  scheduledAt: true,
  maxRuns: true,
  agentRuntime: true,
  presetId: true,
  sessionMode: true,
} satisfies EveryField<AutomationWork>) as (keyof AutomationWork)[];

/** The same text for the same work. */
export const workOf = (automation: Partial<Automation>): string =>
  JSON.stringify(workFields.map((field) => automation[field]));

export const limitOf = (value: unknown) => (isWhole(value) && value >= 1 ? value : undefined);
export const nextRunOf = (schedule: Schedule, now = Date.now()) => computeNextRunAt(schedule, now, console.warn);

/** A service did not answer: that says nothing of the automation, which may be tried again. */
export interface Outage {
  againAt: number | undefined;
}

/** A run that somebody asked for leaves wall times as they are: what became due meanwhile still runs. */
export function recordRun(
  automation: Automation,
  run: AutomationRun,
  { kind, scheduledAt: dueAt }: Pick<AutomationTrigger, "kind" | "scheduledAt">,
  outage?: Outage,
): void {
  const now = Date.now();
  const isManual = kind === "manual";
  automation.runHistory = [run, ...automation.runHistory].slice(0, LONGEST_HISTORY);
  if (!outage) automation.consecutiveFailures = run.status === "error" ? (automation.consecutiveFailures ?? 0) + 1 : 0;
  automation.updatedAt = now;
  if (run.status === "skipped") return;
  automation.lastRunAt = run.runAt;
  const { scheduleType, scheduledAt = 0, maxRuns, name } = automation;
  // Who tries a task out before its time, or postpones it while it runs, still wants it done then.
  const isToCome = scheduleType === "once" && scheduledAt > dueAt;
  if (outage?.againAt !== undefined) {
    if (isToCome) return;
    automation.nextRunAt = outage.againAt;
    // No later than it would run in any case.
    if (scheduleType !== "once" && !isOnSchedule(automation)) goOn(automation, now);
    return;
  }
  const runCount = ++automation.runCount;
  if ((scheduleType === "once" && !isToCome) || (limitOf(maxRuns) !== undefined && runCount >= maxRuns!)) {
    // What has not been done, and is no failure of its own, shows why.
    Object.assign(automation, { active: false, completedAt: now, dispatchBlockReason: outage && run.error });
    console.info(`[定时任务] ${name} 已达成运行上限（${runCount} 次），自动完成停用`);
  }
  // An interval counts from the end of every run. A wall time that has come since its begin is made up for.
  if (scheduleType === "interval") goOn(automation, now);
  else if (scheduleType !== "once" && !isManual) goOn(automation, run.runAt);
}

/** To the next due time. A schedule that has none any more, such as one in a zone that is gone, says so and rests. */
export function goOn(automation: Automation, from = Date.now()): void {
  try {
    // The time of an automation that runs once, and is to be tried again, is over.
    automation.nextRunAt = Math.max(nextRunOf(automation, from), from);
  } catch (error) {
    const reason = messageOf(error);
    Object.assign(automation, { active: false, dispatchBlockReason: `无法计算下次执行时间：${reason}` });
  }
}

/** What comes next is never later than what the schedule has next from now on. */
export function isOnSchedule({ active, nextRunAt = NaN, ...schedule }: Automation): boolean {
  if (!active) return true;
  try {
    return nextRunAt <= nextRunOf(schedule);
  } catch {
    return false;
  }
}

/** Whether the schedule has had another time since then. */
export function hasComeAgain(automation: Automation, since: number): boolean {
  try {
    return automation.scheduleType !== "once" && nextRunOf(automation, since) <= Date.now();
  } catch {
    return false;
  }
}

/** Whether what comes next is a try after an outage, and not what the schedule has next after the last run. */
export function isFurtherTry({ nextRunAt = NaN, runHistory: [last], ...schedule }: Automation): boolean {
  if (!last) return false;
  if (schedule.scheduleType === "once") return nextRunAt !== schedule.scheduledAt;
  try {
    return nextRunAt < nextRunOf(schedule, last.runAt + last.durationMs);
  } catch {
    return false;
  }
}

/** Fields that are not given stay. */
export function assign(
  automation: Automation,
  fields: { [Field in keyof Automation]?: Automation[Field] | undefined },
): void {
  Object.assign(automation, withoutAbsent(fields));
}

/** Another limit counts anew. */
export function applyMaxRunsUpdate(automation: Automation, value: unknown): void {
  const maxRuns = limitOf(value);
  if (maxRuns === automation.maxRuns) return;
  Object.assign(automation, { maxRuns, runCount: 0, completedAt: undefined });
}
