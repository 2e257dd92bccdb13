import { lstatSync } from "node:fs";

/** The name that Node.js has found belongs to the clock that it follows. */
function isNamed(): boolean {
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions() as { timeZone?: string };
  if (timeZone === undefined) return false;
  const now = new Date();
  try {
    return Number(now.toLocaleString("en", { timeZone, hour: "numeric", hourCycle: "h23" })) === now.getHours();
  } catch {
    return false;
  }
}

/** In winter and in summer. */
const clockNow = () => [0, 6].map((month) => new Date(new Date().getFullYear(), month).getTimezoneOffset()).join();

/** To ask for the name takes longer than all else here, and where the system links to a zone it is right. */
const canBeNameless = () =>
  process.env.TZ !== undefined || lstatSync("/etc/localtime", { throwIfNoEntry: false })?.isFile() === true;

/**
 * Many write "CST-8" into their environment, which is a rule for the clock and no zone, or have an old copy of a zone's file
 * in their system. Node.js follows the clock, but has no name for it to keep beside a day, or that of Chicago, and the browser
 * shows another time. So a zone with the same clock takes its place.
 */
export function nameTimeZone(): void {
  if (!canBeNameless() || isNamed()) return;
  const clock = clockNow();
  const zones = ["Asia/Shanghai", "UTC", ...Intl.supportedValuesOf("timeZone")];
  const same = zones.find((zone) => {
    process.env.TZ = zone;
    return clockNow() === clock;
  });
  process.env.TZ = same ?? "UTC";
}
