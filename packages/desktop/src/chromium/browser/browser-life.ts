import type { Browser } from "./browser-process";
import { createCrashLimit } from "./crash-limit";

interface BrowserLifePorts {
  start(): Promise<Browser>;
  /** The browser died with all its windows, and a new one may take its place. */
  onCrashed(): void;
  /** All windows are gone for good: the browser was closed as a whole, or it dies again and again. */
  onGone(): void;
}

/** The one browser that runs at a time. */
interface BrowserLife {
  /** The running browser, or a new one when none runs. */
  current(): Promise<Browser>;
  end(): Promise<void>;
}

export function createBrowserLife({ start, onCrashed, onGone }: BrowserLifePorts): BrowserLife {
  let running: Promise<Browser> | undefined;
  let isEnding = false;
  const mayRestart = createCrashLimit();

  async function startOne(): Promise<Browser> {
    const browser = await start();
    void browser.ended.then((wasOrderly) => {
      running = undefined;
      if (isEnding) return;
      if (!wasOrderly && mayRestart()) onCrashed();
      else onGone();
    });
    return browser;
  }

  return {
    current() {
      if (isEnding) return Promise.reject(new Error("应用正在退出"));
      running ??= startOne().catch((error: unknown) => {
        running = undefined;
        throw error;
      });
      return running;
    },
    async end() {
      isEnding = true;
      await (await running?.catch(() => undefined))?.end();
    },
  };
}
