const isNamed = () => {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions() as { timeZone?: string };
  try {
    return timeZone !== undefined && Intl.DateTimeFormat("en", { timeZone }) !== undefined;
  } catch {
    return false;
  }
};

/** In winter and in summer. */
const clockNow = () => [0, 6].map((month) => new Date(new Date().getFullYear(), month).getTimezoneOffset()).join();

/**
 * Many write "CST-8" into their environment, which is a rule for the clock and no zone. Node.js follows it, but has no name
 * for it to keep beside a day, and the browser shows UTC. So a zone with the same clock takes its place.
 */
export function nameTimeZone(): void {
  const given = process.env.TZ;
  if (given === undefined || isNamed()) return;
  const clock = clockNow();
  const found = ["Asia/Shanghai", "UTC", ...Intl.supportedValuesOf("timeZone")].some((zone) => {
    process.env.TZ = zone;
    return clockNow() === clock;
  });
  if (!found) process.env.TZ = given;
}
