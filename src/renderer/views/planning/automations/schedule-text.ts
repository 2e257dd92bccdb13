/*
 * Turns an automation's stored state and schedule into what the views show.
 * summarizeAutomationSchedule gives a short summary with an optional full detail, and
 * formatAutomationScheduleLabel puts everything into one line. Both take missing times and days
 * from the shared defaults and use foreignZone to append the zone where it is not the computer's.
 */
import {
  DEFAULT_MONTH_DAYS,
  DEFAULT_TIMES,
  DEFAULT_WEEKDAYS,
  intervalText,
  nameOfWeekday,
  orUsual,
  type Schedule,
} from "@riziro/shared/automations";
import type { Automation } from "@riziro/shared/messages";
import { monthDayTime } from "../plan-date";

export type AutomationState = "active" | "paused" | "completed";

/** An automation that has run as often as it should has ended by itself. */
export const stateOf = ({ active, completedAt }: Pick<Automation, "active" | "completedAt">): AutomationState =>
  active ? "active" : completedAt === undefined ? "paused" : "completed";

/**
 * One running trigger among the pending ones is enough; without any list the automation counts as
 * not running.
 */
export const isRunning = ({ pendingTriggers = [] }: Pick<Automation, "pendingTriggers">): boolean =>
  pendingTriggers.some(({ status }) => status === "running");

interface ScheduleSummary {
  summary: string;
  /** All of it, where the summary only counts. */
  detail?: string;
}

export const ownZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** The name of the zone that a task's times belong to, where that is not the computer's. */
export function foreignZone({ scheduleType, timeZone }: Pick<Schedule, "scheduleType" | "timeZone">) {
  // A single run is a fixed moment and an interval has no time of day, so the zone makes no
  // difference to either.
  if (!timeZone || scheduleType === "once" || scheduleType === "interval") return undefined;
  const own = ownZone();
  if (timeZone === own) return undefined;
  // Intl throws a RangeError for a zone that it does not know. The stored name is then shown as it
  // is, so a bad value cannot break the rendering.
  try {
    const format = new Intl.DateTimeFormat("zh-CN", { timeZone, timeZoneName: "shortGeneric" });
    // A zone can have several names.
    if (format.resolvedOptions().timeZone === own) return undefined;
    return format.formatToParts().find(({ type }) => type === "timeZoneName")?.value ?? timeZone;
  } catch {
    return timeZone;
  }
}

const withZone = (text: string, zone: string | undefined) => (zone ? `${text}（${zone}）` : text);

export function summarizeAutomationSchedule(schedule: Schedule): ScheduleSummary {
  const times = orUsual(schedule.timeOfDay, DEFAULT_TIMES);
  const full = times.join(" / ");
  const short = times.length > 1 ? `${times.length} 个时刻` : full;
  const zone = foreignZone(schedule);
  // Builds both texts from one beginning. Daily at 09:00 and 18:00 gives "每天 2 个时刻" as summary and
  // "每天 09:00 / 18:00" as detail; with a single time the two are alike.
  const both = (beginning: string, detailed = beginning, ending = "") => ({
    summary: withZone(`${beginning} ${short}`, zone),
    detail: withZone(`${detailed} ${full}${ending}`, zone),
  });
  switch (schedule.scheduleType) {
    case "daily":
      return both("每天");
    case "weekly":
      return both(`每${orUsual(schedule.dayOfWeek, DEFAULT_WEEKDAYS).map(nameOfWeekday).join("")}`);
    case "monthly": {
      const days = orUsual(schedule.dayOfMonth, DEFAULT_MONTH_DAYS);
      const named = days.map((day) => `${day} 号`).join(" / ");
      // Days from 29 on do not exist in every month, so the detail then explains what happens in
      // short ones. Days 1, 10, 20 and 30 are summed up as "每月 4 个日期", while the detail names all
      // four and adds the note.
      const isLate = days.some((day) => day >= 29);
      return both(
        `每月 ${days.length > 3 ? `${days.length} 个日期` : named}`,
        `每月 ${named}`,
        isLate ? "（短月落在最后一天）" : "",
      );
    }
    case "once":
      return { summary: schedule.scheduledAt ? `单次 ${monthDayTime(schedule.scheduledAt)}` : "单次执行" };
    case "interval":
      return { summary: intervalText(schedule.intervalMinutes ?? 10) };
  }
}

/** All of it in one line, for a calendar. */
export function formatAutomationScheduleLabel(schedule: Schedule): string {
  const times = orUsual(schedule.timeOfDay, DEFAULT_TIMES).join("/");
  const zone = foreignZone(schedule);
  switch (schedule.scheduleType) {
    case "daily":
      return withZone(`每天 ${times}`, zone);
    case "weekly":
      return withZone(
        `每${orUsual(schedule.dayOfWeek, DEFAULT_WEEKDAYS).map(nameOfWeekday).join("、")} ${times}`,
        zone,
      );
    case "monthly":
      return withZone(`每月 ${orUsual(schedule.dayOfMonth, DEFAULT_MONTH_DAYS).join("、")} 日 ${times}`, zone);
    case "once":
      return "单次执行";
    case "interval": {
      // The lower bound keeps 0 from being shown as "每 0 小时". Only whole hours are converted: 120
      // becomes "每 2 小时", but 90 stays "每 90 分钟".
      const minutes = Math.max(schedule.intervalMinutes ?? 1, 1);
      return minutes % 60 === 0 ? `每 ${minutes / 60} 小时` : `每 ${minutes} 分钟`;
    }
  }
}
