/*
 * Builds the window objects in dependency order and wires them to each other. The main, session
 * and planning parts are handed the same openWindow, so what they open through it counts for
 * lastWindow and can set the broken flag. One coreOf and one sessionsInTransit are shared, which
 * lets opening, locating and moving sessions work from the same state. The message handlers are
 * registered during the call, before the result is returned.
 */
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import type { SavedWindowState } from "@riziro/shared/settings";
import { createAppWindows, type AppWindows } from "./app-windows";
import type { DiagnosticsOptions } from "./diagnostics";
import { registerWindowHandlers } from "./handlers";
import { createLastWindow, type LastWindow } from "./last-window";
import { createMainWindow, type MainWindow } from "./main-window";
import { createOpenAppWindow, type OpenAppWindow } from "./open-app-window";
import { createPlanningWindow, type PlanningWindow } from "./planning-window";
import { createSessionLocator } from "./session-locator";
import { createSessionMover } from "./session-mover";
import { createSessionWindows } from "./session-windows";
import { windowCoreOf } from "./window-core";
import { workAreaAround } from "./window-place";
import { createWindowReplies } from "./window-replies";

interface ShellWindowsPorts {
  desktop: DesktopRuntime;
  isPackaged: boolean;
  /** As pages name it to people and to agents. */
  dataDir: string;
  /** Written in development only. */
  diagnostics?: DiagnosticsOptions;
  isQuitting(): boolean;
  /** Somebody has asked for the end, which may still take a moment. */
  isEnding(): boolean;
  savedPlace(): unknown;
  savePlace(place: SavedWindowState): void;
  savedPlanningPlace(): unknown;
  savePlanningPlace(place: SavedWindowState): void;
  coreTargets(windowId: string): CoreTargetSnapshot;
  shareCore(source: DesktopWindow, window: DesktopWindow): void;
  recordEvent(name: string, fields: Record<string, unknown>): void;
}

interface ShellWindows {
  mainWindow: MainWindow;
  appWindows: AppWindows;
  planningWindow: PlanningWindow;
  lastWindow: LastWindow;
  openWindow: OpenAppWindow;
  workAreaAround: typeof workAreaAround;
  /** Resolves when a page has first shown itself and can be used. */
  firstPage: Promise<void>;
  /** A page has said that it cannot show itself. */
  isPageBroken(): boolean;
}

/** The windows with the app page, and what their pages ask about windows. */
export function createShellWindows(ports: ShellWindowsPorts): ShellWindows {
  const { desktop, isPackaged, isQuitting, savedPlace, savePlace, coreTargets, shareCore, recordEvent } = ports;
  // mainWindow is declared further down; the arrow reads it only when called, so the primary
  // window must not change before createMainWindow has returned.
  const appWindows = createAppWindows({ isQuitting, onPrimaryChanged: (window) => mainWindow.follow(window) });
  // Gets isEnding, not isQuitting: once an end has been asked for, closing a window raises no
  // second question.
  const lastWindow = createLastWindow({ desktop, isQuitting: ports.isEnding });
  // Goes from false to true and never back, whichever window reported it.
  let isPageBroken = false;
  const openWindow = createOpenAppWindow({
    desktop,
    isPackaged,
    diagnostics: ports.diagnostics,
    onOpened(window) {
      lastWindow.follow(window);
      window.on("broken", () => (isPageBroken = true));
    },
  });
  const mainWindow = createMainWindow({ desktop, appWindows, openWindow, savedPlace, savePlace });

  // Asks coreTargets anew at each call, so a changed target of a window is seen.
  const coreOf = (window: DesktopWindow) => windowCoreOf(coreTargets(window.id));
  const sessionsInTransit = new Set<string>();
  const sessionWindows = createSessionWindows({
    openWindow,
    appWindows,
    coreOf,
    shareCore,
    sessionsInTransit,
    recordEvent,
  });
  // The handlers feed page replies into the same object that the locator and the mover receive;
  // with separate instances those replies would not reach them.
  const replies = createWindowReplies();
  const locateSession = createSessionLocator({ appWindows, replies, coreOf, sessionsInTransit });
  const sessionMover = createSessionMover({ appWindows, replies, coreOf, sessionsInTransit });
  // Later calls of resolve do nothing, so a second window or a reload may report readiness again.
  // The promise stays pending while no page does.
  const { promise: firstPage, resolve: pageReady } = Promise.withResolvers<void>();
  registerWindowHandlers({
    desktop,
    dataDir: ports.dataDir,
    appWindows,
    sessionWindows,
    replies,
    locateSession,
    sessionMover,
    pageReady,
  });
  const planningWindow = createPlanningWindow({
    openWindow,
    shareCore,
    targetOf: (window) => coreOf(window).targetId,
    savedPlace: ports.savedPlanningPlace,
    savePlace: ports.savePlanningPlace,
  });
  return {
    mainWindow,
    appWindows,
    planningWindow,
    lastWindow,
    openWindow,
    workAreaAround,
    firstPage,
    // A function, since a plain value would be copied here while it is still false.
    isPageBroken: () => isPageBroken,
  };
}
