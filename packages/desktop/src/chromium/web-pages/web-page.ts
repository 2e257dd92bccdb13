/*
 * Makes one target of the browser into a page that the runtime can use, from its first document to
 * its end. Events of the pipe are sifted by session, given to the page's parts and sound, and then
 * passed on to the listeners, the view among them. Pages that this one opens are adopted and
 * offered to whoever listens, and downloads are offered likewise; what nobody wants is closed or
 * discarded. `begin` has to settle before `start` lets the document run, and `close` undoes all
 * subscriptions once.
 */
import { modifierBits } from "@riziro/shared/web-view";
import { createListeners } from "../../listeners";
import { WindowClosedError, type Release } from "../../runtime";
import type { DevToolsEvent } from "../../devtools";
import type { PageDownload, WebPage, WebPagePart } from "../../runtime/web-pages";
import type { PageTarget } from "../browser/page-arrivals";
import type { PageServer } from "../page-server";
import type { BrowserPages } from "./browser-pages";
import type { BrowserDownloads } from "./downloads";
import { createPageParts } from "./page-parts";
import { createPageSize } from "./page-size";
import { createPageSound } from "./sound";
import { createPageView, type PageViewPorts } from "./view";

export interface OpenWebPage extends WebPage {
  /** Prepares the page for its first document. */
  begin(): Promise<void>;
  /**
   * Lets a page run that waits for the debugger. Before `begin` is done, its first document could
   * run without the scripts and settings prepared for it.
   */
  start(): void;
}

export interface PageLook {
  isDark(): boolean;
  onChanged(listener: () => void): Release;
}

interface WebPagePorts {
  admitView: PageServer["admitView"];
  browserPages: BrowserPages;
  /** What pages are told that the person prefers. */
  look: PageLook;
  /** Of the pictures that the browser draws. */
  density: number;
  downloads: BrowserDownloads;
  clipboard: PageViewPorts["clipboard"];
  chooseFiles: PageViewPorts["chooseFiles"];
  /** Makes a page of one that another page has opened. */
  adopt(target: PageTarget): OpenWebPage;
}

