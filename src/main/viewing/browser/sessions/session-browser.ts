import type { OpenedWebPage, WebPage } from "@riziro/desktop";
import type { BrowserPageProjection, BrowserTraceEntry } from "@riziro/shared/messages";
import { isSelectionReport, selectionOfReport } from "@riziro/shared/preview";
import type { PagePorts } from "../page/page-ports";
import { createLedger, type TraceAction } from "./ledger";
import { createTab, emptyPage, type BrowserTab, type TabListener, type TabOptions } from "./tab";

/** Whose browser it is, and whose logins it has. */
interface SessionOptions {
  sessionId: string;
  profile: string;
}

interface SessionListener extends Pick<TabListener, "changed" | "pageChanged"> {
  /** A page of the tab is there that has loaded nothing yet. */
  pageBegun(tab: BrowserTab, page: WebPage): void;
  /** The page around a file tells what is selected in it. Undefined when nobody can read that. */
  selected(tab: BrowserTab, text: string | undefined): void;
  asks: TabListener["asks"];
  /** The person works in the window that shows the session. */
  isLookedAt(): boolean;
}

/** The pages of one agent session, which the person and the agent share. */
export interface SessionBrowser {
  readonly sessionId: string;
  readonly tabs: ReadonlyMap<string, BrowserTab>;
  readonly activeTabId: string | null;
  /** The one that the agent works in. */
  readonly agentTabId: string | null;
  /** Who the agent works for: the person, or something that started it. */
  executionSource: "user" | "agent";
  /** The person has opened a page or gone somewhere with it. */
  isUsedByPerson: boolean;
  addTab(options: TabOptions): BrowserTab;
  /** The page that the person sees. */
  show(tab: BrowserTab): void;
  /** The named one, or the one in front. */
  shownTab(tabId?: string): BrowserTab;
  /** The named one, or the one that the agent works in. */
  agentTab(tabId?: string): BrowserTab;
  giveToAgent(tab: BrowserTab): void;
  closeTab(tabId: string): void;
  trace(tab: BrowserTab, action: TraceAction, summary: string, status?: BrowserTraceEntry["status"]): void;
  /** Ends at once whatever the agent does here. */
  stopAgent(): void;
  projection(tabId?: string): BrowserPageProjection;
  close(): void;
}

export function createSessionBrowser(
  { sessionId, profile }: SessionOptions,
  pages: PagePorts,
  listener: SessionListener,
): SessionBrowser {
  const tabs = new Map<string, BrowserTab>();
  const ledger = createLedger();
  /** Latest in front first. */
  let shown: string[] = [];
  let agentTabId: string | null = null;

  function show(tab: BrowserTab): void {
    if (shown[0] === tab.tabId) return;
    shown = [tab.tabId, ...shown.filter((id) => id !== tab.tabId)];
    listener.changed();
  }

  /** A link that wants a page of its own. It comes to the front only when the person has clicked it. */
  async function openBeside(opener: BrowserTab, opened: OpenedWebPage): Promise<void> {
    if (isSelectionReport(opened.address)) {
      opened.page.close();
      return listener.selected(opener, selectionOfReport(opened.address));
    }
    const isInFront = () =>
      !opener.isOperated &&
      opener.tabId === shown[0] &&
      opener.state.visible &&
      tabs.has(opener.tabId) &&
      listener.isLookedAt();
    const wasInFront = isInFront();
    try {
      if (opened.address && opened.address !== "about:blank") await pages.checkAddress(opened.address);
    } catch {
      opened.page.close();
      return session.trace(opener, "navigate", "已阻止不安全或不受支持的新窗口链接", "failed");
    }
    if (!tabs.has(opener.tabId)) return opened.page.close();
    const isPersons = wasInFront && isInFront();
    const tab = session.addTab({ openedByAgent: !isPersons, opened });
    if (isPersons && !opened.isBehind) show(tab);
  }

  const session: SessionBrowser = {
    sessionId,
    tabs,
    get activeTabId() {
      return shown[0] ?? null;
    },
    get agentTabId() {
      return agentTabId;
    },
    executionSource: "user",
    isUsedByPerson: false,
    addTab(options) {
      const tab: BrowserTab = createTab(
        options,
        { ...pages, profile },
        {
          changed: listener.changed,
          pageChanged: listener.pageChanged,
          pageBegun: (page) => listener.pageBegun(tab, page),
          opened: (page) => void openBeside(tab, page),
          left: () => session.closeTab(tab.tabId),
          // What the person does in pages of their own they see.
          asks: async (question, signal) =>
            tab.isOperated || tab.tabId === agentTabId ? listener.asks(question, signal) : undefined,
        },
      );
      tabs.set(tab.tabId, tab);
      if (!shown[0]) show(tab);
      // What fails shows in the tab.
      tab.livePage().catch(() => {});
      listener.changed();
      return tab;
    },
    show,
    shownTab(tabId = shown[0]) {
      const tab = tabs.get(tabId ?? "");
      if (!tab) throw new Error(`浏览器标签不存在: ${tabId ?? ""}`);
      return tab;
    },
    agentTab(tabId = agentTabId ?? undefined) {
      if (!tabId) {
        throw new Error(
          "Agent 工作标签已被关闭。请先使用 BrowserNewTab 新建工作标签，或用 BrowserSelectTab 显式选择已有标签。",
        );
      }
      return session.shownTab(tabId);
    },
    giveToAgent(tab) {
      agentTabId = tab.tabId;
      listener.changed();
    },
    closeTab(tabId) {
      tabs.get(tabId)?.close();
      tabs.delete(tabId);
      shown = shown.filter((id) => id !== tabId);
      const [next] = [...tabs.keys()].slice(-1);
      if (shown.length === 0 && next) shown = [next];
      if (agentTabId === tabId) agentTabId = null;
      listener.pageChanged();
      listener.changed();
    },
    trace(tab, action, summary, status = "verified") {
      const domain = tab.state.localFile ? null : URL.parse(tab.state.url)?.host || null;
      ledger.add({ action, summary, status, tabId: tab.tabId, domain, executionSource: session.executionSource });
      listener.changed();
    },
    stopAgent() {
      const own = tabs.get(agentTabId ?? "");
      for (const tab of tabs.values()) if (tab === own || tab.isOperated) tab.stop("浏览器操作已停止。");
      if (own) session.trace(own, "tab", "Agent 已停止浏览器操作；已发送指令的结果未知，请重新观察页面。", "unknown");
    },
    projection(tabId) {
      const trace = ledger.latest();
      const activity = trace.at(-1);
      return {
        ...(tabs.get(tabId ?? shown[0] ?? "")?.state ?? emptyPage),
        sessionId,
        executionSource: session.executionSource,
        activeTabId: shown[0] ?? null,
        agentTabId,
        tabs: [...tabs.values()].map(({ state }) => state),
        trace,
        ...(activity && { activity }),
      };
    },
    close() {
      for (const tab of tabs.values()) tab.close();
      tabs.clear();
      [shown, agentTabId] = [[], null];
    },
  };
  return session;
}
