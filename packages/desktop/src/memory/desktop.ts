/*
 * Joins windows, messages and services into one runtime whose parts share the variables of a
 * single closure. A page's call goes from its window through toHost to the registry; pushes go the
 * other way, to each window in the open list. That list also drives closing: quit walks through
 * it, and each window that closes reports back to be taken out. The map of missing abilities is
 * shared with the services that get it, so a later change to it reaches them too.
 */
import { createListeners } from "../listeners";
import { createMessageRegistry } from "../messages";
import type {
  Ability,
  Appearance,
  Application,
  DesktopRuntime,
  PageMessages,
  Rectangle,
  WindowOptions,
  Windows,
} from "../runtime";
import { createMemoryHiddenPages, type MemoryHiddenPages } from "./hidden-pages";
import { createMemoryPresence, type MemoryPresence } from "./presence";
import { createMemorySchemes, type MemorySchemes } from "./schemes";
import {
  createMemoryClipboard,
  createMemoryDialogs,
  createMemoryNotices,
  createMemorySecureStorage,
  createMemorySystem,
  type MemoryClipboard,
  type MemoryDialogs,
  type MemoryNotices,
  type MemorySystem,
  type MissingAbilities,
} from "./services";
import { createMemoryWebPages, type MemoryWebPages } from "./web-pages";
import { createMemoryWindow, type MemoryWindow } from "./window";

interface MemoryWindows extends Windows {
  open(options: WindowOptions): Promise<MemoryWindow>;
  all(): readonly MemoryWindow[];
}

/** A desktop made of plain objects. What only a test may do stands beside what the application may do. */
export interface MemoryDesktop extends DesktopRuntime {
  readonly windows: MemoryWindows;
  readonly hiddenPages: MemoryHiddenPages;
  readonly webPages: MemoryWebPages;
  readonly schemes: MemorySchemes;
  readonly dialogs: MemoryDialogs;
  readonly clipboard: MemoryClipboard;
  readonly system: MemorySystem;
  readonly notices: MemoryNotices;
  readonly presence: MemoryPresence;
  readonly appearance: Appearance & { prefer(isDark: boolean): void };
  /** Abilities that this desktop lacks, each with its sentence. May change at any time. */
  readonly missing: MissingAbilities;
}

interface MemoryDesktopOptions {
  workAreas?: readonly Rectangle[];
  isDark?: boolean;
  missing?: Iterable<readonly [Ability, string]>;
}