export function createWebPage(id: string, target: PageTarget, ports: WebPagePorts): OpenWebPage {
  const { pipe } = target.browser;
  const closed = createListeners<[byItself: boolean]>();
  const events = createListeners<[DevToolsEvent]>();
  const titled = createListeners<[]>();
  // The type is taken from the listener that onOpened accepts, so the two cannot drift apart.
  const opened = createListeners<Parameters<Parameters<WebPage["onOpened"]>[0]>>();
  const parts = createPageParts(pipe, target.sessionId);
  const size = createPageSize(pipe.session(target.sessionId), ports.density);
  const { devtools } = size;
  const downloads = createListeners<[PageDownload]>();
  const sound = createPageSound();
  // The ports are spread first, so the page's own parts, size, sound and events win over a port of
  // the same name.
  const view = createPageView({
    ...ports,
    parts,
    size,
    sound,
    onEvent: events.add,
    sessionOf: pipe.session,
    onTitled: titled.call,
  });
  /** What the next page is for that this one opens. */
  let next = { address: "", isBehind: false };
  let isClosed = false;
  // Decides what listeners hear at the end: a page that detaches after a crash has not closed by
  // itself.
  let isCrashed = false;
  // Replaced with each new ticket, so that at most the latest one is left to end.
  let endView = () => {};

  const endEvents = pipe.onEvent((event) => {
    const { name, payload, sessionId } = event;
    // Has to come before the check of the parts: the event names the lost session in its payload,
    // while its own sessionId is that of the session which reports it.
    if (name === "Target.detachedFromTarget" && payload.sessionId === target.sessionId) return close(!isCrashed);
    if (!parts.has(sessionId)) return;
    if (name === "Inspector.targetCrashed") isCrashed = true;
    if (name === "Page.windowOpen") next = { address: payload.url, isBehind: false };
    // Covers "newTab" and "newWindow"; a navigation in the same tab leaves `next` as it is.
    if (name === "Page.frameRequestedNavigation" && payload.disposition.startsWith("new")) {
      // A "newTab" opens behind unless Shift was held at the last press; a "newWindow" comes to
      // the front either way.
      const isShifted = Boolean(size.pressed.modifiers & modifierBits.shift);
      next = { address: payload.url, isBehind: payload.disposition === "newTab" && !isShifted };
      ports.browserPages.expectBeside(target.targetId);
    }
    // The parts learn of the event before the listeners, which may already ask for a part that it
    // brings.
    parts.receive(event);
    if (name === "Page.downloadWillBegin") giveFile(ports.downloads.take(payload));
    sound.receive(event);
    events.call(event);
  });
  async function tellLook({ kind, devtools }: WebPagePart): Promise<void> {
    const value = ports.look.isDark() ? "dark" : "light";
    const features = [{ name: "prefers-color-scheme", value }];
    if (kind !== "worker") await devtools.send("Emulation.setEmulatedMedia", { features });
  }
  // Every part is told anew when the preference changes. A part may vanish meanwhile, so failures
  // are ignored.
  const endLook = ports.look.onChanged(() => parts.all().forEach((part) => void tellLook(part).catch(() => {})));
  const endOpened = ports.browserPages.follow(target.targetId, (target) => {
    // `begin` is not awaited: the new page is offered at once, and whoever takes it gets `start`
    // to let it run.
    const page = ports.adopt(target);
    page.begin().catch(() => {});
    // Whatever opens while the hands are writing stays behind. It stands after `...next` in the
    // call, so it overrides the value there.
    const isBehind = next.isBehind || view.hands.isWriting;
    const isWanted = opened.call({ page, ...next, isBehind, start: page.start }).length > 0;
    if (!isWanted) page.close();
  });
  const endWatch = ports.browserPages.onEnded(() => close());

  function giveFile(download: PageDownload): void {
    const isWanted = downloads.call(download).length > 0;
    if (!isWanted) download.discard();
  }

  const start = () => devtools.tell("Runtime.runIfWaitingForDebugger");

  // The flag is set first, so a second call, even from a listener, does nothing. Subscriptions end
  // before the target is closed, and the listeners hear of it last.
  function close(byItself = false): void {
    if (isClosed) return;
    isClosed = true;
    endEvents();
    endOpened();
    endLook();
    endWatch();
    endView();
    // The page that has opened this one stands still for as long as this one waits, and after its end for ever.
    start();
    pipe.tell("Target.closeTarget", { targetId: target.targetId });
    closed.call(byItself);
  }

  return {
    id,
    // The browser names a page after its main frame.
    mainFrameId: target.targetId,
    // A getter, since a plain property would keep the `false` of the moment when the page was
    // made.
    get isClosed() {
      return isClosed;
    },
    onClosed: closed.add,
    devtools,
    onEvent: events.add,
    onTitled: titled.add,
    // The page's own session gives back the same object as `devtools`.
    sessionOf: (sessionId) => (sessionId === target.sessionId ? devtools : pipe.session(sessionId)),
    prepareParts: parts.prepare,
    setZoom: size.setZoom,
    onOpened: opened.add,
    onAudible: sound.onChanged,
    get usedAt() {
      return view.hands.usedAt;
    },
    get isBusy() {
      return view.hands.isBusy;
    },
    expectMove: view.hands.expectMove,
    operate: view.hands.operate,
    onDownload: downloads.add,
    async begin() {
      await Promise.all([
        devtools.send("Page.enable"),
        // Otherwise it is no longer drawn when a link has opened another one before it.
        devtools.send("Emulation.setFocusEmulationEnabled", { enabled: true }),
        view.begin(),
        parts.prepare(sound.follow),
        parts.prepare(tellLook),
      ]);
      // The page may have been closed while the commands were under way; the caller must not go on
      // to use it.
      if (isClosed) throw new WindowClosedError();
    },
    start,
    // A new ticket ends the view admitted before, so a page has one valid view at a time.
    createViewTicket() {
      endView();
      const admitted = ports.admitView(view.show);
      endView = admitted.end;
      return admitted.ticket;
    },
    // Wrapped so that an argument from outside cannot pass for `byItself`.
    close: () => close(),
  };
}
