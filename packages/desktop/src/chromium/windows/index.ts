import { WindowClosedError, type DesktopWindow, type Windows } from "../../runtime";
import { createApplicationWindow, type ApplicationWindow, type WindowPorts } from "./application-window";
import type { Browser } from "../browser/browser-process";
import { targetFilter } from "../browser/own-extension";
import type { DevToolsEvent } from "../../devtools";
import { createPageArrivals, type PageTarget } from "../browser/page-arrivals";
import { createPopup } from "./popup";
import type { PageServer } from "../page-server";
import type { TakeStrayPage } from "../browser/stray-pages";
import { readWorkAreas } from "./work-areas";
import { createZoom } from "./zoom";

export interface WindowSet extends Windows {
  /** Follows the pages of a browser that has just started, and opens the empty page that becomes its first window. */
  connect(browser: Browser): Promise<PageTarget>;
  find(window: DesktopWindow): ApplicationWindow | undefined;
  /** Shows every window again after the browser crashed. */
  reopenAll(): Promise<void>;
  /** Makes the state of every window true. */
  lookAtAll(): Promise<void>;
  /** Lets every page save; false when one could not. */
  saveAll(): Promise<boolean>;
  /** Asks every window to close, one after the other; false as soon as one stays. No window opens meanwhile or afterwards. */
  closeAll(): Promise<boolean>;
  /** The browser is gone and has taken the windows along. */
  endAll(): void;
  /** The person has had one of them before them for a while, and none is minimised. */
  areInFront(): Promise<boolean>;
}

interface WindowSetPorts {
  currentBrowser(): Promise<Browser>;
  admit: PageServer["admit"];
  mayReload: WindowPorts["mayReload"];
  onDark: WindowPorts["onDark"];
  onTone: WindowPorts["onTone"];
  chooseFiles: WindowPorts["chooseFiles"];
  takeStrayPage: TakeStrayPage;
  onQuitKey: WindowPorts["onQuitKey"];
  onAllClosed(): void;
  /** One more is on the screen. */
  onOpened(): void;
}

/** A click in the Dock brings our windows to the front a moment before the browser opens another one. */
const callMs = 1_000;

export function createWindows({
  currentBrowser,
  admit,
  mayReload,
  onDark,
  onTone,
  chooseFiles,
  takeStrayPage,
  onQuitKey,
  onAllClosed,
  onOpened,
}: WindowSetPorts): WindowSet {
  const windows = new Map<string, ApplicationWindow>();
  /** Popups keep no application alive. */
  const popups = new Set<string>();
  const arrivals = createPageArrivals(currentBrowser);
  const zoom = createZoom(currentBrowser);
  let lastNumber = 0;
  let isEnding = false;
  let focusedAt = 0;

  const all = () => [...windows.values()];

  function receive(browser: Browser, event: DevToolsEvent): void {
    const { name, payload, sessionId } = event;
    const withPage = (targetId: string) => all().find(({ page }) => page?.target.targetId === targetId);
    switch (name) {
      case "Target.attachedToTarget": {
        if (sessionId) return; // a frame of a page
        const { targetId, url, type } = payload.targetInfo;
        if (type !== "page") return; // our extension, or a hidden page: only the host can attach to them
        if (arrivals.arrive({ browser, sessionId: payload.sessionId, targetId }, url)) return;
        // Developer tools are welcome. Whatever else a key or a menu of the browser opens is no window of ours.
        if (url.startsWith("devtools:"))
          browser.pipe.session(payload.sessionId).tell("Runtime.runIfWaitingForDebugger");
        else {
          takeStrayPage(payload.targetInfo);
          browser.pipe.tell("Target.closeTarget", { targetId });
        }
        return;
      }
      case "Target.targetDestroyed":
        return withPage(payload.targetId)?.end();
      case "Target.targetCrashed":
        return withPage(payload.targetId)?.page?.receive(event);
      default:
        if (sessionId)
          all()
            .find(({ page }) => page?.target.sessionId === sessionId)
            ?.page?.receive(event);
    }
  }

  const set: WindowSet = {
    async connect(browser) {
      browser.pipe.onEvent((event) => receive(browser, event));
      const first = browser.isHeadless ? undefined : arrivals.openAhead(browser);
      first?.catch(() => {});
      await Promise.all([
        browser.pipe.send("Target.setDiscoverTargets", { discover: true, filter: targetFilter }),
        browser.pipe.send("Target.setAutoAttach", {
          autoAttach: true,
          waitForDebuggerOnStart: true,
          flatten: true,
          filter: [{ type: "page" }, { exclude: true }],
        }),
      ]);
      return first ?? arrivals.openAhead(browser);
    },

    createPopup: (options) => createPopup(set, options),

    async open({ address, bounds, isPopup = false, isQuiet = false }) {
      if (isEnding) throw new WindowClosedError();
      const id = `window-${++lastNumber}`;
      const opened = createApplicationWindow(id, {
        address,
        admit: (window) => admit({ window }),
        openPage: () => arrivals.open(isQuiet),
        mayReload,
        onDark,
        onTone,
        chooseFiles,
        onZoom: zoom,
        onQuitKey,
        onFocused() {
          focusedAt = Date.now();
          // The page of a quiet window believes to have the focus, which is still where it was.
          if (isQuiet) return;
          for (const other of all()) if (other !== opened) other.loseFocus();
        },
        onClosed() {
          popups.delete(id);
          if (windows.delete(id) && !isPopup && windows.size === popups.size) onAllClosed();
        },
      });
      windows.set(id, opened);
      if (isPopup) popups.add(id);
      try {
        await opened.open(bounds);
        if (!isPopup) onOpened();
        return opened.window;
      } catch (error) {
        // A window that never was there is not the last one that closed.
        windows.delete(id);
        popups.delete(id);
        opened.end();
        throw error;
      }
    },

    all: () => all().map(({ window }) => window),
    find: (window) => windows.get(window.id),

    async workAreas() {
      const target = all().find(({ page }) => page)?.page?.target;
      return target ? readWorkAreas(target.browser.pipe.session(target.sessionId)) : [];
    },

    async reopenAll() {
      await Promise.all(all().map((window) => window.reopen()));
    },

    async lookAtAll() {
      await Promise.all(all().map((window) => window.look()));
    },

    saveAll: async () => (await Promise.all(all().map((window) => window.save()))).every(Boolean),

    async closeAll() {
      isEnding = true;
      for (const window of all()) {
        if (await window.askToClose()) continue;
        isEnding = false;
        return false;
      }
      return true;
    },

    endAll: () => all().forEach((window) => window.end()),

    async areInFront() {
      const windows = set.all();
      const haveFocus = Date.now() - focusedAt > callMs && windows.some(({ isFocused }) => isFocused);
      await set.lookAtAll();
      return haveFocus && !windows.some(({ state }) => state.isMinimized);
    },
  };
  return set;
}
