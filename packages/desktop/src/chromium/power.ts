/** Sleep and lock, without a word of any one system: time that is missing was slept through, and the browser sees locks. */
import { setTimeout as delay } from "node:timers/promises";
import { createListeners } from "../listeners";
import type { PowerEvent, Presence } from "../runtime";
import type { Browser } from "./browser/browser-process";

const tickMs = 10_000;
/** A host that is merely busy never misses that much. */
const sleptMs = 60_000;
/** After this long the first window has what it needs. */
const calmMs = 3_000;

const nextState = `new Promise((resolve) => {
  const tell = (state) => (chrome.idle.onStateChanged.removeListener(tell), resolve(state));
  chrome.idle.onStateChanged.addListener(tell);
})`;

interface Power {
  readonly onPower: Presence["onPower"];
  readonly keepAwake: Presence["keepAwake"];
  /** Hears of locks from this browser for as long as it lives, and keeps the system awake through it. */
  follow(browser: Browser): void;
  end(): void;
}

export function createPower(): Power {
  const happened = createListeners<[event: PowerEvent]>();
  const wakers = new Set<object>();
  let current: Browser | undefined;
  let last = Date.now();
  const timer = setInterval(() => {
    const now = Date.now();
    if (now - last > sleptMs) happened.call("resumed");
    last = now;
  }, tickMs).unref();

  async function hearLocks(browser: Browser): Promise<void> {
    // Where the browser cannot ask the desktop, it takes every screen for a locked one.
    if (process.platform === "linux" && !process.env["DBUS_SESSION_BUS_ADDRESS"]) return;
    await delay(calmMs, undefined, { ref: false });
    const extension = await browser.findOwnExtension();
    if (!extension) return;
    for (let isLocked = false; ;) {
      const isLockedNow = (await extension.ask(nextState)) === "locked";
      if (isLockedNow !== isLocked) happened.call(isLockedNow ? "locked" : "unlocked");
      isLocked = isLockedNow;
    }
  }

  async function holdOrRelease(): Promise<void> {
    const extension = await current?.findOwnExtension();
    await extension?.ask(`chrome.power.${wakers.size > 0 ? 'requestKeepAwake("system")' : "releaseKeepAwake()"}`);
  }
  const tellBrowser = () => void holdOrRelease().catch(() => {}); // it has ended, and the next one is told

  return {
    onPower: happened.add,
    keepAwake() {
      const mine = {};
      wakers.add(mine);
      tellBrowser();
      return () => void (wakers.delete(mine) && tellBrowser());
    },
    follow(browser) {
      current = browser;
      if (wakers.size > 0) tellBrowser();
      hearLocks(browser).catch(() => {}); // it has ended
    },
    end: () => clearInterval(timer),
  };
}
