import type { Release } from "../../runtime";
import type { Browser } from "./browser-process";

/** A browser beside that of the windows. It runs while somebody uses it, and for a moment longer. */
export interface BackgroundBrowser {
  /** The running browser, or a new one, until the caller lets go of it. It may end before that. */
  use(): Promise<{ browser: Browser; release: Release }>;
  end(): Promise<void>;
}

interface Running {
  readonly browser: Promise<Browser>;
  users: number;
  idle?: NodeJS.Timeout;
}

export function createBackgroundBrowser(start: () => Promise<Browser>, idleMs: number): BackgroundBrowser {
  let current: Running | undefined;
  /** The next one takes the same profile, so it waits until this one is gone. */
  let ending: Promise<unknown> = Promise.resolve();
  let isOver = false;

  function begin(): Running {
    const running: Running = { browser: ending.then(start), users: 0 };
    const forget = () => {
      clearTimeout(running.idle);
      if (current === running) current = undefined;
    };
    running.browser.then(({ ended }) => ended.then(forget), forget);
    return running;
  }

  function endCurrent(): Promise<unknown> {
    const { browser } = current ?? {};
    current = undefined;
    return (ending = Promise.all([ending, browser?.then((running) => running.end()).catch(() => {})]));
  }

  return {
    async use() {
      if (isOver) throw new Error("应用正在退出");
      const running = (current ??= begin());
      clearTimeout(running.idle);
      running.users += 1;
      let isReleased = false;
      const release = () => {
        if (isReleased) return;
        isReleased = true;
        running.users -= 1;
        if (running.users === 0 && current === running) running.idle = setTimeout(() => void endCurrent(), idleMs);
      };
      try {
        return { browser: await running.browser, release };
      } catch (error) {
        release();
        throw error;
      }
    },
    async end() {
      isOver = true;
      clearTimeout(current?.idle);
      await endCurrent();
    },
  };
}
