/** A process asks its system for the time zone once, and reckons with the answer for ever. This one asks again. */
import { createListeners } from "../listeners";
import type { Presence } from "../runtime";

const LOOK_MS = 10_000;
const zoneNow = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

function askAgain(): void {
  // A zone that was given to this process is meant for it, wherever the machine goes.
  if (process.env["TZ"] !== undefined) return;
  // Every change of the variable has Node.js look anew, also at the system's own zone when it is gone.
  process.env["TZ"] = "UTC";
  delete process.env["TZ"];
}

export function followTimeZone(): { onTimeZone: Presence["onTimeZone"]; end(): void } {
  const changed = createListeners<[]>();
  let known = zoneNow();
  const timer = setInterval(() => {
    askAgain();
    if (zoneNow() === known) return;
    known = zoneNow();
    console.info(`[系统] 时区已改为 ${known}`);
    changed.call();
  }, LOOK_MS).unref();
  return { onTimeZone: changed.add, end: () => clearInterval(timer) };
}
