/**
 * A whole day is kept as the moment with which it begins. For who travels that is another moment, and still the same day:
 * beside it stands the time zone in which it was reckoned, and nothing for what has a time of its own.
 */
import { isWholeDay } from "@riziro/shared/calendar-day";
import { isWholeDayIn, sameClockHere } from "@riziro/shared/other-clocks";
import type { PlanningDatabase } from "./database";
import type { TargetType } from "./records";

const HAS_TIME = "";

export const zoneNow = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** A todo that is due as a day begins is due on that day, at no time of it. */
export const zoneOfDueTime = (dueAt: number): string => (isWholeDay(dueAt) ? zoneNow() : HAS_TIME);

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
      const isDay = isWholeDayIn(from, dueAt);
      const here = isDay ? sameClockHere(from, dueAt) : dueAt;
      const values = { id, here, zone: isDay ? zone : HAS_TIME };
      database.run("UPDATE todos SET due_at = :here, time_zone = :zone WHERE id = :id", values);
      if (isDay) bringReminders(database, "todo", id, from);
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
      bringReminders(database, "calendar_event", id, from);
    }
  });
}

/** They ring when clocks here show what they would have shown there. Who was told of one that is still to come is told again. */
function bringReminders(database: PlanningDatabase, targetType: TargetType, targetId: string, from: string): void {
  const now = Date.now();
  const reminders = database.all<{ id: string; at: number }>(
    `SELECT id, trigger_at AS at FROM planning_reminders
     WHERE target_type = :targetType AND target_id = :targetId AND status = 'pending' AND snoozed_until IS NULL`,
    { targetType, targetId },
  );
  for (const { id, at } of reminders) {
    const here = sameClockHere(from, at);
    if (here === at) continue;
    database.run(
      `UPDATE planning_reminders
       SET trigger_at = :here, last_notified_at = CASE WHEN :here <= :now THEN last_notified_at END WHERE id = :id`,
      { id, here, now },
    );
  }
}
