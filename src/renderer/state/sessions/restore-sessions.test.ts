/*
 * Runs restoreSessions against a host made of plain variables and follows the tabs through start,
 * change, closing, reload and a turn to another Core. Saved tabs live in host.settings, so they
 * outlast a store, and the tests read them back with savedTitles. host.push and host.change hold
 * the callbacks that restoreSessions registers, and calling them plays the part of other windows.
 * startWindow has to run before either is used.
 */
import type { ConversationMeta, DesktopApi } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { notePlace } from "../../lib/hands";
import { chosenWorkspaceIdAtom } from "../agents/workspaces";
import { coreTargetStateAtom, type Store } from "../core-target/core-target-atoms";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { closeTabsOf } from "./close-tabs-of";
import { openHere } from "./open-session";
import { restoreSessions } from "./restore-sessions";
import { conversationsAtom, sessionRefreshTriggerAtom, sessionRestoreStatusAtom } from "./session-atoms";

const host = vi.hoisted(() => ({
  settings: {} as Record<string, unknown>,
  conversations: [] as ConversationMeta[],
  isPrimary: true,
  push: (() => {}) as Parameters<DesktopApi["onAgentStreamEvent"]>[0],
  change: (() => {}) as Parameters<DesktopApi["onConversationChanged"]>[0],
}));
vi.mock("../../lib/desktop-api", () => ({
  desktopAPI: {
    listConversations: vi.fn(async () => host.conversations),
    getSettings: async () => host.settings,
    updateSettings: async (update: object) => Object.assign(host.settings, update),
    // Writes before it returns, unlike updateSettings, whose caller gets a promise.
    updateSettingsSync: (update: object) => Boolean(Object.assign(host.settings, update)),
    getWindowBootstrap: async () => ({ isPrimary: host.isPrimary, windowId: "w", openWindows: [], initialTab: null }),
    onAgentStreamEvent: (callback: typeof host.push) => {
      host.push = callback;
      return () => {};
    },
    onConversationChanged: (callback: typeof host.change) => {
      host.change = callback;
      return () => {};
    },
  },
}));
const { desktopAPI } = await import("../../lib/desktop-api");

const local = { id: "local", name: "Desktop", kind: "local", status: "connected", executionOwner: "legacy" } as const;
const conversation = (id: string, title = id) => ({ id, title }) as ConversationMeta;
/**
 * Each letter becomes one chat tab, and the first is active: "ba" gives the tabs b and a, with b
 * in front.
 */
const savedTabs = (ids: string) => ({
  tabs: [...ids].map((id) => ({ id, type: "chat", sessionId: id, title: id })),
  activeTabId: ids[0]!,
});
const titles = (store: Store) =>
  store
    .get(tabsAtom)
    .map(({ title }) => title)
    .join(" ");
const savedTitles = (core = "local") =>
  (host.settings.coreTabStates as Record<string, ReturnType<typeof savedTabs>>)[core]?.tabs.map(({ title }) => title);

let end = () => {};
async function startWindow(store = createStore()): Promise<Store> {
  end = restoreSessions(store);
  store.set(coreTargetStateAtom, { currentId: "local", generation: 0, targets: [local] });
  // Waits for the end of loading, not for success, so a start that fails returns as well and can
  // be examined.
  await vi.waitFor(() => expect(store.get(sessionRestoreStatusAtom)).not.toBe("loading"));
  return store;
}

beforeEach(() => {
  // The saved order b, a differs from that of the conversations, so a restored "b a" can only come
  // from the saved tabs.
  host.settings = { coreTabStates: { local: savedTabs("ba"), "core:far": savedTabs("f") } };
  host.conversations = ["a", "b", "c"].map((id) => conversation(id));
  host.isPrimary = true;
});
afterEach(() => {
  // Releases the window started last. A test that ends one itself has to start another or let this
  // run a second time.
  end();
  vi.useRealTimers();
});

test("a change of the tabs is saved before 200 ms have passed, however fast others follow", async () => {
  const store = await startWindow();
  expect(titles(store)).toBe("草稿纸 b a");
  vi.useFakeTimers();
  openHere(store, { type: "chat", sessionId: "c", title: "c" }, notePlace());
  await vi.advanceTimersByTimeAsync(60);
  closeTabsOf(store, ["a"]);
  // Now 259 ms have passed since the first change and 199 since the second. A delay of 200 ms that
  // began anew with each change would not have saved anything yet.
  await vi.advanceTimersByTimeAsync(199);
  expect(savedTitles()).toEqual(["草稿纸", "b", "c"]);
  expect(savedTitles("core:far")).toEqual(["f"]);
});

test("what has not been saved yet is saved when the window closes", async () => {
  const store = await startWindow();
  closeTabsOf(store, ["a"]);
  window.dispatchEvent(new Event("riziro:closing"));
  // Read without waiting after the event, so only a save that is finished before dispatchEvent
  // returns can pass.
  expect(savedTitles()).toEqual(["草稿纸", "b"]);
});

test("a window beside the main one has tabs of its own and leaves the saved ones alone", async () => {
  host.isPrimary = false;
  const store = await startWindow();
  expect(titles(store)).toBe("草稿纸");
  openHere(store, { type: "chat", sessionId: "c", title: "c" }, notePlace());
  window.dispatchEvent(new Event("riziro:closing"));
  // Still the two tabs from beforeEach. A save from this window would have put 草稿纸 and "c" there.
  expect(savedTitles()).toEqual(["b", "a"]);
});

