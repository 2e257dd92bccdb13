/*
 * Checks how tabs follow the pages that the host reports, using a real jotai store and no mocked
 * host. Each test starts with one open agent session, "s", and `tell` plays the host by applying a
 * state whose page ids are single letters. The tests then read back tabs, surfaces and split
 * groups. They cover titles, pages that open others, closed pages, sessions without tabs and the
 * labels of audible pages.
 */
import type { BrowserTabState } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { beforeEach, expect, test, vi } from "vitest";
import { markActiveTab } from "../sessions/activate-tab";
import { openTab } from "../tabs/open-tab";
import { activeTabIdAtom, tabsAtom } from "../tabs/tab-atoms";
import { roomWidthAtom, shownTabIdsAtom, splitGroupsAtom } from "../tabs/work-surfaces";
import { listAudiblePages } from "./audible-pages";
import { browserSessionStatesAtom, closedPagesAtom } from "./browser-states";
import { applyBrowserSessionState, followPages } from "./browser-tabs";

// A small substitute that puts a backslash before whatever is not a word character or hyphen:
// "a:b" becomes "a\:b".
vi.stubGlobal("CSS", { escape: (text: string) => text.replaceAll(/[^\w-]/g, "\\$&") });

let store: ReturnType<typeof createStore>;
beforeEach(() => {
  store = createStore();
  store.set(roomWidthAtom, 2000);
  const opened = openTab([], { type: "agent", sessionId: "s", title: "会话" });
  store.set(tabsAtom, opened.tabs);
  markActiveTab(store, opened.tabs.at(-1)!);
});

/** A page for every letter; the host has the first of `front` in front. */
function tell(letters: string, front: string | null = letters[0] ?? null, title = ""): void {
  // `tell("ab", "b")` reports pages a and b with b in front. Without a second argument the first
  // letter is in front, and with no letters nothing is.
  const tabs = [...letters].map((tabId) => ({ tabId, title }) as BrowserTabState);
  applyBrowserSessionState(store, { sessionId: "s", activeTabId: front, agentTabId: null, tabs, trace: [] });
}
const pages = () =>
  store
    .get(tabsAtom)
    .map(({ browserTabId }) => browserTabId)
    .join("");
const tabOf = (page: string) => store.get(tabsAtom).find(({ browserTabId }) => browserTabId === page)!;

test("tabs follow the pages of a session", () => {
  tell("ab");
  expect(pages()).toBe("ab");
  // The page has no title yet, so the tab gets the placeholder.
  expect(tabOf("a")).toMatchObject({ title: "新建标签页", workSurface: "right" });
  tell("ab", "a", "花店");
  const before = store.get(tabsAtom);
  expect(tabOf("a").title).toBe("花店");
  tell("ab", "a", "花店");
  // `toBe` asks for the very same array: an unchanged report must not give subscribers of
  // `tabsAtom` a new list.
  expect(store.get(tabsAtom)).toBe(before);
  tell("");
  expect(pages()).toBe("");
  // The told state of "s" remains, but the derived atom leaves out sessions without pages.
  expect(store.get(browserSessionStatesAtom).has("s")).toBe(false);
});

test("a page that opens another one gives it its place", () => {
  tell("a");
  markActiveTab(store, tabOf("a"));
  tell("ab", "b");
  expect(store.get(shownTabIdsAtom)).toEqual(["s", tabOf("b").id]);
  // Whoever looks at an older page again is not taken away from it.
  markActiveTab(store, tabOf("a"));
  tell("ab", "a");
  // Page b was already in the previous state, so its coming to the front does not count as newly
  // opened, and a stays in view.
  tell("ab", "b");
  expect(store.get(shownTabIdsAtom)).toContain(tabOf("a").id);
});

test("on the main surface a new page takes the place in the pair", () => {
  tell("a");
  // Pages get their tabs on the right surface, so this one is put on the main surface by hand.
  store.set(tabsAtom, (tabs) => tabs.map((tab) => (tab.browserTabId ? { ...tab, workSurface: "main" } : tab)));
  const { id } = tabOf("a");
  store.set(splitGroupsAtom, [{ leftTabId: "s", rightTabId: id, focusedTabId: id }]);
  markActiveTab(store, tabOf("a"));
  tell("ab", "b");
  const successor = tabOf("b").id;
  expect(store.get(splitGroupsAtom)).toEqual([{ leftTabId: "s", rightTabId: successor, focusedTabId: successor }]);
  expect(store.get(activeTabIdAtom)).toBe(successor);
  // Page b was the focused half of the pair. When it goes, the session's own tab becomes the
  // active one.
  tell("a");
  expect(store.get(activeTabIdAtom)).toBe("s");
});

test("what the person has closed does not come back, unless the host could not close it", () => {
  tell("ab");
  store.set(closedPagesAtom, new Set(["a"]));
  tell("ab");
  expect(pages()).toBe("b");
  store.set(closedPagesAtom, new Set<string>());
  // Nothing in this test subscribes to the atoms as `BrowserListeners` does, so the sync is run by
  // hand after the closed set is emptied.
  followPages(store);
  // Page a gets a new tab while b has kept its own, so the order of the two is left open here.
  expect([...pages()].sort().join("")).toBe("ab");
});

test("pages of a session that is not open here have no tabs", () => {
  store.set(tabsAtom, []);
  tell("a");
  expect(store.get(tabsAtom)).toEqual([]);
});

test("pages that can be heard are named with their session, unless their tabs are seen", () => {
  tell("ab", "a", "花店");
  const states = new Map([["s", { tabs: [{ tabId: "a", audible: true } as BrowserTabState] }]]);
  const tabs = store.get(tabsAtom);
  const named = (title: string) => tabs.map((tab) => (tab.type === "agent" ? { ...tab, title } : tab));
  const labels = (title: string) => listAudiblePages(named(title), [], states).map(({ label }) => label);
  expect(labels("买花")).toEqual(["花店（买花）"]);
  expect(labels("")).toEqual(["花店（s）"]);
  // The same tab object is passed as visible, which takes it off the list.
  expect(listAudiblePages(tabs, [tabOf("a")], states)).toEqual([]);
});
