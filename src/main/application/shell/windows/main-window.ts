/** The main window: where it stands, how it comes back, and what is saved of it. */
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { SavedWindowState } from "@riziro/shared/settings";
import type { AppWindows } from "./app-windows";
import { createPlaceKeeper } from "./place-keeper";
import { hasLostDisplay, isSavedPlace, restoredBounds } from "./window-place";
import type { OpenAppWindow } from "./open-app-window";

interface MainWindowPorts {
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
        return restoredBounds(saved, workAreas);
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

const GRAPHICS = ["gpu_compositing", "rasterization", "webgl", "webgpu", "video_decode", "canvas_oop_rasterization"];

/** A window that draws in software feels slow, most often for want of a driver; the log tells why. */
function reportGraphicsOnce(window: DesktopWindow, desktop: DesktopRuntime): void {
  const release = window.on("loaded", () => {
    release();
    void desktop.graphicsFeatures().then((status) => {
      const stateOf = (feature: string) => status[feature] ?? "unknown";
      const needed = ["gpu_compositing", "rasterization"].map(stateOf);
      const states = `compositing=${needed[0]} rasterization=${needed[1]}`;
      if (needed.every((state) => state.startsWith("enabled"))) {
        return console.info(`[图形] GPU 硬件路径正常：${states}`);
      }
      const inSoftware = GRAPHICS.filter((feature) => /software|disabled|unavailable/.test(stateOf(feature)));
      console.warn(`[图形] GPU 已降级到软件路径：${states} 软件能力=${inSoftware.join(",") || "无"}`);
      console.warn("[图形] 完整 GPU 能力表:", JSON.stringify(status));
    });
  });
}
