import { createListeners } from "../../listeners";
import { WindowClosedError, type Release } from "../../runtime";
import type { Browser } from "../browser/browser-process";
import type { DevToolsSession } from "../../devtools";
import type { PageTarget } from "../browser/page-arrivals";
import type { TakeStrayPage } from "../browser/stray-pages";

export interface BrowserPages {
  open(): Promise<PageTarget>;
  /** For a page of the browser itself that works behind the others. */
  openUnseen(): Promise<DevToolsSession>;
  /** Another page has opened one, which waits. */
  follow(openerId: string, listener: (opened: PageTarget) => void): Release;
  /** The next page that nobody else has opened is one that the person opens beside this one, with Ctrl or the middle button. */
  expectBeside(openerId: string): void;
  /** For a page. The browser's own promise would keep each one until the browser ends, hours later. */
  onEnded(listener: () => void): Release;
}

/** The pages of one running browser. Each is held before its first document. */
export async function createBrowserPages(browser: Browser, takeStrayPage: TakeStrayPage): Promise<BrowserPages> {
  const { pipe } = browser;
  const openers = new Map<string, (opened: PageTarget) => void>();
  const awaited = new Map<string, (page: PageTarget) => void>();
  const arrived = new Map<string, PageTarget>();
  let besideId = "";
  const ended = createListeners<[]>();
  void browser.ended.then(() => ended.call());

  pipe.onEvent(({ name, payload, sessionId }) => {
    if (name !== "Target.attachedToTarget" || sessionId) return;
    const { targetId, url, openerId = url === "" ? besideId : undefined } = payload.targetInfo;
    if (takeStrayPage(payload.targetInfo)) return pipe.tell("Target.closeTarget", { targetId });
    const page = { browser, targetId, sessionId: payload.sessionId };
    // Ours begin with an address.
    if (openerId === undefined) {
      arrived.set(targetId, page);
      awaited.get(targetId)?.(page);
      return;
    }
    const listener = openers.get(openerId);
    if (listener) listener(page);
    else pipe.tell("Target.closeTarget", { targetId });
  });
  await pipe.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: true,
    flatten: true,
    filter: [{ type: "page" }, { exclude: true }],
  });

  async function openPage(place: { newWindow: true } | { background: true }): Promise<PageTarget> {
    const { targetId } = await pipe.send("Target.createTarget", { url: "about:blank", ...place });
    const arrival = new Promise<PageTarget>((resolve) => awaited.set(targetId, resolve));
    const page = arrived.get(targetId) ?? (await Promise.race([arrival, browser.ended]));
    arrived.delete(targetId);
    awaited.delete(targetId);
    if (typeof page === "boolean") throw new WindowClosedError();
    return page;
  }

  return {
    // A tab behind another one would not be drawn.
    open: () => openPage({ newWindow: true }),
    async openUnseen() {
      const { sessionId } = await openPage({ background: true });
      const page = pipe.session(sessionId);
      page.tell("Emulation.setFocusEmulationEnabled", { enabled: true });
      page.tell("Runtime.runIfWaitingForDebugger");
      return page;
    },
    follow(openerId, listener) {
      openers.set(openerId, listener);
      return () => void openers.delete(openerId);
    },
    expectBeside: (openerId) => void (besideId = openerId),
    onEnded: ended.add,
  };
}
