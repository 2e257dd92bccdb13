/**
 * Words the time between two moments in milliseconds, rounded down, so 90 minutes give 1 小时; from
 * seven days on it gives the date.
 */
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** Short enough to stand at the end of a row. */
export function relativeTime(at: number, now: number): string {
  const ago = now - at;
  // A moment still to come makes `ago` negative and ends here too.
  if (ago < MINUTE) return "刚刚";
  if (ago < HOUR) return `${Math.floor(ago / MINUTE)} 分钟`;
  if (ago < DAY) return `${Math.floor(ago / HOUR)} 小时`;
  if (ago < 7 * DAY) return `${Math.floor(ago / DAY)} 天`;
  const date = new Date(at);
  const day = `${date.getMonth() + 1}/${date.getDate()}`;
  return date.getFullYear() === new Date(now).getFullYear() ? day : `${date.getFullYear()}/${day}`;
}
