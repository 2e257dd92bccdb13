/**
 * Dates and times as people here write them. A format that is kept stays in the time zone in which it was made, and the
 * person travels on: so each time is written as its clock shows it, in a zone that never changes.
 */
export function dateText(options: Intl.DateTimeFormatOptions): (time: number) => string {
  const format = new Intl.DateTimeFormat("zh-CN", { ...options, timeZone: "UTC" });
  return (time) => format.format(time - new Date(time).getTimezoneOffset() * 60_000);
}
