/** A process asks its system for the time zone once, and reckons with the answer for ever. This one asks again. */
import { createListeners } from "../listeners";
import { runProcess } from "../processes";
import { systemFunctions } from "../processes/windows/library";
import type { Presence } from "../runtime";

const LOOK_MS = 10_000;
const zoneNow = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** Every change of the variable has Node.js look anew, also at the system's own zone when it is gone. */
async function lookAgain(): Promise<void> {
  process.env["TZ"] = "UTC";
  delete process.env["TZ"];
}

const { GetDynamicTimeZoneInformation } = systemFunctions("kernel32.dll", {
  GetDynamicTimeZoneInformation: "uint32_t GetDynamicTimeZoneInformation(void *)",
});
const BYTES_OF_SETTINGS = 432;

function windowsSettings(): string {
  const settings = Buffer.alloc(BYTES_OF_SETTINGS);
  GetDynamicTimeZoneInformation(settings);
  return settings.toString("latin1");
}

/**
 * On Windows Node.js keeps the last zone that the variable has named when it is gone, and never looks at the system's
 * again. So a new process is asked for that, once its settings have changed.
 */
function lookAgainOnWindows(settings: () => string): () => Promise<void> {
  let known = settings();
  return async () => {
    const found = settings();
    if (found === known) return;
    const ask = "Intl.DateTimeFormat().resolvedOptions().timeZone";
    const zone = (await runProcess(process.execPath, ["-p", ask])).stdout.trim();
    if (!zone) return;
    process.env["TZ"] = zone;
    delete process.env["TZ"];
    known = found;
  };
}

export function followTimeZone(settings = windowsSettings): { onTimeZone: Presence["onTimeZone"]; end(): void } {
  const changed = createListeners<[]>();
  const askSystem = process.platform === "win32" ? lookAgainOnWindows(settings) : lookAgain;
  let known = zoneNow();
  async function look(): Promise<void> {
    // A zone that was given to this process is meant for it, wherever the machine goes.
    if (process.env["TZ"] === undefined) await askSystem();
    if (zoneNow() === known) return;
    known = zoneNow();
    console.info(`[系统] 时区已改为 ${known}`);
    changed.call();
  }
  const passOver = (error: unknown) => console.warn("[系统] 暂时无法查询时区:", error);
  const timer = setInterval(() => void look().catch(passOver), LOOK_MS).unref();
  return { onTimeZone: changed.add, end: () => clearInterval(timer) };
}
