/*
 * Runs closeWhenAgreed and closeTabsOf together on a jotai store, with the desktop API and
 * CSS.escape replaced. Every test starts with the agent session "s", its pages "a" and "b", and
 * the chat "c". What has happened is read from the titles left in the tabs and from host.closed.
 */
import type { BrowserTabState } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { agentStateOf, followedSessionIdsAtom } from "../agents/session-state";
import { browserSessionStatesAtom } from "../browser/browser-states";
import { applyBrowserSessionState, followPages } from "../browser/browser-tabs";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { closeTabsOf } from "./close-tabs-of";
import { closeWhenAgreed } from "./close-when-agreed";

const host = vi.hoisted(() => ({ closed: [] as string[], staying: "" }));
vi.mock("../../lib/desktop-api", () => ({
  desktopAPI: {
    // A page that stays answers false and is not recorded. For the others push returns the new
    // length, which is above zero, so the answer is true.
    closeAgentBrowserTab: async ({ tabId }: { tabId: string }) => tabId !== host.staying && host.closed.push(tabId) > 0,
  },
}));
vi.stubGlobal("CSS", { escape: (text: string) => text.replaceAll(/[^\w-]/g, "\\$&") });

let store: ReturnType<typeof createStore>;
beforeEach(() => {
  Object.assign(host, { closed: [], staying: "" });
  store = createStore();
  // A jotai subscriber hears only of later changes, so this stands before the pages are applied
  // below.
  store.sub(browserSessionStatesAtom, () => followPages(store));
  const { tabs } = openTab([], { type: "agent", sessionId: "s", title: "会话" });
  store.set(tabsAtom, openTab(tabs, { type: "chat", sessionId: "c", title: "对话" }).tabs);
  // The person has opened "a", and the agent "b".
  const pages = ["a", "b"].map((tabId) => ({ tabId, title: tabId, openedByAgent: tabId === "b" }) as BrowserTabState);
  applyBrowserSessionState(store, { sessionId: "s", activeTabId: "a", agentTabId: "b", tabs: pages, trace: [] });
});

async function close(...tabIds: string[]): Promise<string[]> {
  closeWhenAgreed(store, tabIds, (agreed) => closeTabsOf(store, agreed));
  // closeWhenAgreed returns nothing to wait for, and pages close through promises: without the
  // pause the tabs would be read too early.
  await new Promise((resolve) => setTimeout(resolve, 10));
  return store.get(tabsAtom).map(({ title }) => title);
}

// "a" refuses first, so "s" is held back and only "c" goes on to closeTabsOf, while "b" has closed
// already.
test("a session takes its pages along, and stays open with one that asks whether it may go", async () => {
  host.staying = "a";
  expect(await close("s", "c")).toEqual(["草稿纸", "会话", "a"]);
  host.staying = "";
  expect(await close("s")).toEqual(["草稿纸"]);
  expect(host.closed).toEqual(["b", "a"]);
});

test("an agent at work keeps its pages when the tab of its session closes", async () => {
  store.set(followedSessionIdsAtom, ["s"]);
  store.set(agentStateOf("s").isActive, true);
  // The tab of "b" leaves the window too, but its page is not closed: only "a" reaches the host.
  expect(await close("s")).toEqual(["草稿纸", "对话"]);
  expect(host.closed).toEqual(["a"]);
});
