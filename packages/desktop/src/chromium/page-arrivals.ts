import type { Browser } from "./browser-process";

/** A page of the browser, held before its first document. */
export interface PageTarget {
  readonly browser: Browser;
  readonly sessionId: string;
  readonly targetId: string;
}

/** Matches the pages that appear in the browser with the windows that we asked for. */
export interface PageArrivals {
  /** Opens an application window and resolves with its page. */
  open(address: string): Promise<PageTarget>;
  /** A page has appeared. False when nobody asked for it. */
  arrive(page: PageTarget, address: string): boolean;
}

const arrivalLimitMs = 20_000;

export function createPageArrivals(currentBrowser: () => Promise<Browser>): PageArrivals {
  let awaited: { address: string; resolve(page: PageTarget): void } | undefined;
  let previous: Promise<unknown> = Promise.resolve();

  async function openNow(address: string): Promise<PageTarget> {
    const browser = await currentBrowser();
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise((resolve, reject) => {
        timer = setTimeout(() => reject(new Error("浏览器没有打开窗口")), arrivalLimitMs);
        awaited = { address: new URL(address).href, resolve };
        browser.openApplicationWindow(address).catch(reject);
      });
    } finally {
      clearTimeout(timer);
      awaited = undefined;
    }
  }

  return {
    open(address) {
      // One at a time, because the browser does not tell which of our calls a page came from.
      const opened = previous.then(() => openNow(address));
      previous = opened.catch(() => {});
      return opened;
    },
    arrive(page, address) {
      if (awaited?.address !== address) return false;
      awaited.resolve(page);
      awaited = undefined;
      return true;
    },
  };
}
