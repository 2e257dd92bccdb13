import type { DesktopWindow, Release } from "@riziro/desktop";
import { createSoon } from "@riziro/storage/work";
import type { SavedWindowState } from "@riziro/shared/settings";
import { placeToSave } from "./window-place";

const SAVE_DELAY_MS = 500;

/** Saves a window's place once it has been quiet for a moment, and at once when the window closes. */
export function createPlaceKeeper(save: (place: SavedWindowState) => void) {
  let waiting: { timer: NodeJS.Timeout; window: DesktopWindow } | undefined;
  let place: SavedWindowState | undefined;
  const saveSoon = createSoon("[窗口] 保存窗口位置", () => place && save(place));
  let releases: Release[] = [];

  function savePending(): void {
    if (waiting) {
      clearTimeout(waiting.timer);
      place = placeToSave(waiting.window.state);
      waiting = undefined;
      saveSoon();
    }
    saveSoon.now();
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
