/*
 * Keeps a session's tabs in a map by id, and beside it a list of ids by how lately each was in
 * front; its first entry is the active tab. The tab that the agent opened last is remembered
 * apart, so showing another to the person does not change it. Changes are announced through the
 * ports, and projection joins the tabs and both markers into one picture.
 */
import type { WebPage } from "@riziro/desktop";
import type { BrowserPageProjection } from "@riziro/shared/messages";
import { createTab, type BrowserTab, type TabPorts } from "./tab";

export interface SessionBrowserPorts extends Pick<TabPorts, "visited"> {
  openPage(): Promise<WebPage>;
  changed(): void;
  pagesChanged(): void;
}

/** The pages of one agent session, which the person and the agent share. */
export interface SessionBrowser {
  readonly sessionId: string;
  readonly tabs: ReadonlyMap<string, BrowserTab>;
  readonly activeTabId: string | null;
  readonly agentTabId: string | null;
  addTab(options: { openedByAgent: boolean }): BrowserTab;
  /** The page that the person sees. */
  show(tab: BrowserTab): void;
  /** The named one, or the one in front. */
  shownTab(tabId?: string): BrowserTab;
  closeTab(tabId: string): void;
  projection(tabId?: string): BrowserPageProjection;
  close(): void;
}

export function createSessionBrowser(sessionId: string, ports: SessionBrowserPorts): SessionBrowser {
  const tabs = new Map<string, BrowserTab>();
  /** Latest in front first. */
  let shown: string[] = [];
  let agentTabId: string | null = null;

  function show(tab: BrowserTab): void {
    // Showing the front tab again announces nothing.
    if (shown[0] === tab.tabId) return;
    shown = [tab.tabId, ...shown.filter((id) => id !== tab.tabId)];
    ports.changed();
  }

  // An id that is not in the map throws here, whereas projection falls back to noPage.
  function shownTab(tabId = shown[0]): BrowserTab {
    const tab = tabs.get(tabId ?? "");
    if (!tab) throw new Error(`浏览器标签不存在: ${tabId ?? ""}`);
    return tab;
  }

  return {
    sessionId,
    tabs,
    get activeTabId() {
      return shown[0] ?? null;
    },
    get agentTabId() {
      return agentTabId;
    },
    addTab(options) {
      const tab = createTab(options, {
        openPage: ports.openPage,
        changed: ports.changed,
        pageChanged: ports.pagesChanged,
        visited: ports.visited,
      });
      tabs.set(tab.tabId, tab);
      if (options.openedByAgent) agentTabId = tab.tabId;
      // A new tab comes forward by itself only when none is in front.
      if (!shown[0]) show(tab);
      // What fails shows in the tab.
      tab.livePage().catch(() => {});
      ports.changed();
      return tab;
    },
    show,
    shownTab,
    closeTab(tabId) {
      tabs.get(tabId)?.close();
      tabs.delete(tabId);
      shown = shown.filter((id) => id !== tabId);
      // The tab shown before takes over. If the list has run out, the newest tab does: with a, b
      // and c open and only a ever shown, closing a brings c.
      shown[0] ??= [...tabs.keys()].at(-1)!;
      // With no tab left, the line above has stored undefined as an entry, which show would carry
      // along.
      if (!shown[0]) shown = [];
      if (agentTabId === tabId) agentTabId = null;
      ports.pagesChanged();
      ports.changed();
    },
    projection(tabId) {
      const inFocus = tabs.get(tabId ?? shown[0] ?? "")?.state;
      return {
        ...(inFocus ?? noPage),
        ...{ sessionId, activeTabId: shown[0] ?? null, agentTabId },
        tabs: [...tabs.values()].map(({ state }) => state),
        trace: [],
      };
    },
    close() {
      for (const tab of tabs.values()) tab.close();
      tabs.clear();
      [shown, agentTabId] = [[], null];
    },
  };
}

export const noPage = {
  ...{ url: "", title: "", loading: false, visible: false, canGoBack: false, canGoForward: false },
  ...{ zoomFactor: 1, translated: false },
};
