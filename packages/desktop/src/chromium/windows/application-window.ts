import { setTimeout as delay } from "node:timers/promises";
import type { PushName } from "@riziro/shared/messages";
import { createListeners, type Listeners } from "../../listeners";
import { WindowClosedError, type DesktopWindow, type WindowEvents, type WindowOptions } from "../../runtime";
import type { Tone } from "../browser/first-frame";
import type { LeaveReason } from "./leave-reason";
import type { PageTarget } from "../browser/page-arrivals";
import type { PageLine } from "../page-server";
import type { WatchMessage } from "./page-watch";
import { createWindowPage, type WindowPage, type WindowPageOptions } from "./window-page";
import { findWindowPlace, type WindowPlace } from "./window-place";
import { unknownState } from "./window-state";
import { readWorkAreas } from "./work-areas";

/** A window as its owner sees it: the application holds `window`, and what the browser reports goes into the rest. */
export interface ApplicationWindow {
  readonly window: DesktopWindow;
  readonly page: WindowPage | undefined;
  /** Shows the window for the first time. */
  open(bounds: WindowOptions["bounds"]): Promise<void>;
  /** Shows the window again, as it was, in a new browser. */
  reopen(): Promise<void>;
  /** Makes `window.state` true: nobody tells of a window that is moved by its frame. */
  look(): Promise<void>;
  refuseNavigation(address: string): void;
  /** Another window has the focus now. */
  loseFocus(): void;
  /** Lets the application decide and the page save, then closes; resolves with whether the window is closed. */
  askToClose(): Promise<boolean>;
  /** Lets the page save; false when it could not, and wants to stay. */
  save(): Promise<boolean>;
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
  /** The colours of the page itself. */
  onTone(tone: Tone): void;
  onZoom(step: 1 | -1 | 0): void;
  /** The person has pressed the key that ends a program. */
  onQuitKey(): void;
  chooseFiles: WindowPageOptions["chooseFiles"];
  onFocused(): void;
  onClosed(): void;
}

/** How long a page may save before it goes. */
const saveLimitMs = 3_000;
/** How long a browser that hangs may keep the window from closing. */
const lookLimitMs = 1_000;
/** The browser refuses what reaches a closing window some time before it tells that the window has closed. */
const closingMs = 500;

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
    "framed-link": createListeners(),
    console: createListeners(),
    crashed: createListeners(),
    broken: createListeners(),
  };
  let page: WindowPage | undefined;
  let place: WindowPlace | undefined;
  let title = "";
  let isFocused = false;
  let hasToldFocus = false;
  let lastInputAt = 0;
  let isClosed = false;
  /** The browser was told to close it, and may still obey other calls for a moment. */
  let isDoomed = false;
  let closing: Promise<boolean> | undefined;
  let reloading: Promise<void> | undefined;
  const closed = new Promise<void>((resolve) => events.closed.add(resolve));

  function present<Part>(part: Part | undefined): Part {
    if (isClosed || isDoomed || part === undefined) throw new WindowClosedError();
    return part;
  }

  /** Work on the window that fails because it closes meanwhile fails with just that. */
  async function unlessClosed(work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      await (isDoomed ? closed : Promise.race([closed, delay(closingMs)]));
      throw isClosed ? new WindowClosedError() : error;
    }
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
      onFramedLink: (address) => void events["framed-link"].call(address),
      onSilent: () => ports.mayReload(window),
      chooseFiles: ports.chooseFiles,
    });
    const wanted = typeof bounds === "function" ? bounds(await readWorkAreas(pipe.session(target.sessionId))) : bounds;
    place = await findWindowPlace(pipe, target.targetId, wanted ?? {}, (state) => events.changed.call(state));
    present(page).begin();
  }

  async function open(bounds: WindowOptions["bounds"]): Promise<void> {
    try {
      await unlessClosed(() => show(bounds));
    } catch (error) {
      page?.close().catch(() => {});
      throw error;
    }
  }

  async function reopen(): Promise<void> {
    events.crashed.call("浏览器进程已退出");
    const { normalBounds, isMaximized, isFullScreen } = window.state;
    try {
      await open(normalBounds);
      if (isFullScreen) await window.setFullScreen(true);
      else if (isMaximized) await window.maximize();
    } catch (error) {
      if (!isClosed) throw error;
    }
  }

  async function look(): Promise<void> {
    await Promise.race([place?.refresh().catch(() => {}), delay(lookLimitMs, undefined, { ref: false })]);
  }

  function letGo(reason: LeaveReason): void {
    if (reason.kind === "close") window.close();
    else if (reason.kind === "reload") window.reload().catch(() => {});
    else events["navigation-refused"].call(reason.address);
  }

  async function reload(): Promise<void> {
    if (await line.prepareClose(saveLimitMs)) await present(page).reload();
  }

  async function decideAndClose(): Promise<boolean> {
    let isPrevented = false;
    await look();
    const answers = await Promise.allSettled(events["close-requested"].call({ prevent: () => (isPrevented = true) }));
    isPrevented ||= !(await line.prepareClose(saveLimitMs));
    if (!isPrevented) await destroy();
    // A listener that failed holds neither the window nor the end of the application; its fault is the host's to report.
    for (const answer of answers) if (answer.status === "rejected") void Promise.reject(answer.reason as Error);
    return !isPrevented;
  }

  const askToClose = () => (closing ??= decideAndClose().finally(() => (closing = undefined)));

  async function destroy(): Promise<void> {
    if (isClosed) return;
    if (!page) return end();
    isDoomed = true;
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
        // A browser that was told of other colours says nothing about the system.
        if (!page?.target.browser.systemTone) ports.onDark(message.isDark);
        return;
      case "tone":
        return ports.onTone(message.isDark ? "dark" : "light");
      case "zoom":
        return ports.onZoom(message.step);
      case "focus":
        // Without a display every page takes itself for the focused one, again and again; only its first word counts.
        if (page?.target.browser.isHeadless && hasToldFocus) return;
        hasToldFocus = true;
        return hearFocus(message.isFocused);
      case "quit":
        return ports.onQuitKey();
      case "broken":
        events.broken.call();
        return;
      case "input":
        lastInputAt = Date.now();
        return;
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
    lastInputAt = Date.now();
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
    get lastInputAt() {
      return lastInputAt;
    },
    on: (event, listener) => events[event].add(listener as never),
    setBounds: (bounds) => unlessClosed(async () => present(place).setBounds(bounds)),
    minimize: () => unlessClosed(async () => present(place).show("minimized")),
    maximize: () => unlessClosed(async () => present(place).show("maximized")),
    setFullScreen: (fullScreen) =>
      unlessClosed(async () => {
        if (fullScreen) await present(place).show("fullscreen");
        else if (present(place).state.isFullScreen) await present(place).restore();
      }),
    restore: () => unlessClosed(async () => present(place).restore()),
    focus: () =>
      unlessClosed(async () => {
        await present(place).unminimize();
        await present(page).bringToFront();
        // Without a display the browser gives every window the focus and tells nothing of a change.
        if (page?.target.browser.isHeadless) hearFocus(true);
      }),
    // Somebody may hold the key: one reload is enough.
    reload: () => (reloading ??= unlessClosed(reload).finally(() => (reloading = undefined))),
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
    open,
    reopen,
    look,
    askToClose,
    save: () => line.prepareClose(saveLimitMs),
    end,
    loseFocus: () => (isFocused = false),
    refuseNavigation: (address) => void events["navigation-refused"].call(address),
  };
}
