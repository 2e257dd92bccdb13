import { desktopAPI } from "../../lib/desktop-api";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { activeMainViewAtom } from "../main-view/main-view";
import { activeTabIdAtom, tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import { browserTabIdFor, mruKeyOf } from "../tabs/tab-record";
import { foregroundTabIdAtom, shownTabIdsAtom } from "../tabs/work-surfaces";
import { browserSessionStatesAtom, type BrowserSessionState } from "./browser-states";
import { applyBrowserSessionState } from "./browser-tabs";
import { showPage } from "./show-page";

/** Leads to the page that the person saw last. When one is seen already, or there is none, a new one opens. */
export async function showSessionBrowser(store: Store, sessionId: string): Promise<void> {
  const pages = store.get(tabsAtom).filter((tab) => tab.type === "browser" && tab.sessionId === sessionId);
  const isSeen = pages.some(({ id }) => store.get(shownTabIdsAtom).includes(id));
  const used = store.get(tabMruAtom).find((key) => pages.some((tab) => mruKeyOf(tab) === key));
  const latest = pages.find((tab) => mruKeyOf(tab) === used) ?? pages.at(-1);
  if (latest && !isSeen) showPage(store, latest.id);
  else await openSessionBrowserTab(store, sessionId);
}

/** Opens one more page in the browser of a session, at an address or where new pages begin. */
export function openSessionBrowserTab(
  store: Store,
  sessionId: string,
  { url }: { url?: string | undefined } = {},
): Promise<void> {
  const hasPages = store.get(browserSessionStatesAtom).has(sessionId);
  return showOpened(
    store,
    sessionId,
    hasPages || url
      ? desktopAPI.createAgentBrowserTab({ sessionId, ...(url && { url }) })
      : desktopAPI.openAgentBrowser(sessionId),
  );
}

/** A file of the session, as the browser shows it. */
export const openFileInBrowser = (
  store: Store,
  sessionId: string,
  filePath: string,
  options?: { isOnline: true },
): Promise<void> => showOpened(store, sessionId, desktopAPI.openFileInBrowser({ sessionId, filePath, ...options }));

async function showOpened(store: Store, sessionId: string, opening: Promise<BrowserSessionState>): Promise<void> {
  const isStillHere = markPlace(store);
  let focused = document.activeElement;
  let shownId: string | undefined;
  function show(id: string): void {
    if (!isStillHere()) return;
    const active = document.activeElement;
    const isInPage = active?.closest<HTMLElement>("[data-tab-view]")?.dataset.tabView === id;
    // Whoever writes or has opened a menu by now goes on there.
    const hasGoneOn = active !== focused && active !== document.body && !isInPage;
    if (hasGoneOn && shownId === id) return;
    showPage(store, id, { takesKeys: !hasGoneOn });
    if (!hasGoneOn) focused = document.activeElement;
    shownId = id;
  }
  const before = store.get(tabsAtom);
  // The tab is there at once. Its page may take seconds, with a browser that has to start first.
  const stopWaiting = store.sub(tabsAtom, () => {
    const isNew = (id: string) => !before.some((tab) => tab.id === id);
    const opened = store
      .get(tabsAtom)
      .find((tab) => tab.type === "browser" && tab.sessionId === sessionId && isNew(tab.id));
    if (!opened) return;
    stopWaiting();
    show(opened.id);
  });
  const state = await opening.finally(stopWaiting);
  applyBrowserSessionState(store, state);
  show(browserTabIdFor(state.sessionId, state.activeTabId ?? ""));
}

/** For the session to which the tab in front belongs. */
export async function openBrowserTabInFront(store: Store): Promise<void> {
  const tabs = store.get(tabsAtom);
  const sessionId = tabs.find(({ id }) => id === store.get(foregroundTabIdAtom))?.sessionId;
  if (sessionId && tabs.some((tab) => tab.type === "agent" && tab.sessionId === sessionId)) {
    await openSessionBrowserTab(store, sessionId);
  }
}

/** Whoever has gone elsewhere in the meantime is not called back. */
function markPlace(store: Store): () => boolean {
  const [tabId, view, isSameCore] = [store.get(activeTabIdAtom), store.get(activeMainViewAtom), markCore(store)];
  return () => isSameCore() && store.get(activeTabIdAtom) === tabId && store.get(activeMainViewAtom) === view;
}