test.each([true, false])("each Core has its tabs and its workspace, main window: %s", async (isPrimary) => {
  const address = { baseUrl: "", endpoints: [], selectedEndpointId: "" };
  // The id "r" differs from the coreId "far", and the tabs are saved under "core:far": they are
  // found by the coreId.
  const far = { id: "r", name: "far", kind: "remote", coreId: "far", status: "connected", ...address } as const;
  host.isPrimary = isPrimary;
  const store = await startWindow();
  openHere(store, { type: "chat", sessionId: "c", title: "c" }, notePlace());
  store.set(chosenWorkspaceIdAtom, "w2");
  // Includes "c" in both runs, so the second window too must get back a tab that is not among the
  // saved ones.
  const before = titles(store);
  async function turnTo(currentId: string, generation: number): Promise<void> {
    store.set(coreTargetStateAtom, { currentId, generation, targets: [local, far] });
    await vi.waitFor(() => expect(store.get(sessionRestoreStatusAtom)).toBe("ready"));
  }
  // An earlier version has saved it without its Core.
  host.conversations = [conversation("core-chat:far:f", "f")];
  await turnTo("r", 1);
  // The workspace chosen on the first Core is not carried over. Only the main window takes up the
  // saved "f".
  expect([titles(store), store.get(chosenWorkspaceIdAtom)]).toEqual([isPrimary ? "草稿纸 f" : "草稿纸", null]);
  host.conversations = ["a", "b", "c"].map((id) => conversation(id));
  await turnTo("local", 2);
  expect([titles(store), store.get(chosenWorkspaceIdAtom)]).toEqual([before, "w2"]);
});

test("tabs follow what other windows do with their conversations", async () => {
  const store = await startWindow();
  // Forgets the reading at the start, so that the counts below cover only what the changes cause.
  vi.mocked(desktopAPI.listConversations).mockClear();
  host.conversations = [conversation("b", "renamed")];
  host.push({
    sessionId: "",
    payload: { kind: "catalog_invalidation", catalog: "conversations", workspaceSlug: null, revision: 1 },
  });
  // Arrives straight after the invalidation, before the list asked for there can have been
  // answered.
  host.change({ deletedId: "a" });
  await vi.waitFor(() => expect(titles(store)).toBe("草稿纸 renamed"));
  expect(desktopAPI.listConversations).toHaveBeenCalledTimes(2); // the first answer may be older than the deletion

  host.change({ conversation: { ...conversation("b", "again"), updatedAt: 2 } });
  host.change({ conversation: { ...conversation("c"), updatedAt: 3 } });
  // "c" has no tab and gets none by changing; only the open "b" takes its new title.
  expect(titles(store)).toBe("草稿纸 again");
  // The conversation changed last comes first: "c" with 3 stands before "b" with 2.
  expect(store.get(conversationsAtom).map(({ id }) => id)).toEqual(["c", "b"]);
  host.change({ deletedId: "b" });
  expect(titles(store)).toBe("草稿纸");
  // Changes that carry their conversation, and this deletion, are applied without reading the list
  // again.
  expect(desktopAPI.listConversations).toHaveBeenCalledTimes(2);
});

test("lists that cannot be read are an error until they are read again, and the saved tabs stay", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.mocked(desktopAPI.listConversations).mockRejectedValueOnce(new Error("unreadable"));
  const store = await startWindow();
  expect(store.get(sessionRestoreStatusAtom)).toBe("error");
  // Changes the tabs while the lists are missing. If this were saved, "b a" could not come back
  // below.
  store.set(tabsAtom, (tabs) => openTab(tabs, { type: "scratch" }).tabs);
  store.set(sessionRefreshTriggerAtom, (count) => count + 1);
  expect(store.get(sessionRestoreStatusAtom)).toBe("loading");
  await vi.waitFor(() => expect(titles(store)).toBe("草稿纸 b a"));
});

test("every Core has its own tabs", async () => {
  const store = await startWindow();
  const far = { ...local, id: "far", kind: "remote", coreId: "far" } as never;
  host.conversations = [conversation("f")];
  store.set(coreTargetStateAtom, { currentId: "far", generation: 1, targets: [local, far] });
  // Checked at once after the turn: the former Core's conversations are gone before the new list
  // has arrived.
  expect(store.get(conversationsAtom)).toEqual([]);
  await vi.waitFor(() => expect(titles(store)).toBe("草稿纸 f"));

  host.conversations = [conversation("a"), conversation("b")];
  store.set(coreTargetStateAtom, { currentId: "local", generation: 2, targets: [local, far] });
  await vi.waitFor(() => expect(titles(store)).toBe("草稿纸 b a"));
});

// The tutorial tab has no conversation that could be missing, so it is restored with the others.
test("a reload takes no tab without a conversation, nor one that was opened before the conversations were there", async () => {
  const before = await startWindow();
  before.set(tabsAtom, (tabs) => openTab(tabs, { type: "tutorial" }).tabs);
  end();
  // Holds nothing of the earlier store, so 使用教程 has to come from what was saved. 看板 is opened
  // before the start and ends up behind the restored tabs.
  const store = createStore();
  store.set(tabsAtom, openTab([], { type: "plugin", pluginId: "p", pluginPageId: "1", title: "看板" }).tabs);
  expect(titles(await startWindow(store))).toBe("草稿纸 b a 使用教程 看板");
});
