import type { PushName } from "@riziro/shared/messages";
import { createListeners, type Listeners } from "../listeners";
import type { DesktopWindow, WindowEvents, WindowOptions } from "../runtime";
import { consoleLineOf } from "./console-line";
import type { DevToolsEvent, DevToolsSession } from "./devtools-pipe";
import { createLeaveReasons, type LeaveReason, type LeaveReasons } from "./leave-reason";
import type { PageTarget } from "./page-arrivals";
import type { PageLine } from "./page-server";
import { watchBinding, watchScript, watchWorld, type WatchMessage } from "./page-watch";
import { findWindowPlace, type WindowPlace } from "./window-place";
import { unknownState } from "./window-state";
import { readWorkAreas } from "./work-areas";

/** A window as its owner sees it: the application holds `window`, and what the browser reports goes into the rest. */
export interface ApplicationWindow {
  readonly window: DesktopWindow;
  readonly page: PageTarget | undefined;
  show(bounds: WindowOptions["bounds"]): Promise<void>;
  /** Shows the window again, as it was, in a new browser. */
  reopen(): Promise<void>;
  receive(event: DevToolsEvent): void;
  refuseNavigation(address: string): void;
  /** Another window has the focus now. */
  loseFocus(): void;
  /** Lets the application decide and the page save, then closes; resolves with whether the window is closed. */
  askToClose(): Promise<boolean>;
  /** The browser has closed the window. */
  end(): void;
}

export interface WindowPorts {
  address: string;
  openPage(): Promise<PageTarget>;
  admit(window: DesktopWindow): PageLine;
  onDark(isDark: boolean): void;
  onFocused(): void;
  onClosed(): void;
}

/** How long a page may save before it goes. */
const saveLimitMs = 3_000;

type WindowListeners = {
  [Event in keyof WindowEvents]: Listeners<Parameters<WindowEvents[Event]>, ReturnType<WindowEvents[Event]>>;
};

