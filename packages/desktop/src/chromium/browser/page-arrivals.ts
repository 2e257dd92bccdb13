import { firstWindowMark, type Browser } from "./browser-process";

/** A page of the browser, held before its first document. */
export interface PageTarget {
  readonly browser: Browser;
  readonly sessionId: string;
  readonly targetId: string;
  /** The first page of a browser has been let go already, to prove its way; it is still empty. */
  readonly isRunning?: boolean;
}

/** Matches the pages that appear in the browser with the windows that we asked for. */
interface PageArrivals {
  /** Opens an application window with an empty page, because a page may run before we reach it and ours must not. */
  open(isQuiet: boolean): Promise<PageTarget>;
  /**
   * The first window of a browser that is just starting; the next who opens a window gets this one. A window that the
   * browser opens by itself has to be awaited before the browser is asked for its pages.
   */
  openAhead(browser: Browser): Promise<PageTarget>;
  /** A page has appeared. False when nobody asked for it. */
  arrive(page: PageTarget, address: string): boolean;
}

const arrivalLimitMs = 20_000;

export function createPageArrivals(currentBrowser: () => Promise<Browser>): PageArrivals {
  const awaited = new Map<string, (page: PageTarget) => void>();
  let lastNumber = 0;
  let spare: PageTarget | undefined;

  async function openIn(browser: Browser, mark = `#${++lastNumber}`, isQuiet = false): Promise<PageTarget> {
    let timer: NodeJS.Timeout | undefined;
    try {
      return await new Promise((resolve, reject) => {
        timer = setTimeout(() => reject(new Error("浏览器没有打开窗口")), arrivalLimitMs);
        awaited.set(mark, resolve);
        if (mark !== firstWindowMark) browser.openApplicationWindow(mark, isQuiet).catch(reject);
      });
    } finally {
      clearTimeout(timer);
      awaited.delete(mark);
    }
  }

  return {
    openAhead: async (browser) => {
      const page = await openIn(browser, browser.isHeadless ? undefined : firstWindowMark);
      return (spare = { ...page, isRunning: true });
    },
    async open(isQuiet) {
      const browser = await currentBrowser();
      const page = spare?.browser === browser ? spare : undefined;
      spare = undefined;
      return page ?? openIn(browser, undefined, isQuiet);
    },
    arrive(page, address) {
      const resolve = awaited.get(address.slice(address.lastIndexOf("#")));
      resolve?.(page);
      return resolve !== undefined;
    },
  };
}
