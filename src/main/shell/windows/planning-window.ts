/** The planning centre in a window of its own, for who keeps it beside their work. */
import type { DesktopWindow } from "@riziro/desktop";
import type { SavedWindowState } from "@riziro/shared/settings";
import type { OpenAppWindow } from "./open-app-window";
import { createPlaceKeeper } from "./place-keeper";
import { isSavedPlace, restoredBounds } from "./window-place";

const FIRST_SIZE = { width: 1180, height: 800 };

interface PlanningWindowPorts {
  openWindow: OpenAppWindow;
  savedPlace(): unknown;
  savePlace(place: SavedWindowState): void;
}

export type PlanningWindow = ReturnType<typeof createPlanningWindow>;

export function createPlanningWindow({ openWindow, savedPlace, savePlace }: PlanningWindowPorts) {
  const place = createPlaceKeeper(savePlace);
  // Holds the promise rather than the window, so a second call during a slow opening waits for the
  // same window instead of making another. Undefined means that there is none.
  let opened: Promise<DesktopWindow> | undefined;

  async function open(): Promise<DesktopWindow> {
    const saved = savedPlace();
    const window = await openWindow({
      query: "?window=planning",
      bounds: (workAreas) => restoredBounds(saved, workAreas, FIRST_SIZE),
    });
    // Once the window is closed, the next call must open a new one instead of focusing this one.
    window.on("closed", () => (opened = undefined));
    place.follow(window);
    if (isSavedPlace(saved) && saved.isMaximized) await window.maximize();
    return window;
  }

  return {
    /** Opens it, or brings it to the front. */
    async open(): Promise<void> {
      if (opened) return (await opened).focus();
      opened = open();
      // A failed opening is forgotten so that the next call can try again. The error still reaches
      // the caller through the await below.
      opened.catch(() => (opened = undefined));
      await opened;
    },
    // Waits for an opening under way. Without a window, or after a failed opening, the left side
    // is undefined and the answer is false.
    isItself: async (window: DesktopWindow): Promise<boolean> => (await opened?.catch(() => undefined)) === window,
  };
}
