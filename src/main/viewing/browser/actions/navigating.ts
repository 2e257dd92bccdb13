/*
 * Opens addresses, moves through a tab's history, and lists, adds, selects and closes the tabs of
 * a session. Loading and history steps run inside the shared work function, while choosing or
 * closing a tab acts on the session directly. A new tab with an address is given to the agent
 * first and then takes the same path as any other navigation. Adding or selecting a tab makes it
 * the one the agent works in.
 */
import { OperationAbortedError } from "../page/limits";
import type { BrowserTab } from "../sessions/tab";
import { resultOf, type ActionPorts, type Target, type DoWork } from "./work";

/** Where the agent goes, and which of the session's pages it works in. */
export function navigating(ports: ActionPorts, work: DoWork) {
  async function navigate(target: Target, address: string) {
    const session = ports.session();
    ports.assertRiskAcknowledged();
    const tab = session.agentTab(target.tabId);
    // Consent and address are settled before the work begins, so a refusal here throws without a
    // trace. Only the host is traced, which keeps paths and queries out of it.
    const checked = await ports.checkAddress(address);
    const { host } = new URL(checked);
    try {
      return await work({ ...target, tabId: tab.tabId }, async ({ page, signal }) => {
        session.trace(tab, "navigate", `正在打开 ${host}`, "dispatched");
        await tab.load(page, checked, signal);
        await tab.loaded(signal);
        session.trace(tab, "navigate", `已打开 ${host}`);
        return resultOf(tab);
      });
    } catch (error) {
      // A stopped load may still have reached the site, so it is unknown rather than failed.
      const isStopped = error instanceof OperationAbortedError;
      const [summary, status] = isStopped
        ? ([`打开 ${host} 已停止，结果未知`, "unknown"] as const)
        : ([`无法打开 ${host}`, "failed"] as const);
      session.trace(tab, "navigate", summary, status);
      throw error;
    }
  }

  // -1 goes back, 1 goes forward and 0 loads the same entry again; the summary is fixed when the
  // method is made.
  const moveInHistory = (step: -1 | 0 | 1, summary: string) => (target: Target) =>
    work(target, async ({ tab, page, session, signal }) => {
      await tab.go(page, step, signal);
      await tab.loaded(signal);
      session.trace(tab, "navigate", summary, "dispatched");
      return resultOf(tab);
    });

  return {
    navigate,
    goBack: moveInHistory(-1, "Agent 后退页面"),
    goForward: moveInHistory(1, "Agent 前进页面"),
    reload: moveInHistory(0, "Agent 刷新页面"),

    listTabs() {
      const { sessionId, activeTabId, agentTabId, tabs } = ports.session();
      return { sessionId, exists: tabs.size > 0, activeTabId, agentTabId, tabs: [...tabs.values()].map(tabEntry) };
    },
    async newTab({ signal }: Target, url?: string) {
      const session = ports.session();
      ports.assertRiskAcknowledged();
      // Checked before the tab exists, so that a refused address leaves no empty tab behind. A
      // blank address skips this and opens a tab without loading anything.
      if (url?.trim()) await ports.checkAddress(url);
      const tab = session.addTab({ openedByAgent: true });
      session.giveToAgent(tab);
      session.trace(tab, "tab", `Agent 新建后台工作标签 ${tab.tabId}`);
      return url?.trim() ? navigate({ tabId: tab.tabId, signal }, url) : resultOf(tab);
    },
    selectTab(tabId: string) {
      const session = ports.session();
      const tab = session.shownTab(tabId);
      session.giveToAgent(tab);
      session.trace(tab, "tab", `改用标签页${named(tab)}`);
      return resultOf(tab);
    },
    async closeTab({ signal }: Target, tabId: string) {
      const session = ports.session();
      const tab = session.shownTab(tabId);
      await tab.isFree(signal);
      const { live } = tab;
      // What agents alone have written there is theirs.
      const isPersons = live !== undefined && live.web.usedAt > -Infinity;
      // They may have answered before we have noticed the question.
      const stays = live?.dialogs.stays;
      // Only a page that the person has used can hold up closing with its question. The tab is
      // closed once this wait ends without an error.
      if (isPersons && (await tab.asksBeforeClosing())) await live.answered(signal, stays);
      session.trace(tab, "tab", `关闭标签页${named(tab)}`);
      session.closeTab(tabId);
      return { tabId, closed: true };
    },
  };
}

/**
 * A page without a title adds nothing, rather than a pair of empty quotes.
 */
const named = ({ state: { title } }: BrowserTab) => (title ? `“${title}”` : "");

/**
 * The agent gets the tab's state without its search and dialog entries.
 */
const tabEntry = ({ state: { find: _find, dialog: _dialog, ...entry } }: BrowserTab) => entry;
