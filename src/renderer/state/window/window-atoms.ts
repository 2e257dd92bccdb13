import type { AppWindowSummary, WindowBootstrap } from "@riziro/shared/messages";
import { atom } from "jotai";

/** What the host said of this window when the page began; null until the window has its tabs. */
export const windowBootstrapAtom = atom<WindowBootstrap | null>(null);
/** All app windows, this one too, with the sessions that they show. */
export const openWindowsAtom = atom<readonly AppWindowSummary[]>([]);

/** Another window can become the main one while it is open: when the main one is closed. */
export const isMainWindowAtom = atom((get) => {
  const bootstrap = get(windowBootstrapAtom);
  if (!bootstrap) return false;
  const summary = get(openWindowsAtom).find(({ id }) => id === bootstrap.windowId);
  return summary?.isPrimary ?? bootstrap.isPrimary;
});
