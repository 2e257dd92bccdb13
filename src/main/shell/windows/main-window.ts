/** The main window: where it stands, how it comes back, and what is saved of it. */
import type { DesktopRuntime, DesktopWindow, Release } from "@riziro/desktop";
import type { SavedWindowState } from "@riziro/shared/settings";
import type { AppWindows } from "./app-windows";
import { summarizeGraphicsFeatures } from "./graphics-report";
import { hasLostDisplay, isSavedPlace, mainWindowBounds, placeToSave } from "./window-place";
import type { OpenAppWindow } from "./open-app-window";

const SAVE_DELAY_MS = 500;

export interface MainWindowPorts {
  desktop: DesktopRuntime;
  appWindows: AppWindows;
  openWindow: OpenAppWindow;
  savedPlace(): unknown;
  savePlace(place: SavedWindowState): void;
}

export interface MainWindow {
  /** Opens the main window, or brings the existing one to the front. */
  show(): Promise<void>;
  /** Follows the place of this window from now on; the registry names a new one when the old one closed. */
  follow(window: DesktopWindow | undefined): void;
  /** Writes a place that still waits to be saved. */
  savePending(): void;
}

export function createMainWindow({
  desktop,
  appWindows,
  openWindow,
  savedPlace,
  savePlace,
}: MainWindowPorts): MainWindow {
  let opening: Promise<void> | undefined;
  const place = createPlaceKeeper(savePlace);

  async function open(): Promise<void> {
    const saved = savedPlace();
    const window = await openWindow({
      bounds(workAreas) {
        if (hasLostDisplay(saved, workAreas)) console.info("[窗口] 窗口已重新定位到主显示器");
        return mainWindowBounds(saved, workAreas);
      },
    });
    appWindows.register(window, { isPrimary: true });
    reportGraphicsOnce(window, desktop);
    if (!isSavedPlace(saved)) return;
    try {
      if (saved.isFullScreen) await window.setFullScreen(true);
      else if (saved.isMaximized) await window.maximize();
    } catch (error) {
      // Impatient people close a window while it still opens.
      if (!window.isClosed) throw error;
    }
  }

  return {
    async show() {
      const existing = appWindows.primary();
      if (existing) return existing.window.focus();
      opening ??= open().finally(() => (opening = undefined));
      return opening;
    },
    follow: place.follow,
    savePending: place.savePending,
  };
}

/** A window that draws in software feels slow; the log tells why. */
function reportGraphicsOnce(window: DesktopWindow, desktop: DesktopRuntime): void {
  const release = window.on("loaded", () => {
    release();
    void desktop.graphicsFeatures().then((status) => {
      const { degraded, summary } = summarizeGraphicsFeatures(status);
      if (!degraded) return console.info(`[图形] ${summary}`);
      console.warn(`[图形] ${summary}`);
      console.warn("[图形] 完整 GPU 能力表:", JSON.stringify(status));
    });
  });
}

/** Saves a window's place once it has been quiet for a moment, and at once when the window closes. */
function createPlaceKeeper(save: (place: SavedWindowState) => void) {
  let waiting: { timer: NodeJS.Timeout; window: DesktopWindow } | undefined;
  let releases: Release[] = [];

  function savePending(): void {
    if (!waiting) return;
    const { timer, window } = waiting;
    clearTimeout(timer);
    waiting = undefined;
    try {
      save(placeToSave(window.state));
    } catch (error) {
      console.error("[窗口] 保存窗口位置失败:", error);
    }
  }

  return {
    savePending,
    follow(window: DesktopWindow | undefined) {
      for (const release of releases) release();
      releases = [];
      if (!window) return;
      let last = JSON.stringify(placeToSave(window.state));
      const changed = () => {
        const now = JSON.stringify(placeToSave(window.state));
        if (now === last || window.state.isMinimized) return;
        last = now;
        clearTimeout(waiting?.timer);
        waiting = { window, timer: setTimeout(savePending, SAVE_DELAY_MS) };
      };
      releases = [
        window.on("changed", changed),
        window.on("close-requested", () => {
          changed();
          savePending();
        }),
      ];
    },
  };
}
