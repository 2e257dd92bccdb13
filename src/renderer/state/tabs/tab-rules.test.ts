/*
 * Pins down how a list of tabs changes when tabs are opened, closed, restored or renamed. Most
 * cases write a tab bar as a string of one-character ids: `tabsOf` makes records from it and
 * `lettersOf` turns the result back, so that one string comparison covers order, duplicates and
 * losses. The tests pass plain lists in and look at what is returned, without a store. Some also
 * compare with `toBe`, because a call that changes nothing has to hand back the very same list.
 */
import type { ConversationMeta } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { closeTabs } from "./close-tabs";
import { openTab } from "./open-tab";
import { restoreTabs, withCurrentTitles } from "./restore-tabs";
import { scratchTab, type TabRecord } from "./tab-record";

/** "~" is the scratch tab, every letter a chat tab. */
const tabsOf = (letters: string): TabRecord[] =>
  [...letters].map((id) => (id === "~" ? scratchTab : { id, type: "chat", sessionId: id, title: id }));
const lettersOf = (tabs: readonly TabRecord[]) => tabs.map(({ id }) => (id === scratchTab.id ? "~" : id)).join("");
/**
 * The upper-case title differs from the one `tabsOf` gives, so a test can tell whose title a tab
 * carries. Only `id` and `title` are filled in; the cast hides the rest.
 */
const conversationsOf = (letters: string) =>
  [...letters].map((id) => ({ id, title: id.toUpperCase() }) as ConversationMeta);

test("a conversation has one tab, which keeps its place and title", () => {
  const before = tabsOf("~ab");
  const again = openTab(before, { type: "chat", sessionId: "a", title: "anew" });
  expect(again).toEqual({ tabs: before, activeTabId: "a" });
  // `toEqual` above would accept a copy; callers that compare lists by identity need this one.
  expect(again.tabs).toBe(before);
  expect(lettersOf(openTab(before, { type: "chat", sessionId: "c", title: "c" }).tabs)).toBe("~abc");
  expect(lettersOf(openTab(tabsOf("a"), { type: "scratch" }).tabs)).toBe("~a");
});

test("work tabs stand behind their session's tab, and go with it", () => {
  const agents: TabRecord[] = ["a", "b"].map((id) => ({ id, type: "agent", sessionId: id, title: id }));
  const preview = (sessionId: string, filePath: string) =>
    ({ type: "preview", sessionId, filePath, title: filePath }) as const;
  let opened = openTab([scratchTab, ...agents], preview("a", "1"));
  opened = openTab(opened.tabs, { type: "terminal", sessionId: "a", terminalId: "t", title: "bash" });
  // No tab of session "c" is open yet, so its agent tab is added along with the preview, under a
  // general title.
  opened = openTab(opened.tabs, preview("c", "1"));
  const titles = (tabs: readonly TabRecord[]) => tabs.map(({ title }) => title).join();
  expect(titles(opened.tabs)).toBe("草稿纸,a,1,bash,b,Agent 会话,1");
  expect(openTab(opened.tabs, preview("a", "1")).tabs).toBe(opened.tabs);

  const previewOfA = opened.tabs[2]!.id;
  const backToSession = closeTabs(opened.tabs, previewOfA, [previewOfA], [previewOfA, "a", "b"]);
  expect(backToSession.activeTabId).toBe("a");
  // Only "a" is named, but its preview and terminal close too. The preview of "c" then leads the
  // keys that are left, and still "b" comes to the front.
  const withoutA = closeTabs(opened.tabs, previewOfA, ["a"], [previewOfA, "a", opened.activeTabId, "b"]);
  expect(titles(withoutA.tabs)).toBe("草稿纸,b,Agent 会话,1");
  expect(withoutA).toMatchObject({ activeTabId: "b", mru: [opened.activeTabId, "b"] });
});

