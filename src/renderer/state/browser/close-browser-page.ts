import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import type { Store } from "../core-target/core-target-atoms";
import type { TabRecord } from "../tabs/tab-record";
import { closedPagesAtom } from "./browser-states";

/** Closes a page with its tab. When the host cannot, the tab comes back. */
export async function closeBrowserPage(store: Store, { sessionId, title }: TabRecord, tabId: string): Promise<void> {
  store.set(closedPagesAtom, (closed) => new Set(closed).add(tabId));
  try {
    await desktopAPI.closeAgentBrowserTab({ sessionId, tabId });
  } catch (error) {
    toast.error(`未能关闭网页：${title}`, { description: failureText(error) });
    store.set(closedPagesAtom, (closed) => new Set([...closed].filter((id) => id !== tabId)));
  }
}
