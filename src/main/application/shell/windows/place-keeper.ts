/*
 * Compares each reported place with the last one kept, restarts a timer when they differ, and
 * hands the place to save when the timer runs out or savePending is called. One window is followed
 * at a time.
 */
import { isDeepStrictEqual } from "node:util";
import type { DesktopWindow, Release } from "@riziro/desktop";
import { createSoon } from "@riziro/storage/work";
import type { SavedWindowState } from "@riziro/shared/settings";
import { placeToSave } from "./window-place";

const SAVE_DELAY_MS = 500;

/** Saves a window's place once it has been quiet for a moment, and at once when the window closes. */
export function createPlaceKeeper(save: (place: SavedWindowState) => void) {
  let place: SavedWindowState | undefined;
  let quiet: NodeJS.Timeout | undefined;
  const saveSoon = createSoon("[窗口] 保存窗口位置", () => save(place!));
  let releases: Release[] = [];

  // The handle is still set when the timer itself calls this, so both ways request a save; without
  // a waiting change none is requested.
  function savePending(): void {
    if (quiet) saveSoon();
    clearTimeout(quiet);
    quiet = undefined;
    saveSoon.now();
  }

  return {
    savePending,
    follow(window: DesktopWindow | undefined) {
      for (const release of releases) release();
      releases = [];
      if (!window) return;
      // Only a baseline: a window whose place never differs from it saves nothing.
      place = placeToSave(window.state);
      const changed = () => {
        const now = placeToSave(window.state);
        if (window.state.isMinimized || isDeepStrictEqual(now, place)) return;
        place = now;
        clearTimeout(quiet);
        quiet = setTimeout(savePending, SAVE_DELAY_MS);
      };
      releases = [
        window.on("changed", changed),
        window.on("close-requested", () => {
          // Takes in a last move before the flush, which does not wait out the delay.
          changed();
          savePending();
        }),
      ];
    },
  };
}
