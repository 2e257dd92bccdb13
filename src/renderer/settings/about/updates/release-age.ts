import { daysBetween } from "@riziro/shared/calendar-day";

/** How long ago a day was; a date that is none stays as it is written. */
export function formatReleaseAge(date: string, now = Date.now()): string {
  const day = new Date(`${date}T00:00:00`);
  if (Number.isNaN(day.getTime())) return date;
  const days = daysBetween(day.getTime(), now);
  if (days <= 0) return "今天发布";
  if (days === 1) return "昨天发布";
  if (days < 7) return `${days} 天前发布`;
  if (days < 30) return `${Math.floor(days / 7)} 周前发布`;
  return day.toLocaleDateString("zh-CN", { year: "numeric", month: "long", day: "numeric" });
}
