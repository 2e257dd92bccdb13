/** The planning centre in a window of its own, for who keeps it beside their work. Each Core has one for its plans. */
import type { DesktopWindow } from "@riziro/desktop";
import type { SavedWindowState } from "@riziro/shared/settings";
import type { OpenAppWindow } from "./open-app-window";
import { createPlaceKeeper } from "./place-keeper";
import { isSavedPlace, restoredBounds } from "./window-place";

const FIRST_SIZE = { width: 1180, height: 800 };

interface PlanningWindowPorts {
  openWindow: OpenAppWindow;
  targetOf(window: DesktopWindow): string;
  shareCore(source: DesktopWindow, window: DesktopWindow): void;
  savedPlace(): unknown;
  savePlace(place: SavedWindowState): void;
}

export type PlanningWindow = ReturnType<typeof createPlanningWindow>;

export function createPlanningWindow(ports: PlanningWindowPorts) {
  const { openWindow, targetOf, shareCore, savedPlace, savePlace } = ports;
  const place = createPlaceKeeper(savePlace);
  const opened = new Map<string, Promise<DesktopWindow>>();

  async function open(source: DesktopWindow, targetId: string): Promise<DesktopWindow> {
    const saved = savedPlace();
    const window = await openWindow({
      query: "?window=planning",
      bounds: (workAreas) => restoredBounds(saved, workAreas, FIRST_SIZE),
    });
    window.on("closed", () => opened.delete(targetId));
    shareCore(source, window);
    place.follow(window);
    if (isSavedPlace(saved) && saved.isMaximized) await window.maximize();
    return window;
  }

  return {
    /** Opens that of the Core with which `source` works, or brings it to the front. */
    async open(source: DesktopWindow): Promise<void> {
      const targetId = targetOf(source);
      const known = opened.get(targetId);
      if (known) return (await known).focus();
      const opening = open(source, targetId);
      opened.set(targetId, opening);
      opening.catch(() => opened.delete(targetId));
      await opening;
    },
    isItself: async (window: DesktopWindow): Promise<boolean> =>
      (await opened.get(targetOf(window))?.catch(() => undefined)) === window,
  };
}
