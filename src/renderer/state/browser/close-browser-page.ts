import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { workingSessionsAtom } from "../agents/session-state";
import { isSessionTab, type TabRecord } from "../tabs/tab-record";
import { browserSessionStatesAtom, closedPagesAtom } from "./browser-states";
import { showPage } from "./show-page";

/** An agent works on while its session is closed here, and needs its pages for that. */
export function isNeededByAgent(store: Store, { sessionId, browserTabId }: TabRecord): boolean {
  if (!store.get(workingSessionsAtom).has(sessionId)) return false;
  const { agentTabId, tabs = [] } = store.get(browserSessionStatesAtom).get(sessionId) ?? {};
  const page = tabs.find(({ tabId }) => tabId === browserTabId);
  return page !== undefined && (page.openedByAgent || page.tabId === agentTabId);
}

/**
 * Closes the pages that go with the tabs of their sessions. Answers the sessions that have to stay open, since a page in
 * them asks whether it may go.
 */
export async function closePagesWithSessions(store: Store, closing: readonly TabRecord[]): Promise<readonly string[]> {
  const stays = await Promise.all(
    pagesWithSessions(store, closing).map(async (tab) => {
      const isClosed = await closeBrowserPage(store, tab, tab.browserTabId!);
      return isClosed ? [] : [tab.sessionId];
    }),
  );
  return stays.flat();
}

export const pagesWithSessions = (store: Store, closing: readonly TabRecord[]): readonly TabRecord[] =>
  closing.filter(
    (tab) =>
      tab.browserTabId !== undefined &&
      closing.some((each) => isSessionTab(each) && each.sessionId === tab.sessionId) &&
      !isNeededByAgent(store, tab),
  );

/**
 * Closes a page with its tab, and answers whether it has gone. When it wants to stay, or the host cannot close it, the tab
 * comes back.
 */
export async function closeBrowserPage(store: Store, tab: TabRecord, tabId: string): Promise<boolean> {
  const { id, sessionId, title } = tab;
  store.set(closedPagesAtom, (closed) => new Set(closed).add(tabId));
  try {
    if (await desktopAPI.closeAgentBrowserTab({ sessionId, tabId })) return true;
  } catch (error) {
    toast.error(`未能关闭网页：${title}`, { description: failureText(error) });
  }
  store.set(closedPagesAtom, (closed) => new Set([...closed].filter((each) => each !== tabId)));
  showPage(store, id);
  return false;
}
