/*
 * Sorts the run times of active automations into days, so that a day's entry holds an automation
 * once with its times there.
 */
import { expandAutomationOccurrences } from "@riziro/shared/automations";
import { addDays, startOfDay } from "@riziro/shared/calendar-day";
import type { Automation } from "@riziro/shared/messages";

export interface AutomationDay {
  automation: Automation;
  /** In their order, on this day. */
  times: number[];
}

/** When each active automation is to run, by day. */
export function automationsByDay(
  automations: readonly Automation[],
  firstDay: number,
  lastDay: number,
): ReadonlyMap<number, AutomationDay[]> {
  const days = new Map<number, AutomationDay[]>();
  for (const automation of automations) {
    if (!automation.active) continue;
    let last: { day: number; end: number; times: number[] } | undefined;
    for (const time of expandAutomationOccurrences(automation, firstDay, addDays(lastDay, 1) - 1)) {
      // This relies on ascending times: a new entry opens only once a time reaches the end of the
      // day before it.
      if (!last || time >= last.end) {
        const day = startOfDay(time);
        last = { day, end: addDays(day, 1), times: [] };
        const onDay = days.get(day) ?? [];
        // The entry and `last` share one array, so the pushes below still reach it.
        onDay.push({ automation, times: last.times });
        days.set(day, onDay);
      }
      last.times.push(time);
    }
  }
  return days;
}
