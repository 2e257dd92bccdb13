/**
 * A whole day is kept as the moment with which it begins. For who travels that is another moment, and still the same day:
 * beside it stands the time zone in which it was reckoned, and nothing for what has a time of its own.
 */
import { DateTime } from "luxon";
import type { PlanningDatabase } from "./database";
import type { TargetType } from "./records";

const HAS_TIME = "";

export const zoneNow = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

const isMidnightIn = (zone: string, time: number) => {
  const moment = DateTime.fromMillis(time, { zone });
  return +moment === +moment.startOf("day");
};

/** A todo that is due at midnight is due on that day, at no time of it. */
export const zoneOfDueTime = (dueAt: number): string => (isMidnightIn("system", dueAt) ? zoneNow() : HAS_TIME);

/** What this clock time of `zone` is here. */
function sameClockHere(zone: string, time: number): number {
  const moment = DateTime.fromMillis(time, { zone });
  return moment.isValid ? +moment.setZone("system", { keepLocalTime: true }) : time;
}

/** Brings the whole days of another time zone to this one. Records of older versions do not say which it was: it is this one. */
export function settleWholeDays(database: PlanningDatabase): void {
  const zone = zoneNow();
  database.transaction(() => {
    const todos = database.all<{ id: string; dueAt: number; from?: string }>(
      `SELECT id, due_at AS dueAt, time_zone AS "from" FROM todos
       WHERE due_at IS NOT NULL AND (time_zone IS NULL OR time_zone NOT IN ('', :zone))`,
      { zone },
    );
    for (const { id, dueAt, from = zone } of todos) {
      const isWholeDay = isMidnightIn(from, dueAt);
      const here = isWholeDay ? sameClockHere(from, dueAt) : dueAt;
      const values = { id, here, zone: isWholeDay ? zone : HAS_TIME };
      database.run("UPDATE todos SET due_at = :here, time_zone = :zone WHERE id = :id", values);
      shiftReminders(database, "todo", id, here - dueAt);
    }
    const events = database.all<{ id: string; startAt: number; endAt?: number; from?: string }>(
      `SELECT id, start_at AS startAt, end_at AS endAt, time_zone AS "from" FROM calendar_events
       WHERE all_day = 1 AND time_zone IS NOT :zone`,
      { zone },
    );
    for (const { id, startAt, endAt, from = zone } of events) {
      const here = sameClockHere(from, startAt);
      const end = endAt === undefined ? null : Math.max(sameClockHere(from, endAt), here);
      const values = { id, here, end, zone };
      database.run(
        "UPDATE calendar_events SET start_at = :here, end_at = :end, time_zone = :zone WHERE id = :id",
        values,
      );
      shiftReminders(database, "calendar_event", id, here - startAt);
    }
  });
}

/** Who was told of a reminder that is still to come here is told again. */
function shiftReminders(database: PlanningDatabase, targetType: TargetType, targetId: string, difference: number) {
  if (difference === 0) return;
  database.run(
    `UPDATE planning_reminders
     SET trigger_at = trigger_at + :difference,
       last_notified_at = CASE WHEN trigger_at + :difference <= :now THEN last_notified_at END
     WHERE target_type = :targetType AND target_id = :targetId AND status = 'pending' AND snoozed_until IS NULL`,
    { targetType, targetId, difference, now: Date.now() },
  );
}
