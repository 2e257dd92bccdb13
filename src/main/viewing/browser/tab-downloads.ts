/** Files that the pages of a session give, as its tabs see that. */
import type { DesktopWindow, WebPage } from "@riziro/desktop";
import type { DownloadingTab } from "./downloads";
import type { SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab } from "./sessions/tab";

/**
 * The person has clicked a link that wants a page of its own, and then gave no page but a file. The browser lets no page
 * open another one without a click.
 */
const isOnlyForFile = ({ state }: BrowserTab) => state.url === "" && !state.openedByAgent;

export function downloadingTab(
  session: SessionBrowser,
  tab: BrowserTab,
  page: WebPage,
  owner: () => DesktopWindow | undefined,
): DownloadingTab {
  const { sessionId } = session;
  const tell: DownloadingTab["tell"] = (status) => {
    if (status.status === "started") tab.downloads.add(status.id);
    else tab.downloads.delete(status.id);
    owner()?.send("agent:browser-download-status", { sessionId, tabId: tab.tabId, ...status });
    if (status.status !== "started" && isOnlyForFile(tab)) session.closeTab(tab.tabId);
  };
  return {
    page,
    address: () => tab.state.url,
    isOperated: () => tab.isOperated,
    isOnlyForFile: () => isOnlyForFile(tab),
    windowInFront() {
      const { visible, dialog } = tab.state;
      // They may have opened it behind the page that they are in.
      const isInFront = isOnlyForFile(tab) || (visible && session.activeTabId === tab.tabId);
      return isInFront && !dialog && !tab.isOperated ? owner() : undefined;
    },
    tell,
    declined(name) {
      tab.leftToPerson = `网页提供了文件“${name}”，没有保存。请让用户在浏览器里自己点击下载。`;
      // The agent has gone on, and may have said already that the file is there.
      if (!tab.isOperated && session.agentTabId === tab.tabId) tell({ id: `declined-${tab.tabId}`, status: "blocked" });
      if (isOnlyForFile(tab)) session.closeTab(tab.tabId);
    },
  };
}
