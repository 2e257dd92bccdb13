import {
  DEFAULT_MONTH_DAYS,
  DEFAULT_TIMES,
  DEFAULT_WEEKDAYS,
  intervalText,
  nameOfWeekday,
  orUsual,
  type Schedule,
} from "@riziro/shared/automations";

interface ScheduleSummary {
  summary: string;
  /** All of it, where the summary only counts. */
  detail?: string;
}

export function summarizeAutomationSchedule(schedule: Schedule): ScheduleSummary {
  const times = orUsual(schedule.timeOfDay, DEFAULT_TIMES);
  const full = times.join(" / ");
  const short = times.length > 1 ? `${times.length} 个时刻` : full;
  const both = (beginning: string, detailed = beginning, ending = "") => ({
    summary: `${beginning} ${short}`,
    detail: `${detailed} ${full}${ending}`,
  });
  switch (schedule.scheduleType) {
    case "daily":
      return both("每天");
    case "weekly":
      return both(`每${orUsual(schedule.dayOfWeek, DEFAULT_WEEKDAYS).map(nameOfWeekday).join("")}`);
    case "monthly": {
      const days = orUsual(schedule.dayOfMonth, DEFAULT_MONTH_DAYS);
      const named = days.map((day) => `${day} 号`).join(" / ");
      const isLate = days.some((day) => day >= 29);
      return both(
        `每月 ${days.length > 3 ? `${days.length} 个日期` : named}`,
        `每月 ${named}`,
        isLate ? "（短月落在最后一天）" : "",
      );
    }
    case "once":
      return { summary: "单次执行" };
    case "interval":
      return { summary: intervalText(schedule.intervalMinutes ?? 10) };
  }
}

/** All of it in one line, for a calendar. */
export function formatAutomationScheduleLabel(schedule: Schedule): string {
  const times = orUsual(schedule.timeOfDay, DEFAULT_TIMES).join("/");
  switch (schedule.scheduleType) {
    case "daily":
      return `每天 ${times}`;
    case "weekly":
      return `每${orUsual(schedule.dayOfWeek, DEFAULT_WEEKDAYS).map(nameOfWeekday).join("、")} ${times}`;
    case "monthly":
      return `每月 ${orUsual(schedule.dayOfMonth, DEFAULT_MONTH_DAYS).join("、")} 日 ${times}`;
    case "once":
      return "单次执行";
    case "interval": {
      const minutes = Math.max(schedule.intervalMinutes ?? 1, 1);
      return minutes % 60 === 0 ? `每 ${minutes / 60} 小时` : `每 ${minutes} 分钟`;
    }
  }
}