export function createApplicationWindow(id: string, ports: WindowPorts): ApplicationWindow {
  const events: WindowListeners = {
    "close-requested": createListeners(),
    closed: createListeners(),
    changed: createListeners(),
    focused: createListeners(),
    "title-changed": createListeners(),
    loaded: createListeners(),
    "navigation-refused": createListeners(),
    console: createListeners(),
    crashed: createListeners(),
  };
  let page: PageTarget | undefined;
  let session: DevToolsSession | undefined;
  let place: WindowPlace | undefined;
  let leaveReasons: LeaveReasons | undefined;
  let title = "";
  let isFocused = false;
  let isClosed = false;
  /** What the host itself does with the page, so that the browser's question about it is answered with yes. */
  let leaving: LeaveReason["kind"] | undefined;
  /** The page's own document has not begun. */
  let isEmpty = true;
  let closing: Promise<boolean> | undefined;

  function present<Part>(part: Part | undefined): Part {
    if (isClosed || part === undefined) throw new Error("窗口已关闭");
    return part;
  }

  async function show(bounds: WindowOptions["bounds"]): Promise<void> {
    page = await ports.openPage();
    const { browser, sessionId, targetId } = page;
    session = browser.pipe.session(sessionId);
    leaveReasons = createLeaveReasons(targetId);
    leaving = undefined;
    isEmpty = true;
    session.tell("Page.enable");
    session.tell("Runtime.enable");
    session.tell("Log.enable");
    session.tell("Runtime.addBinding", { name: watchBinding, executionContextName: watchWorld });
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: watchScript, worldName: watchWorld });
    session.tell("Page.addScriptToEvaluateOnNewDocument", { source: line.admissionScript });
    const wanted = typeof bounds === "function" ? bounds(await readWorkAreas(session)) : bounds;
    place = await findWindowPlace(browser.pipe, targetId, wanted ?? {}, (state) => events.changed.call(state));
    session.tell("Page.navigate", { url: ports.address });
    session.tell("Runtime.runIfWaitingForDebugger");
    if (isClosed) browser.pipe.tell("Target.closeTarget", { targetId });
  }

  async function reopen(): Promise<void> {
    events.crashed.call("浏览器进程已退出");
    const { normalBounds, isMaximized, isFullScreen } = window.state;
    await show(normalBounds);
    if (isFullScreen) await place?.show("fullscreen");
    else if (isMaximized) await place?.show("maximized");
  }

  async function askToClose(): Promise<boolean> {
    let isPrevented = false;
    const answers = await Promise.allSettled(events["close-requested"].call({ prevent: () => (isPrevented = true) }));
    if (!isPrevented) {
      await line.prepareClose(saveLimitMs);
      await destroy();
    }
    // A listener that failed does not hold the window; its fault is the host's to report.
    for (const answer of answers) if (answer.status === "rejected") throw answer.reason;
    return !isPrevented;
  }

  const requestClose = () => (closing ??= askToClose().finally(() => (closing = undefined)));

  async function destroy(): Promise<void> {
    if (isClosed) return;
    if (!page) return end();
    leaving = "close";
    const closed = new Promise<void>((resolve) => events.closed.add(resolve));
    page.browser.pipe.send("Target.closeTarget", { targetId: page.targetId }).catch(end);
    await closed;
  }

  async function reload(): Promise<void> {
    await line.prepareClose(saveLimitMs);
    leaving = "reload";
    await present(session).send("Page.reload");
  }

  function end(): void {
    if (isClosed) return;
    isClosed = true;
    isFocused = false;
    line.end();
    events.closed.call();
    ports.onClosed();
  }

  const window: DesktopWindow = {
    id,
    get isClosed() {
      return isClosed;
    },
    get title() {
      return title;
    },
    get state() {
      return place?.state ?? unknownState;
    },
    get isFocused() {
      return isFocused;
    },
    on: (event, listener) => events[event].add(listener as never),
    setBounds: async (bounds) => present(place).setBounds(bounds),
    minimize: async () => present(place).show("minimized"),
    maximize: async () => present(place).show("maximized"),
    async setFullScreen(fullScreen) {
      if (fullScreen) await present(place).show("fullscreen");
      else if (present(place).state.isFullScreen) await present(place).restore();
    },
    restore: async () => present(place).restore(),
    async focus() {
      await present(place).unminimize();
      await present(session).send("Page.bringToFront");
      // Without a display the browser gives every window the focus and tells nothing of a change.
      if (page?.browser.isHeadless) hearFocus(true);
    },
    reload,
    close: () => void requestClose(),
    destroy,
    send: (name: PushName, ...payload: readonly unknown[]) => {
      if (!isClosed) line.send(name, payload);
    },
  };
  const line = ports.admit(window);

  function hearFocus(isFocusedNow: boolean): void {
    const isNew = isFocusedNow && !isFocused;
    isFocused = isFocusedNow;
    if (!isNew) return;
    ports.onFocused();
    events.focused.call();
  }

  function hearFromPage(message: WatchMessage): void {
    switch (message.kind) {
      case "place":
        return place?.settle();
      case "dark":
        return ports.onDark(message.isDark);
      case "title":
        if (message.title === title) return;
        title = message.title;
        return void events["title-changed"].call(title);
      case "focus":
        return hearFocus(message.isFocused);
    }
  }

  async function answerLeaveQuestion(): Promise<void> {
    const reason = leaveReasons!.take();
    const isOurs = reason.kind === leaving;
    await session!.send("Page.handleJavaScriptDialog", { accept: isOurs }).catch(() => {});
    if (isOurs) return;
    // The page stays for now: it can still save, which it could not while the question was open.
    if (reason.kind === "close") await requestClose();
    else if (reason.kind === "reload") await reload().catch(() => {});
    else events["navigation-refused"].call(reason.address);
  }

  return {
    window,
    get page() {
      return page;
    },
    show,
    reopen,
    askToClose: requestClose,
    end,
    loseFocus: () => (isFocused = false),
    refuseNavigation: (address) => void events["navigation-refused"].call(address),

    receive(event) {
      leaveReasons!.note(event);
      const consoleLine = consoleLineOf(event);
      if (consoleLine) events.console.call(consoleLine);
      const { name, payload } = event;
      switch (name) {
        case "Runtime.bindingCalled":
          if (payload.name === watchBinding) hearFromPage(JSON.parse(payload.payload) as WatchMessage);
          return;
        case "Runtime.consoleAPICalled":
          // The page keeps every logged object alive for us otherwise.
          if (payload.args.some((value) => value.objectId)) {
            session!.tell("Runtime.releaseObjectGroup", { objectGroup: "console" });
          }
          return;
        case "Page.frameNavigated":
          if (payload.frame.parentId) return;
          leaving = undefined;
          isEmpty = payload.frame.securityOrigin !== new URL(ports.address).origin;
          return;
        case "Page.loadEventFired":
          if (isEmpty) return;
          // The way back leads to the empty page that the window began with.
          session!.tell("Page.resetNavigationHistory");
          // The browser asks before it closes a page only when the user has touched that page.
          session!.tell("Runtime.evaluate", { expression: "undefined", userGesture: true });
          events.loaded.call();
          return;
        case "Page.javascriptDialogOpening":
          if (payload.type === "beforeunload") void answerLeaveQuestion();
          return;
        case "Target.targetCrashed":
          events.crashed.call(`${payload.status} (${payload.errorCode})`);
      }
    },
  };
}
