import type { PushName } from "@riziro/shared/messages";
import { createListeners, type Listeners } from "../listeners";
import type { DesktopWindow, WindowEvents, WindowOptions } from "../runtime";
import type { LeaveReason } from "./leave-reason";
import type { PageTarget } from "./page-arrivals";
import type { PageLine } from "./page-server";
import type { WatchMessage } from "./page-watch";
import { createWindowPage, type WindowPage } from "./window-page";
import { findWindowPlace, type WindowPlace } from "./window-place";
import { unknownState } from "./window-state";
import { readWorkAreas } from "./work-areas";

/** A window as its owner sees it: the application holds `window`, and what the browser reports goes into the rest. */
export interface ApplicationWindow {
  readonly window: DesktopWindow;
  readonly page: WindowPage | undefined;
  show(bounds: WindowOptions["bounds"]): Promise<void>;
  /** Shows the window again, as it was, in a new browser. */
  reopen(): Promise<void>;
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
  /** The page hangs: asks the user whether to load it again. */
  mayReload(window: DesktopWindow): Promise<boolean>;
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
  let page: WindowPage | undefined;
  let place: WindowPlace | undefined;
  let title = "";
  let isFocused = false;
  let isClosed = false;
  let closing: Promise<boolean> | undefined;

  function present<Part>(part: Part | undefined): Part {
    if (isClosed || part === undefined) throw new Error("窗口已关闭");
    return part;
  }

  async function show(bounds: WindowOptions["bounds"]): Promise<void> {
    const target = await ports.openPage();
    const { pipe } = target.browser;
    page?.end();
    page = createWindowPage(target, {
      address: ports.address,
      admissionScript: line.admissionScript,
      onLoaded: () => events.loaded.call(),
      onMessage: hear,
      onConsole: (consoleLine) => events.console.call(consoleLine),
      onCrashed: (reason) => events.crashed.call(reason),
      onLeaving: letGo,
      onSilent: () => ports.mayReload(window),
    });
    const wanted = typeof bounds === "function" ? bounds(await readWorkAreas(pipe.session(target.sessionId))) : bounds;
    place = await findWindowPlace(pipe, target.targetId, wanted ?? {}, (state) => events.changed.call(state));
    if (isClosed) await page.close();
    else page.begin();
  }

  async function reopen(): Promise<void> {
    events.crashed.call("浏览器进程已退出");
    const { normalBounds, isMaximized, isFullScreen } = window.state;
    await show(normalBounds);
    if (isFullScreen) await place?.show("fullscreen");
    else if (isMaximized) await place?.show("maximized");
  }

  function letGo(reason: LeaveReason): void {
    if (reason.kind === "close") window.close();
    else if (reason.kind === "reload") reload().catch(() => {});
    else events["navigation-refused"].call(reason.address);
  }

  async function reload(): Promise<void> {
    await line.prepareClose(saveLimitMs);
    await present(page).reload();
  }

  async function decideAndClose(): Promise<boolean> {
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

  const askToClose = () => (closing ??= decideAndClose().finally(() => (closing = undefined)));

  async function destroy(): Promise<void> {
    if (isClosed) return;
    if (!page) return end();
    const closed = new Promise<void>((resolve) => events.closed.add(resolve));
    page.close().catch(end);
    await closed;
  }

  function end(): void {
    if (isClosed) return;
    isClosed = true;
    isFocused = false;
    page?.end();
    line.end();
    events.closed.call();
    ports.onClosed();
  }

  function hear(message: WatchMessage): void {
    switch (message.kind) {
      case "place":
        return place?.settle();
      case "dark":
        return ports.onDark(message.isDark);
      case "focus":
        return hearFocus(message.isFocused);
      case "title":
        if (message.title === title) return;
        title = message.title;
        events["title-changed"].call(title);
    }
  }

  function hearFocus(isFocusedNow: boolean): void {
    const isNew = isFocusedNow && !isFocused;
    isFocused = isFocusedNow;
    if (!isNew) return;
    ports.onFocused();
    events.focused.call();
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
      await present(page).bringToFront();
      // Without a display the browser gives every window the focus and tells nothing of a change.
      if (page?.target.browser.isHeadless) hearFocus(true);
    },
    reload,
    close: () => void askToClose(),
    destroy,
    send: (name: PushName, ...payload: readonly unknown[]) => {
      if (!isClosed) line.send(name, payload);
    },
  };
  const line = ports.admit(window);

  return {
    window,
    get page() {
      return page;
    },
    show,
    reopen,
    askToClose,
    end,
    loseFocus: () => (isFocused = false),
    refuseNavigation: (address) => void events["navigation-refused"].call(address),
  };
}