// `mru` lists the last used first. With "~abcd", closing "bc" and "bcda", the keys b and c are
// passed over and d is next. When no key helps, position decides: b stood at index 2 of "~abc",
// where "~ac" has c.
test.each([
  { tabs: "~abc", active: "b", close: "b", mru: "bca", left: "~ac", next: "c", why: "the one used before" },
  { tabs: "~abc", active: "b", close: "b", mru: "b", left: "~ac", next: "c", why: "the one in its place" },
  { tabs: "~abc", active: "c", close: "c", mru: "c", left: "~ab", next: "b", why: "the last one" },
  {
    tabs: "a~b",
    active: "a",
    close: "a",
    mru: "a~",
    left: "~b",
    next: "b",
    why: "a conversation before the scratch tab",
  },
  {
    tabs: "~a",
    active: "a",
    close: "a",
    mru: "a",
    left: "~",
    next: "~",
    why: "the scratch tab when nothing else is left",
  },
  { tabs: "a", active: "a", close: "a", mru: "a", left: "", next: null, why: "nothing" },
  {
    tabs: "~abc",
    active: "a",
    close: "bc",
    mru: "cba",
    left: "~a",
    next: "a",
    why: "the active one when others close",
  },
  { tabs: "~abcd", active: "b", close: "bc", mru: "bcda", left: "~ad", next: "d", why: "none that closes too" },
  { tabs: "~ab", active: "a", close: "~x", mru: "a", left: "~ab", next: "a", why: "what was, when nothing can close" },
])("$close of $tabs closes: $why is next", ({ tabs, active, close, mru, left, next }) => {
  const before = tabsOf(tabs);
  // Goes through `tabsOf` so that "~" becomes the scratch tab's real id. For chat and scratch tabs
  // the id equals the session id, so the result also serves as `mru` keys.
  const idsOf = (letters: string) => tabsOf(letters).map(({ id }) => id);
  const after = closeTabs(before, active, idsOf(close), idsOf(mru));
  expect(lettersOf(after.tabs)).toBe(left);
  expect(after.activeTabId).toBe(next && idsOf(next)[0]);
  expect(after.mru.filter((key) => after.closedTabs.some(({ id }) => id === key))).toEqual([]);
  if (after.closedTabs.length === 0) expect(after.tabs).toBe(before);
});

// Only a, b and c have conversations here, so a saved "x" counts as deleted. Tabs opened in the
// meantime follow the saved ones, and their active tab wins: "~a" with "cb" gives "~acb" and c.
test.each([
  {
    saved: { tabs: tabsOf("~ab"), activeTabId: "b" },
    opened: "",
    tabs: "~ab",
    active: "b",
    why: "all are back in order",
  },
  { saved: { tabs: tabsOf("xab"), activeTabId: "x" }, opened: "", tabs: "~ab", active: null, why: "one was deleted" },
  {
    saved: { tabs: tabsOf("~a"), activeTabId: "a" },
    opened: "cb",
    tabs: "~acb",
    active: "c",
    why: "the user was faster",
  },
  { saved: { tabs: tabsOf("aa") }, opened: "", tabs: "~a", active: null, why: "one is saved twice" },
  {
    saved: { tabs: [null, 1, { type: "chat", sessionId: 7 }, { type: "terminal", sessionId: "a" }] },
    opened: "",
    tabs: "~",
    active: null,
    why: "they make no sense",
  },
  { saved: undefined, opened: "", tabs: "~", active: null, why: "none were saved" },
])("saved tabs come back when $why", ({ saved, opened, tabs, active }) => {
  const present = { tabs: tabsOf(opened), activeTabId: opened[0] ?? null };
  const restored = restoreTabs(saved, present, conversationsOf("abc"));
  expect(lettersOf(restored.tabs)).toBe(tabs);
  expect(restored.activeTabId).toBe(active);
});

test("tabs follow the titles of their conversations", () => {
  const tabs = tabsOf("~ax");
  // Neither "x" nor the scratch tab has a conversation in this list, so both keep their titles.
  const renamed = withCurrentTitles(tabs, conversationsOf("a"));
  expect(renamed.map(({ title }) => title)).toEqual([scratchTab.title, "A", "x"]);
  expect(withCurrentTitles(renamed, conversationsOf("a"))).toBe(renamed);
});

test("conversations that stood side by side do so again, when both are there", () => {
  const pair = (one: string, other: string) => ({ leftTabId: one, rightTabId: other, focusedTabId: one });
  // Only the first pair can return: b is already taken by it, x has no conversation, c cannot
  // stand beside itself, and 1 is no pair at all.
  const saved = { tabs: tabsOf("~abcx"), groups: [pair("a", "b"), pair("b", "c"), pair("c", "x"), pair("c", "c"), 1] };
  expect(restoreTabs(saved, { tabs: [], activeTabId: null }, conversationsOf("abc")).groups).toEqual([pair("a", "b")]);
});
