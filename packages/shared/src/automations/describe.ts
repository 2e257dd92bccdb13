/*
 * Turns a schedule into one line of Chinese text. The schedule type picks the wording, and empty
 * or absent lists of times and days first get the same defaults that the computation of runs uses,
 * so the line names the times that really apply.
 */
import { durationText } from "../duration-text";
import { DEFAULT_MONTH_DAYS, DEFAULT_TIMES, DEFAULT_WEEKDAYS, orUsual, type Schedule } from "./schedule";

/**
 * Sunday stands first because days are counted from 0 as `getUTCDay` counts them.
 */
const weekdays = ["周日", "周一", "周二", "周三", "周四", "周五", "周六"];
/** A format that is kept stays in the time zone in which it was made. */
const momentText = (time: number) =>
  new Date(time).toLocaleString("zh-CN", {
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    hourCycle: "h23",
  });

export const nameOfWeekday = (day: number) => weekdays[day] ?? `星期${day}`;

/**
 * Only whole days are told in days: 2880 minutes give "每 2 天", while 90 go to `durationText` as
 * 5400000 milliseconds.
 */
export function intervalText(minutes: number): string {
  return minutes % 1440 === 0 ? `每 ${minutes / 1440} 天` : `每 ${durationText(minutes * 60_000)}`;
}

/** One line, as the agent that runs reads it. */
export function describeAutomationSchedule(schedule: Schedule): string {
  const { scheduleType, scheduledAt, intervalMinutes = 0 } = schedule;
  const times = orUsual(schedule.timeOfDay, DEFAULT_TIMES).join("、");
  switch (scheduleType) {
    case "once":
      return `仅运行一次（${scheduledAt ? momentText(scheduledAt) : "指定时间"}）`;
    case "daily":
      return `每天 ${times}`;
    case "weekly":
      return `每${orUsual(schedule.dayOfWeek, DEFAULT_WEEKDAYS).map(nameOfWeekday).join("、")} ${times}`;
    case "monthly":
      return `每月 ${orUsual(schedule.dayOfMonth, DEFAULT_MONTH_DAYS).join("、")} 号 ${times}`;
    case "interval":
      return intervalText(intervalMinutes);
  }
}
