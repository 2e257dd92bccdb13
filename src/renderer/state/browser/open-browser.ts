import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { activateTab } from "../sessions/activate-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { browserTabIdFor } from "../tabs/tab-record";
import { browserSessionStatesAtom } from "./browser-states";
import { applyBrowserSessionState } from "./browser-tabs";

/** Opens the browser of a session, or one more page in it, and shows that. */
export async function openSessionBrowserTab(store: Store, sessionId: string): Promise<void> {
  desktopAPI.setAgentBrowserForeground(sessionId);
  const state = store.get(browserSessionStatesAtom).has(sessionId)
    ? await desktopAPI.createAgentBrowserTab({ sessionId })
    : await desktopAPI.openAgentBrowser(sessionId);
  applyBrowserSessionState(store, state);
  const tab = store.get(tabsAtom).find(({ id }) => id === browserTabIdFor(sessionId, state.activeTabId ?? ""));
  if (tab) activateTab(store, tab);
}

/** Its tab is gone. */
export function closeBrowserPage(sessionId: string, tabId: string): void {
  desktopAPI
    .closeAgentBrowserTab({ sessionId, tabId })
    .catch((error: unknown) => console.error("[浏览器] 没能关闭网页:", error));
}
