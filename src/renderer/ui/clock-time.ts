/** "HH:MM" for what people write as a time of the day; undefined for everything else. */
export function readClockTime(text: string): string | undefined {
  const [, hour, minute = "0"] = /^(\d{1,2})(?:[:：.]?(\d{2}))?$/.exec(text.trim()) ?? [];
  if (hour === undefined || Number(hour) > 23 || Number(minute) > 59) return undefined;
  return `${hour.padStart(2, "0")}:${minute.padStart(2, "0")}`;
}
