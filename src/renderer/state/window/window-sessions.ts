import type { WindowBootstrap, WindowTabHandoff } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { noteArrival } from "../../lib/hands";
import { createLatestValueQueue } from "../../lib/latest-value-queue";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { closeTabsOf } from "../sessions/close-tabs-of";
import { openHere } from "../sessions/open-session";
import { handleSessionNavigation } from "../sessions/route-session";
import { conversationsAtom, sessionListAtoms, sessionRestoreStatusAtom } from "../sessions/session-atoms";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { isSessionTab } from "../tabs/tab-record";
import { findTerminals } from "../terminals/find-terminals";
import { catchTabs, closeWhenEmpty, handOver, takeIn } from "./move-session";
import { openWindowsAtom, windowBootstrapAtom } from "./window-atoms";

const logFailure = (error: unknown) => console.error("[窗口会话]", error);

/**
 * Tells the host which sessions this window shows, so that it can bring them forward from another window, and answers
 * when it asks for one. Takes over the tab that the window was opened for.
 */
export function joinWindows(store: Store): () => void {
  let hasJoined = false;
  const reports = createLatestValueQueue(() => report(store));

  function follow(): void {
    const bootstrap = store.get(windowBootstrapAtom);
    if (!bootstrap || store.get(sessionRestoreStatusAtom) !== "ready") return;
    if (hasJoined) {
      reports.replace(undefined);
      return void reports.flush().catch(logFailure);
    }
    hasJoined = true;
    join(store, bootstrap).catch(logFailure);
  }

  const releases = [
    desktopAPI.onWindowSessionNavigation((request) => handleSessionNavigation(store, request)),
    desktopAPI.onWindowTabHandoff((handoff) => void settleHandoff(store, handoff).catch(logFailure)),
    desktopAPI.onPrepareWindowSessionMove(({ session }) => handOver(store, session)),
    desktopAPI.onAcceptWindowSessionMove((request) => takeIn(store, request, () => report(store))),
    desktopAPI.onReattachTab((tab) => {
      openHere(store, tab, noteArrival());
      findTerminals(store);
    }),
    catchTabs(),
    desktopAPI.onAppWindowsChanged((windows) => store.set(openWindowsAtom, windows)),
    store.sub(tabsAtom, follow),
    store.sub(sessionRestoreStatusAtom, follow),
  ];
  follow();
  return () => releases.forEach((release) => release());
}

async function report(store: Store): Promise<void> {
  const sessions = store.get(tabsAtom).filter(isSessionTab);
  await desktopAPI.reportWindowSessions(sessions.map(({ type, sessionId }) => ({ type, sessionId })));
}

async function join(store: Store, bootstrap: WindowBootstrap): Promise<void> {
  store.set(openWindowsAtom, (windows) => (windows.length > 0 ? windows : bootstrap.openWindows));
  if (bootstrap.initialTab) desktopAPI.reportWindowPhase("target-meta-ready").catch(logFailure);
  if (!takeOver(store, bootstrap) && bootstrap.handoffId) {
    // The window that gave the tab away hears of it and keeps the tab.
    return desktopAPI.windowClose();
  }
  await report(store);
  await desktopAPI.confirmWindowBootstrap(bootstrap.handoffId);
  for (const handoff of bootstrap.recoverableHandoffs) await settleHandoff(store, handoff);
}

/** False when the window was opened for something that it cannot show. */
function takeOver(store: Store, { initialTab }: WindowBootstrap): boolean {
  if (!initialTab) return true;
  const { type, sessionId } = initialTab;
  const session = type === "agent" ? initialTab : store.get(conversationsAtom).find(({ id }) => id === sessionId);
  if (!session) return false;
  openHere(store, { type, sessionId, title: session.title }, noteArrival());
  return true;
}

/**
 * A tab of this window got a window of its own, or did not. Until then it has stayed here. When its window has closed
 * meanwhile, the main window hears of the failure and takes the tab.
 */
async function settleHandoff(store: Store, { handoffId, status, tab, error }: WindowTabHandoff): Promise<void> {
  if (status === "committed") {
    closeTabsOf(store, [tab.sessionId], { isHandedOver: true });
    return closeWhenEmpty(store);
  }
  if (store.get(sessionListAtoms[tab.type]).some(({ id }) => id === tab.sessionId)) {
    store.set(tabsAtom, openTab(store.get(tabsAtom), tab).tabs);
  }
  toast.error(error ?? "移窗失败，会话已恢复");
  await desktopAPI.ackWindowTabHandoff(handoffId);
}
