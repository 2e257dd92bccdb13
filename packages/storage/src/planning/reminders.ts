import { addDays, isWholeDay, timeOfDay } from "@riziro/shared/calendar-day";
import type { DuePlanningReminder, PlanningReminder } from "@riziro/shared/messages";
import { movedTrigger, type Start } from "@riziro/shared/reminder-times";
import { assertTime } from "./checks";
import type { PlanningDatabase } from "./database";
import { effectiveTime, relatedTo, reminderColumns, type TargetType } from "./records";

const LONGEST_SNOOZE = 7 * 24 * 60;
/**
 * A todo may name a day without a time: its person is reminded when the day's work begins, or at the next of these hours.
 * Later than that, half of what is left of the day is theirs.
 */
const HOURS_OF_DAY_REMINDERS = [9, 14, 18, 21] as const;
const [FIRST_HOUR] = HOURS_OF_DAY_REMINDERS;

/** Who was told while the clock was minutes ahead was told too early, and is told again in time. */
const isUntold = "(r.last_notified_at IS NULL OR r.last_notified_at > :now + 60000)";

/** A todo that was dealt with reminds of nothing until it is opened again. */
const isOfWork = "NOT (r.target_type = 'todo' AND r.target_id IN (SELECT id FROM todos WHERE status = 'completed'))";

/** So long an event that is over is still news to whoever comes back, also from the longest holidays. */
const NEWS_MS = 14 * 24 * 60 * 60_000;

const targetTables = {
  todo: { table: "todos", group: "group_id", start: "NULL", end: "NULL" },
  calendar_event: {
    table: "calendar_events",
    group: "calendar_group_id",
    start: "CASE WHEN all_day THEN NULL ELSE start_at END",
    end: "coalesce(end_at, start_at)",
  },
} as const;

/** Who writes for somebody in a chat says so here, and the reminders that this makes know it. */
export type ForChat = Pick<PlanningReminder, "toldIn">;

export function assertReminders(reminders: readonly { triggerAt: number }[] | undefined): void {
  for (const { triggerAt } of reminders ?? []) assertTime("提醒 triggerAt", triggerAt);
}

interface ReminderOptions extends Partial<Pick<PlanningReminder, "origin">>, ForChat {
  /** What is over by now counts as dealt with. */
  passesOver?: boolean;
}

export function addReminders(
  database: PlanningDatabase,
  targetType: TargetType,
  targetId: string,
  reminders: readonly { triggerAt: number }[],
  { origin = "manual", toldIn, passesOver = false }: ReminderOptions = {},
): void {
  const now = Date.now();
  for (const { triggerAt } of reminders) {
    const isOver = passesOver && triggerAt <= now;
    database.run(
      `INSERT INTO planning_reminders
         (id, target_type, target_id, trigger_at, status, acknowledged_at, origin, created_at, updated_at, told_in)
       VALUES (:id, :targetType, :targetId, :triggerAt, :status, :acknowledgedAt, :origin, :now, :now, :toldIn)`,
      {
        id: crypto.randomUUID(),
        targetType,
        targetId,
        triggerAt,
        status: isOver ? "acknowledged" : "pending",
        acknowledgedAt: isOver ? now : null,
        origin,
        now,
        toldIn: toldIn ?? null,
      },
    );
  }
}

/**
 * The given reminders are all that stay. One whose time stays keeps what has become of it. Whoever moves an event into the
 * past, and may only have chosen its day yet, is not reminded of it now.
 */
