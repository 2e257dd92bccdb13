/*
 * Checks that a late answer from the host does not move the keyboard focus. The page's state
 * arrives first, as an event, and puts the focus in the page. The person then stays there or goes
 * to the composer, and only after that does the pending call resolve.
 */
import type { BrowserTabState } from "@riziro/shared/messages";
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";
import { markActiveTab } from "../sessions/activate-tab";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { browserTabIdFor } from "../tabs/tab-record";
import { roomWidthAtom } from "../tabs/work-surfaces";
import type { BrowserSessionState } from "./browser-states";
import { applyBrowserSessionState } from "./browser-tabs";
import { openFileInBrowser } from "./open-browser";

/**
 * `vi.mock` is lifted above the imports, so the object its factory uses has to be made in
 * `vi.hoisted`.
 */
const host = vi.hoisted(() => ({ openFileInBrowser: vi.fn<() => Promise<BrowserSessionState>>() }));
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: host }));
vi.stubGlobal("CSS", { escape: (text: string) => text.replaceAll(/[^\w-]/g, "\\$&") });
// Every element counts as visible, and scrolling does nothing.
HTMLElement.prototype.checkVisibility = () => true;
HTMLElement.prototype.scrollIntoView = () => {};

test.each(["page", "composer"])("a page that is there at last leaves the keys with the %s", async (place) => {
  const store = createStore();
  store.set(roomWidthAtom, 2000);
  const { tabs } = openTab([], { type: "agent", sessionId: "s", title: "会话" });
  store.set(tabsAtom, tabs);
  markActiveTab(store, tabs.at(-1)!);
  document.body.innerHTML = `<input id="composer">
    <div data-tab-view="${browserTabIdFor("s", "a")}"><div data-page-entrance><input id="page"></div></div>`;
  const page = { tabId: "a", title: "季报" } as BrowserTabState;
  const state: BrowserSessionState = { sessionId: "s", activeTabId: "a", agentTabId: null, tabs: [page], trace: [] };
  // Holding the promise open lets the test choose the moment at which the host answers.
  const { promise, resolve } = Promise.withResolvers<BrowserSessionState>();
  host.openFileInBrowser.mockReturnValue(promise);

  const opening = openFileInBrowser(store, "s", "季报.html");
  applyBrowserSessionState(store, state);
  // The event alone has already brought the focus into the page, before the call is answered.
  expect(document.activeElement!.id).toBe("page");
  document.getElementById(place)!.focus();
  resolve(state);
  await opening;
  expect(document.activeElement!.id).toBe(place);
});
