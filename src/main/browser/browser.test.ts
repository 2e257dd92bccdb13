/*
 * Checks how browser actions and the tab they work in behave when work is stopped, a dialog is
 * open or the page goes away. Each test builds its own session over an in-memory desktop, acts
 * through the actions as an agent would, and plays the browser's side through scripted answers and
 * page events. What counts is then read from the tab's state and from the commands the page
 * recorded.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, test, vi } from "vitest";
import { createBrowserActions } from "./actions";
import { createSessionBrowser } from "./sessions/session-browser";

function setUp() {
  const { webPages } = createMemoryDesktop();
  // Looked up anew at each command, so a test can swap an answer while its page is open; a command
  // without an entry gets an empty object.
  const answers: Record<string, (parameters: never) => unknown> = {
    "Page.getFrameTree": () => ({ frameTree: { frame: { id: "main" } } }),
    "Page.getNavigationHistory": () => ({ currentIndex: 0, entries: [{ id: 1, url: "http://shop/", title: "茶铺" }] }),
  };
  webPages.answer((name, parameters) => answers[name]?.(parameters as never) ?? {});
  const session = createSessionBrowser("session", {
    openPage: () => webPages.open({ profile: "test", proxyAddress: "127.0.0.1:1" }),
    changed: () => {},
    pagesChanged: () => {},
    visited: () => {},
    isLookedAt: () => false,
    attached: () => {},
    guardPage: async () => {},
    whyRefused: () => undefined,
    readVisitor: async () => "",
    localFileAt: () => undefined,
    checkAddress: async (address) => address,
  });
  const ports = { sessionOf: () => session, checkAddress: async (address: string) => address };
  const actions = createBrowserActions({ ...ports, assertRiskAcknowledged: () => {} });
  const target = { sessionId: "session", signal: new AbortController().signal };
  return { webPages, answers, session, actions, target };
}

test("work in a tab waits its turn, and what fails or is stopped does not hold up the next", async () => {
  const { answers, session, actions, target } = setUp();
  await actions.newTab(target);
  // Never resolved, so the first evaluation keeps its turn until it is stopped.
  const gate = Promise.withResolvers<object>();
  answers["Runtime.evaluate"] = () => gate.promise;
  const slow = actions.evaluate(target, "slow()");
  const next = actions.evaluate(target, "next()");
  // Both promises get their handlers before the stop, or their rejections could count as
  // unhandled.
  const ends = Promise.allSettled([slow, next]);
  // Stopping earlier could come before the work has begun, and the test would then not show a
  // running action being cut off.
  await vi.waitFor(() => expect(session.agentTab().isOperated).toBe(true));
  session.stopAgent();
  expect(await ends).toMatchObject([{ reason: { message: "浏览器操作已停止。" } }, { reason: expect.any(Error) }]);
  expect(session.projection().activity).toMatchObject({ status: "unknown" });

  // Had the stopped work kept its turn, this evaluation would wait for good instead of giving 3.
  answers["Runtime.evaluate"] = () => ({ result: { type: "number", value: 3 } });
  expect(await actions.evaluate(target, "1 + 2")).toMatchObject({ result: 3 });
});

test("while a page waits for the person, no agent works in it", async () => {
  const { webPages, session, actions, target } = setUp();
  await actions.newTab(target);
  const tab = session.agentTab();
  const { dialogs } = await tab.livePage();
  const [page] = webPages.all();
  const payload = { url: "http://shop/buy", frameId: "main", message: "买吗？", type: "confirm" as const };
  page!.tell({
    name: "Page.javascriptDialogOpening",
    sessionId: undefined,
    payload: { ...payload, hasBrowserHandler: false },
  });
  expect(tab.state.dialog).toMatchObject({ type: "confirm", message: "买吗？", origin: "http://shop" });
  await expect(actions.observe(target)).rejects.toThrow("网页正在等待确认");

  // An answer must carry the id of the dialog now open, so a late one cannot accept a different
  // question.
  expect(() => dialogs.respond({ dialogId: "older", accept: true })).toThrow("网页对话框已失效");
  dialogs.respond({ dialogId: tab.state.dialog!.id, accept: true });
  expect(page!.commands.at(-1)).toMatchObject({ name: "Page.handleJavaScriptDialog", parameters: { accept: true } });
  expect(tab.state.dialog).toBeNull();
});

test("a page that is gone comes back with its address when somebody needs it", async () => {
  const { webPages, session, actions, target } = setUp();
  await actions.newTab(target, "http://shop/");
  const tab = session.agentTab();
  // A closed page leaves its tab in place without a live page, and the next call to livePage opens
  // one at the old address. After leave, further down, the tab itself is gone from the session.
  webPages.all()[0]!.close();
  expect(tab.live).toBeUndefined();
  await tab.livePage();
  expect(webPages.all()[0]!.commands).toContainEqual({ name: "Page.navigate", parameters: { url: "http://shop/" } });
  webPages.all()[0]!.leave();
  expect(session.tabs.size).toBe(0);
});