export function replaceReminders(
  database: PlanningDatabase,
  targetType: TargetType,
  targetId: string,
  reminders: readonly { triggerAt: number }[],
  toldIn?: string,
): void {
  const own = "target_type = :targetType AND target_id = :targetId";
  const times = JSON.stringify(reminders.map(({ triggerAt }) => triggerAt));
  // Who has asked for it in a chat is still told there when its time is changed at the computer.
  const before = database.get<{ toldIn: string }>(
    `SELECT told_in AS toldIn FROM planning_reminders WHERE ${own} AND told_in IS NOT NULL`,
    { targetType, targetId },
  );
  const now = Date.now();
  const over = reminders.find(({ triggerAt }) => triggerAt <= now)?.triggerAt;
  // What was put off takes the place of one that would not come any more.
  if (over !== undefined) {
    database.run(
      `UPDATE planning_reminders SET trigger_at = :over
       WHERE ${own} AND status = 'pending' AND snoozed_until > :now
         AND trigger_at NOT IN (SELECT value FROM json_each(:times))
         AND NOT EXISTS (SELECT 1 FROM planning_reminders WHERE ${own} AND trigger_at = :over)`,
      { targetType, targetId, times, now, over },
    );
  }
  database.run(
    `DELETE FROM planning_reminders
     WHERE ${own} AND trigger_at NOT IN (SELECT value FROM json_each(:times))`,
    { targetType, targetId, times },
  );
  const known = database.all<{ at: number }>(`SELECT trigger_at AS at FROM planning_reminders WHERE ${own}`, {
    targetType,
    targetId,
  });
  const isNew = ({ triggerAt }: { triggerAt: number }) => !known.some(({ at }) => at === triggerAt);
  addReminders(database, targetType, targetId, reminders.filter(isNew), {
    toldIn: toldIn ?? before?.toldIn,
    passesOver: true,
  });
}

/**
 * Reminders go with the time that they remind of. What was put off is due with it again, unless that is over, and so is
 * what was dealt with too early.
 */
export function moveReminders(
  database: PlanningDatabase,
  targetType: TargetType,
  targetId: string,
  { from, to }: { from: Start; to: Start },
): void {
  const now = Date.now();
  const reminders = database.all<{ id: string; at: number }>(
    "SELECT id, trigger_at AS at FROM planning_reminders WHERE target_type = :targetType AND target_id = :targetId",
    { targetType, targetId },
  );
  for (const { id, at } of reminders) {
    database.run(
      `UPDATE planning_reminders
       SET trigger_at = :next, last_notified_at = NULL, updated_at = :now,
         snoozed_until = iif(:next <= :now AND snoozed_until > :now, snoozed_until, NULL),
         status = 'pending', acknowledged_at = NULL
       WHERE id = :id AND (status = 'pending' OR status = 'acknowledged' AND :next > :now)`,
      { id, next: movedTrigger(at, from, to), now },
    );
  }
}

/** A todo reminds of its due time by itself, unless its reminders were chosen. `former` is the time until now. */
export function followDueTime(
  database: PlanningDatabase,
  todoId: string,
  dueAt: number | null | undefined,
  { former, toldIn }: { former?: number | undefined; toldIn?: string | undefined } = {},
): void {
  const now = Date.now();
  const own = "target_type = 'todo' AND target_id = :todoId AND status = 'pending'";
  if (!dueAt) {
    database.run(`DELETE FROM planning_reminders WHERE ${own} AND origin = 'todo_due_at'`, { todoId });
    return;
  }
  if (former) {
    const allDay = isWholeDay(former) && isWholeDay(dueAt);
    const startOf = (time: number) => ({ startAt: isWholeDay(time) ? timeOfDay(time, FIRST_HOUR * 60) : time, allDay });
    moveReminders(database, "todo", todoId, { from: startOf(former), to: startOf(dueAt) });
  }
  const triggerAt = nextReminderFor(dueAt, now);
  if (triggerAt <= now) {
    // Perhaps only the day is chosen yet. The reminders go along when the hour is, and nobody hears of them now.
    database.run(
      `UPDATE planning_reminders SET status = 'acknowledged', acknowledged_at = :now, updated_at = :now
       WHERE ${own} AND coalesce(snoozed_until, trigger_at) <= :now`,
      { todoId, now },
    );
    return;
  }
  database.run(`UPDATE planning_reminders SET trigger_at = :triggerAt WHERE ${own} AND origin = 'todo_due_at'`, {
    todoId,
    triggerAt,
  });
  if (database.get(`SELECT id FROM planning_reminders WHERE ${own}`, { todoId })) return;
  addReminders(database, "todo", todoId, [{ triggerAt }], { origin: "todo_due_at", toldIn });
}

/** 0 for what is over. */
function nextReminderFor(dueAt: number, now: number): number {
  if (!isWholeDay(dueAt)) return dueAt > now ? dueAt : 0;
  const end = addDays(dueAt, 1);
  const times = HOURS_OF_DAY_REMINDERS.map((hour) => timeOfDay(dueAt, hour * 60));
  return times.find((time) => time > now) ?? (now < end ? Math.ceil((now + end) / 2) : 0);
}

