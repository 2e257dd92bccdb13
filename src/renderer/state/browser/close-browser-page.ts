import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import type { TabRecord } from "../tabs/tab-record";
import { closedPagesAtom } from "./browser-states";
import { showPage } from "./show-page";

/** Closes a page with its tab. When the page wants to stay, or the host cannot close it, the tab comes back. */
export async function closeBrowserPage(store: Store, tab: TabRecord, tabId: string): Promise<void> {
  const { id, sessionId, title } = tab;
  store.set(closedPagesAtom, (closed) => new Set(closed).add(tabId));
  try {
    if (await desktopAPI.closeAgentBrowserTab({ sessionId, tabId })) return;
  } catch (error) {
    toast.error(`未能关闭网页：${title}`, { description: failureText(error) });
  }
  store.set(closedPagesAtom, (closed) => new Set([...closed].filter((each) => each !== tabId)));
  showPage(store, id);
}
