/*
 * Opens pages without a window in the background browser and lets callers measure, resize and
 * capture them. Opening takes a use of the browser, attaches to an empty page, and then loads an
 * address or writes a document into it. Commands go out through the page's session, while events
 * on the shared pipe tell of loading, crashes and detachment. All ways to the end meet in one
 * close function, whose flag decides whether work goes on or fails with WindowClosedError.
 */
import { createListeners } from "../listeners";
import {
  WindowClosedError,
  type HiddenPage,
  type HiddenPageOptions,
  type HiddenPages,
  type PageView,
  type Release,
} from "../runtime";
import type { BackgroundBrowser } from "./browser/background-browser";
import type { Browser } from "./browser/browser-process";
import type { PageTarget } from "./browser/page-arrivals";
import { attachToFrames, tellOfCrash } from "./browser/frame-processes";
import { startAddress, type PageServer } from "./page-server";

/**
 * Starts blank so that view, scripts and listeners can be set before any content loads. With
 * flatten, the session's messages travel on the same pipe, marked with its sessionId.
 */
export async function openEmptyPage(browser: Browser): Promise<PageTarget> {
  const { pipe } = browser;
  const { targetId } = await pipe.send("Target.createTarget", { url: "about:blank" });
  const { sessionId } = await pipe.send("Target.attachToTarget", { targetId, flatten: true });
  return { browser, targetId, sessionId };
}

export function createHiddenPages(browsers: BackgroundBrowser, admit: PageServer["admit"]): HiddenPages {
  let lastNumber = 0;

  return {
    async open(options) {
      const { browser, release } = await browsers.use();
      try {
        // The number is taken before the page is created, so a failed opening uses one up and no
        // id comes twice from here.
        const hidden = createHiddenPage(`hidden-${++lastNumber}`, await openEmptyPage(browser), admit, release);
        options.signal?.addEventListener("abort", hidden.page.close, { once: true });
        // A signal that was aborted earlier fires no event, so it is checked by hand. The page is
        // then closed already, and show rejects with WindowClosedError.
        if (options.signal?.aborted) hidden.page.close();
        await hidden.show(options);
        return hidden.page;
      } catch (error) {
        // If the page closed during show, close has already released the browser, so release must
        // bear a second call.
        release();
        throw error;
      }
    },
  };
}

