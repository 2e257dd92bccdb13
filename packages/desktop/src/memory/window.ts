/*
 * Plays a desktop window whose bounds, flags and title live in memory. Changes of state go through
 * `change`, which emits "changed". The user's and the host's closing both ask the
 * "close-requested" listeners first, while `destroy` ends the window at once. Focus and the right
 * to hear a push are decided by the ports, and messages travel through `page`.
 */
import type { ArgumentsOf, PushName } from "@riziro/shared/messages";
import { createListeners, type Listeners } from "../listeners";
import { WindowClosedError, type DesktopWindow, type Rectangle, type WindowEvents, type WindowState } from "../runtime";
import type { SentKind } from "../messages";
import { createMemoryPage, type MemoryPage } from "./page";

export interface MemoryWindow extends DesktopWindow {
  readonly address: string;
  /** What the page of this window does and what reached it. */
  readonly page: MemoryPage;
  /** The user closes the window. Resolves when the close went through or was prevented. */
  userCloses(): Promise<void>;
  /** Lets one of the events happen that no call of the host causes: a title, a crash, a console line and the like. */
  emit<Event extends keyof WindowEvents>(event: Event, ...args: Parameters<WindowEvents[Event]>): void;
}

/**
 * What the window leaves to its creator. `closed` is called once for a window, when `isClosed` is
 * already true.
 */
interface WindowPorts {
  toHost(kind: SentKind, window: MemoryWindow, name: string, args: readonly unknown[]): unknown;
  mayHear(windowId: string, name: string, payload: readonly unknown[]): boolean;
  isFocused(window: MemoryWindow): boolean;
  focusGoesTo(window: MemoryWindow): void;
  closed(window: MemoryWindow): void;
}

// Taken before a test replaces the timers: loading a page is no timer of the application.
const laterInThisProcess = setImmediate;

export function createMemoryWindow(
  options: { id: string; address: string; bounds: Rectangle },
  ports: WindowPorts,
): MemoryWindow {
  const listeners = new Map<keyof WindowEvents, Listeners<unknown[], unknown>>();
  let state: WindowState = {
    normalBounds: options.bounds,
    isMaximized: false,
    isMinimized: false,
    isFullScreen: false,
  };
  let title = "";
  let isClosed = false;
  let closing: Promise<void> | undefined;

  // Creates the set on first use, whether `on` or `emit` comes first, and stores it so that both
  // work with the same one.
  function listenersOf(event: keyof WindowEvents): Listeners<unknown[], unknown> {
    const known = listeners.get(event) ?? createListeners<unknown[], unknown>();
    listeners.set(event, known);
    return known;
  }

  function checkOpen(): void {
    if (isClosed) throw new WindowClosedError();
  }

  // Puts a new object in place of the old state, so a state that a listener kept from an earlier
  // event does not change under it. On a closed window it rejects and emits nothing.
  async function change(next: Partial<WindowState>): Promise<void> {
    checkOpen();
    state = { ...state, ...next };
    window.emit("changed", state);
  }

  // Waits for all listeners, failed ones too, before it decides, so a listener may call `prevent`
  // late, after asking somebody. If one fails and none prevents, the window closes first and the
  // error is thrown afterwards.
  async function askToClose(): Promise<void> {
    let isPrevented = false;
    const request = { prevent: () => (isPrevented = true) };
    const answers = await Promise.allSettled(listenersOf("close-requested").call(request));
    if (!isPrevented) end();
    // A listener that failed does not hold the window, but its fault must show.
    for (const answer of answers) if (answer.status === "rejected") throw answer.reason;
  }

  function end(): void {
    // `destroy` may end the window while the listeners are still being asked; the later call then
    // finds it closed and does not report it twice.
    if (isClosed) return;
    isClosed = true;
    ports.closed(window);
  }

  function startLoading(): void {
    // Runs in a later turn, which gives the caller time to add a "loaded" listener to the window
    // it has just received. The window may close in between, hence the second look at `isClosed`.
    laterInThisProcess(() => {
      if (!isClosed) window.emit("loaded");
    });
  }

  const page = createMemoryPage(
    () => isClosed,
    (kind, name, args) => ports.toHost(kind, window, name, args),
  );
  // Spread before a flag, so that the flag wins: maximizing clears minimized and full screen and
  // sets its own.
  const plain = { isMaximized: false, isMinimized: false, isFullScreen: false };
  const window: MemoryWindow = {
    id: options.id,
    address: options.address,
    page,
    get isClosed() {
      return isClosed;
    },
    get title() {
      return title;
    },
    get state() {
      return state;
    },
    get isFocused() {
      return ports.isFocused(window);
    },
    /** Somebody is always there. */
    get lastInputAt() {
      return Date.now();
    },
    on: (event, listener) => listenersOf(event).add(listener as (...args: unknown[]) => unknown),
    emit(event, ...args) {
      // Set before the listeners run, so one that reads `window.title` already sees the new title.
      if (event === "title-changed") title = args[0] as string;
      listenersOf(event).call(...args);
    },
    // Missing sides keep their values: 800 by 600 with `{ width: 900 }` becomes 900 by 600. It
    // also ends the maximized, minimized and full-screen states.
    setBounds: (bounds) => change({ ...plain, normalBounds: { ...state.normalBounds, ...bounds } }),
    // Keeps the other flags, so a maximized window that was minimized is maximized again after
    // `focus`, whereas `restore` clears all three.
    minimize: () => change({ isMinimized: true }),
    maximize: () => change({ ...plain, isMaximized: true }),
    async setFullScreen(isFullScreen) {
      checkOpen();
      // Asking for the present state emits no "changed".
      if (isFullScreen !== state.isFullScreen) await change({ ...plain, isFullScreen });
    },
    restore: () => change(plain),
    async focus() {
      checkOpen();
      if (state.isMinimized) await change({ isMinimized: false });
      ports.focusGoesTo(window);
    },
    async reload() {
      checkOpen();
      startLoading();
    },
    // Calls during a pending question share its promise, so the listeners are asked once. Clearing
    // `closing` at the end lets a new attempt ask again after a prevented one.
    userCloses: () => (isClosed ? Promise.resolve() : (closing ??= askToClose().finally(() => (closing = undefined)))),
    close: () => void window.userCloses(),
    async destroy() {
      end();
    },
    send: (name: PushName, ...payload: ArgumentsOf<PushName>) => {
      // A push that arrives after closing, or that the port does not allow, is dropped without an
      // error.
      if (!isClosed && ports.mayHear(options.id, name, payload)) page.deliver(name, payload);
    },
  };
  startLoading();
  return window;
}