export function createReminders(database: () => PlanningDatabase) {
  const select = (condition: string, now: number) =>
    database().all<PlanningReminder>(
      `SELECT ${reminderColumns} FROM planning_reminders r
       WHERE r.status = 'pending' AND ${isOfWork} AND ${effectiveTime} <= :now ${condition} ORDER BY ${effectiveTime}`,
      { now },
    );

  /** Without those whose todo or event is gone, and without old news: the event is long over, and the person was told of it. */
  function withTargets(reminders: readonly PlanningReminder[], now: number): DuePlanningReminder[] {
    const found = new Map<string, Pick<DuePlanningReminder, "targetTitle" | "startsAt" | "group" | "tags">>();
    const ends = new Map<string, number>();
    for (const type of ["todo", "calendar_event"] as const) {
      const { table, group, start, end } = targetTables[type];
      const ids = JSON.stringify(reminders.flatMap((one) => (one.targetType === type ? [one.targetId] : [])));
      const targets = database().all<{
        id: string;
        title: string;
        groupId?: string;
        startsAt?: number;
        endsAt: number;
      }>(
        `SELECT id, title, ${group} AS groupId, ${start} AS startsAt, coalesce(${end}, :now) AS endsAt FROM ${table}
         WHERE id IN (SELECT value FROM json_each(:ids))`,
        { ids, now },
      );
      const relatedOf = relatedTo(database(), type, targets);
      for (const target of targets) {
        const { reminders: _, ...related } = relatedOf(target);
        ends.set(type + target.id, target.endsAt);
        found.set(type + target.id, {
          targetTitle: target.title,
          ...(target.startsAt && { startsAt: target.startsAt }),
          ...related,
        });
      }
    }
    return reminders.flatMap((reminder) => {
      const key = reminder.targetType + reminder.targetId;
      const target = found.get(key);
      const isOld = Math.max(ends.get(key) ?? 0, reminder.lastNotifiedAt ?? now) <= now - NEWS_MS;
      return target && !isOld ? [{ ...reminder, ...target }] : [];
    });
  }

  return {
    /** What is due and not dealt with, whether or not anybody has been told. */
    listActivePlanningReminders: (now = Date.now()): DuePlanningReminder[] => withTargets(select("", now), now),

    /** What has become due. Each is given once, until it is put off or its time changes. */
    claimDuePlanningReminders: (now = Date.now()): DuePlanningReminder[] =>
      database().transaction(() => {
        const due = select(`AND ${isUntold}`, now);
        for (const { id } of due) {
          database().run("UPDATE planning_reminders SET last_notified_at = :now, updated_at = :now WHERE id = :id", {
            id,
            now,
          });
        }
        const told = due.map((reminder) => ({ ...reminder, lastNotifiedAt: now, updatedAt: now }));
        return withTargets(told, now);
      }),

    /** When the next one becomes due that nobody has been told of. */
    nextPlanningReminderAt: (now = Date.now()): number | undefined =>
      database().get<{ at?: number }>(
        `SELECT min(${effectiveTime}) AS at FROM planning_reminders r
         WHERE r.status = 'pending' AND ${isOfWork} AND ${isUntold}`,
        { now },
      )?.at,

    acknowledgePlanningReminder(id: string): void {
      database().run(
        `UPDATE planning_reminders SET status = 'acknowledged', acknowledged_at = :now, updated_at = :now
         WHERE id = :id AND status = 'pending'`,
        { id, now: Date.now() },
      );
    },

    /** Undefined when it is no longer pending. */
    snoozePlanningReminder(id: string, minutes: number): PlanningReminder | undefined {
      if (!Number.isInteger(minutes) || minutes < 1 || minutes > LONGEST_SNOOZE) {
        throw new Error(`推迟分钟数必须在 1 到 ${LONGEST_SNOOZE} 之间`);
      }
      const now = Date.now();
      const changed = database().run(
        `UPDATE planning_reminders
         SET snoozed_until = :until, last_notified_at = NULL, origin = 'manual', updated_at = :now
         WHERE id = :id AND status = 'pending'`,
        { id, now, until: now + minutes * 60_000 },
      );
      if (changed === 0) return undefined;
      return database().get(`SELECT ${reminderColumns} FROM planning_reminders r WHERE r.id = :id`, { id });
    },
  };
}