function createHiddenPage(id: string, target: PageTarget, admit: PageServer["admit"], release: Release) {
  const { pipe, ended } = target.browser;
  const session = pipe.session(target.sessionId);
  const closed = createListeners<[]>();
  let isClosed = false;

  const loaded = createListeners<[]>();
  /** Frames by their session. */
  const frames = new Map<string | undefined, string>();
  const endEvents = pipe.onEvent(({ name, payload, sessionId }) => {
    if (name === "Target.attachedToTarget" && sessionId === target.sessionId) {
      frames.set(payload.sessionId, payload.targetInfo.targetId);
    }
    // The map holds only sessions attached below this page. A crash of the page itself finds no
    // entry here and is handled as its end.
    const frameId = name === "Inspector.targetCrashed" && frames.get(sessionId);
    if (frameId) tellOfCrash(session, frameId);
    if (name === "Page.loadEventFired" && sessionId === target.sessionId) loaded.call();
    // The two events name the page differently: a detachment carries its session in the payload, a
    // crash arrives on the session itself.
    const isGone =
      name === "Target.detachedFromTarget"
        ? payload.sessionId === target.sessionId
        : name === "Inspector.targetCrashed" && sessionId === target.sessionId;
    if (isGone) close();
  });
  // Even if the browser has ended already, the callback runs only after this function has
  // returned, so the line that close uses exists by then.
  void ended.then(close);

  // Several causes can call this, even one after another, so the flag is set first and later calls
  // do nothing. Listeners are called last and find the page closed and the browser released.
  function close(): void {
    if (isClosed) return;
    isClosed = true;
    endEvents();
    line.end();
    pipe.tell("Target.closeTarget", { targetId: target.targetId });
    release();
    closed.call();
  }

  async function load(address: string): Promise<void> {
    // Listens before navigating so that a quick load is not missed. Closing also ends the wait,
    // which would otherwise hang, and the flag then tells the two outcomes apart.
    const isThere = new Promise<void>((resolve) => [loaded, closed].forEach(({ add }) => add(resolve)));
    await session.send("Page.navigate", { url: address });
    await isThere;
    if (isClosed) throw new WindowClosedError();
  }

  /** Shows the document at our own origin, where it finds fonts and pictures. Without scripts it cannot misuse that. */
  async function showDocument(html: string): Promise<void> {
    await session.send("Emulation.setScriptExecutionDisabled", { value: true });
    // The start address gives the frame our origin first; its content is then replaced in place.
    await load(startAddress);
    const { frameTree } = await session.send("Page.getFrameTree");
    await session.send("Page.setDocumentContent", { frameId: frameTree.frame.id, html });
  }

  /** What fails because the page goes meanwhile fails with just that. */
  async function unlessClosed<Value>(work: () => Promise<Value>): Promise<Value> {
    if (isClosed) throw new WindowClosedError();
    try {
      return await work();
    } catch (error) {
      // Checked again after the failure, because the page may have closed while the work was under
      // way.
      throw isClosed ? new WindowClosedError() : error;
    }
  }

  const setView = async ({ width, height, scale = 1 }: PageView): Promise<void> => {
    const size = { width, height, deviceScaleFactor: scale, mobile: false };
    await session.send("Emulation.setDeviceMetricsOverride", size);
  };

  const page: HiddenPage = {
    id,
    get isClosed() {
      return isClosed;
    },
    onClosed: closed.add,
    // A message to a closed page is dropped silently, unlike the calls below, which reject.
    send: (name, ...payload) => {
      if (!isClosed) line.send(name, payload);
    },
    setView: (view) => unlessClosed(() => setView(view)),
    // Waits in the page for fonts and pictures, but no longer than patienceMs, and then measures
    // whatever is there. A broken picture counts as finished.
    contentHeight: (patienceMs) =>
      unlessClosed(async () => {
        const expression = settledHeight(patienceMs);
        const { result } = await session.send("Runtime.evaluate", { expression, awaitPromise: true });
        return Number(result.value);
      }),
    capture: ({ format, quality, area }) =>
      unlessClosed(async () => {
        // The clip's scale of 1 comes on top of the view's own, so an area of 300 by 1000 in a
        // view of scale 2 gives 600 by 2000. Capturing beyond the viewport lets the area lie
        // outside the visible part.
        const { data } = await session.send("Page.captureScreenshot", {
          format,
          ...(quality !== undefined && { quality }),
          ...(area && { clip: { ...area, scale: 1 }, captureBeyondViewport: true }),
        });
        return Buffer.from(data, "base64");
      }),
    close,
  };
  const line = admit({ page });

  return {
    page,
    show: ({ content, view }: HiddenPageOptions) =>
      unlessClosed(async () => {
        // These may overtake one another, but all must be done before loading. Without Page.enable
        // no load event would arrive, and load would wait until the page closes.
        await Promise.all([
          session.send("Page.enable"),
          session.send("Emulation.setScrollbarsHidden", { hidden: true }),
          setView(view),
        ]);
        // A plain document gets neither the admission script nor attached frames.
        if ("document" in content) return showDocument(content.document);
        attachToFrames(session);
        // Takes effect only for documents created afterwards, so it must precede the load.
        await session.send("Page.addScriptToEvaluateOnNewDocument", { source: line.admissionScript });
        await load(content.address);
      }),
  };
}

/** Runs in the page. */
const settledHeight = (patienceMs: number) => `(async () => {
  const pictures = [...document.images].map(async (picture) => {
    if (!picture.complete) {
      await new Promise((resolve) => {
        picture.addEventListener("load", resolve);
        picture.addEventListener("error", resolve);
      });
    }
    await picture.decode().catch(() => {});
  });
  const patience = new Promise((resolve) => setTimeout(resolve, ${patienceMs}));
  await Promise.race([Promise.all([document.fonts.ready, ...pictures]), patience]);
  const { body, documentElement: root } = document;
  return Math.ceil(Math.max(body.scrollHeight, body.offsetHeight, root.scrollHeight, root.offsetHeight));
})()`;
