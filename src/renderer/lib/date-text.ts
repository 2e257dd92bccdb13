/**
 * Dates and times as people here write them. A format that is kept stays in the time zone in which it was made, and the
 * person travels on: so each time is written as its clock shows it, in a zone that never changes.
 */
export function dateText(options: Intl.DateTimeFormatOptions): (time: number) => string {
  let format: Intl.DateTimeFormat | undefined;
  return (time) => {
    // The first one takes the browser some milliseconds, and no page begins with it.
    format ??= new Intl.DateTimeFormat("zh-CN", { ...options, timeZone: "UTC" });
    return format.format(time - new Date(time).getTimezoneOffset() * 60_000);
  };
}