export function createMemoryDesktop(options: MemoryDesktopOptions = {}): MemoryDesktop {
  const workAreas = options.workAreas ?? [{ x: 0, y: 0, width: 1920, height: 1040 }];
  const missing: MissingAbilities = new Map(options.missing);
  // messages is declared further down, so this callback may run only after that declaration;
  // during the creation of the registry it would throw.
  const registry = createMessageRegistry((names) => messages.sendToAll("window:answers-outdated", names));

  const open: MemoryWindow[] = [];
  const popups = new Set<MemoryWindow>();
  let opened = 0;
  let focused: MemoryWindow | undefined;

  const quitRequested = createListeners<[{ cancel(): void }]>();
  const ended = createListeners<[]>();
  const allWindowsClosed = createListeners<[]>();
  let isEnding = false;

  // One cancelling listener is enough to stop the quit. The closing is not awaited, and a second
  // quit during it does nothing.
  function quit(): void {
    if (isEnding) return;
    let isCancelled = false;
    quitRequested.call({ cancel: () => (isCancelled = true) });
    if (!isCancelled) void closeAll();
  }

  // Closes the windows one after another, since each may refuse. If the second of three refuses,
  // the first is already gone, the third is not asked, ended stays silent, and a later quit may
  // try again.
  async function closeAll(): Promise<void> {
    isEnding = true;
    // A copy, because every window that closes is spliced out of open during the loop.
    for (const window of [...open]) {
      await window.userCloses();
      if (!window.isClosed) {
        isEnding = false;
        return;
      }
    }
    ended.call();
  }

  const application: Application = {
    quit,
    onQuitRequested: quitRequested.add,
    onEnded: ended.add,
    // Its pages have nothing to save.
    onQuitRefused: () => () => {},
    onAllWindowsClosed: allWindowsClosed.add,
    onCommand: () => () => {},
  };

  const windows: MemoryWindows = {
    // A popup has no window of its own until show opens one. Hiding destroys that window, so the
    // next show starts with a fresh page.
    createPopup({ address, place }) {
      let popup: MemoryWindow | undefined;
      const close = async () => popup?.destroy();
      return {
        get isShown() {
          return popup !== undefined && !popup.isClosed;
        },
        prepare: async () => undefined,
        show: async () => (popup = await windows.open({ address, isPopup: true, bounds: place(workAreas[0]!) })),
        hide: close,
        mayHaveKeys: true,
        letClicksThrough: async () => true,
        close,
      };
    },
    // Bounds without a position start at 0, 0: { width: 800, height: 600 } gives x 0 and y 0.
    // Without any bounds the window fills the first work area, and a function gets all work areas
    // to choose from.
    async open({ address, bounds, isPopup = false }) {
      const window = createMemoryWindow(
        {
          id: `window-${++opened}`,
          address,
          bounds: { x: 0, y: 0, ...((typeof bounds === "function" ? bounds(workAreas) : bounds) ?? workAreas[0]!) },
        },
        {
          toHost: (kind, from, name, args) => registry.dispatch(kind, { window: from }, name, args),
          mayHear: registry.mayHear,
          isFocused: (asked) => asked === focused,
          focusGoesTo(next) {
            if (focused === next) return;
            // Set before the event, so that a listener that asks for the focus already sees the
            // new window.
            focused = next;
            next.emit("focused");
          },
          closed(gone) {
            // Expects a window that is still in the list: for any other, indexOf gives -1 and
            // splice would remove the last one. Listeners of "closed" no longer find the window in
            // all().
            open.splice(open.indexOf(gone), 1);
            if (focused === gone) focused = undefined;
            gone.emit("closed");
            popups.delete(gone);
            // Popups stand in open as well, so equal sizes mean that only popups are left: one
            // popup and no other window gives 1 and 1. A closing popup never reports this itself.
            if (!isPopup && open.length === popups.size) allWindowsClosed.call();
          },
        },
      );
      open.push(window);
      if (isPopup) popups.add(window);
      // A new window takes the focus without a "focused" event; its opener gets the window only
      // afterwards and could not have heard one.
      focused = window;
      return window;
    },
    all: () => [...open],
    workAreas: async () => workAreas,
  };

  const messages: PageMessages = {
    ...registry,
    // Goes through open at the time of the call, so popups hear it too, and a window opened later
    // does not get it.
    sendToAll: (name, ...payload) => open.forEach((window) => window.send(name, ...payload)),
    sendToOthers: (except, name, ...payload) =>
      open.filter((window) => window !== except).forEach((window) => window.send(name, ...payload)),
  };

  const appearanceChanged = createListeners<[boolean]>();
  let isDark = options.isDark ?? false;

  return {
    application,
    windows,
    hiddenPages: createMemoryHiddenPages(registry),
    webPages: createMemoryWebPages(),
    messages,
    schemes: createMemorySchemes(),
    dialogs: createMemoryDialogs(missing),
    clipboard: createMemoryClipboard(missing),
    secureStorage: createMemorySecureStorage(missing),
    system: createMemorySystem(missing),
    notices: createMemoryNotices(),
    presence: createMemoryPresence(missing),
    appearance: {
      // A getter, so that whoever keeps the appearance object reads the present value and not the
      // one from creation.
      get isDark() {
        return isDark;
      },
      onChanged: appearanceChanged.add,
      prefer(dark) {
        // Preferring what already holds tells nobody; listeners hear real changes only.
        if (dark === isDark) return;
        isDark = dark;
        appearanceChanged.call(dark);
      },
    },
    missing,
    graphicsFeatures: async () => ({}),
    // Undefined means that the ability is there.
    whyUnavailable: (ability) => missing.get(ability),
  };
}
