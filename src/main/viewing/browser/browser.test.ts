/*
 * Drives the agent's actions, the session and its tabs against a desktop in memory, whose pages
 * answer commands from a table. A test usually opens a tab through an action, changes an answer or
 * lets the page tell an event, and then looks at the commands sent, the state of the tab or what
 * the agent got. An answer that never settles plays a page that hangs. Answers are looked up anew
 * for each command, so a change counts from the next command on.
 */
import type { DesktopWindow } from "@riziro/desktop";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { UserQuestion } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { createBrowserActions } from "./actions";
import { letPagesRest } from "./resting-pages";
import { createSessionBrowser } from "./sessions/session-browser";
import { downloadingTab } from "./tab-downloads";
import { sitesWithUnsavedPages } from "./unsaved-pages";

function setUp() {
  const visits = new Set<string>();
  const { webPages } = createMemoryDesktop();
  // Keyed by the name of the command. A command without an entry is answered with an empty object,
  // so a test adds just the answers it cares about.
  const answers: Record<string, (parameters: never) => unknown> = {
    "Page.getFrameTree": () => ({ frameTree: { frame: { id: "main" } } }),
    "Page.getNavigationHistory": () => ({ currentIndex: 0, entries: [{ id: 1, url: "http://shop/", title: "茶铺" }] }),
  };
  webPages.answer((name, parameters, page) => {
    const loaded = { name: "Page.frameStoppedLoading", sessionId: undefined, payload: { frameId: "top" } } as const;
    // Put off until the navigation has been answered, so the page never reports the end of a load
    // before the command that began it has returned.
    if (name === "Page.navigate") setImmediate(() => page.tell(loaded));
    return answers[name]?.(parameters as never) ?? {};
  });
  const pages = {
    openPage: (profile: string) => webPages.open({ profile, proxyAddress: "127.0.0.1:1" }),
    guardPage: async () => {},
    checkAddress: async (address: string) => address,
    sends() {},
    whyRefused: () => undefined,
    localFileAt: () => undefined,
    wordsIn: async () => undefined,
    wordsOfPdf: async () => "",
    refusedTo: () => null,
    visited: ({ url }: { url: string }) => void visits.add(url),
    readVisitor: async () => "",
  };
  /** Where the person is who does not see the page. */
  const asked = { next: async (_: UserQuestion): Promise<string | undefined> => undefined };
  // The question goes through the asked object at the time of asking, so a test can still replace
  // asked.next after the session has been made.
  const session = createSessionBrowser({ sessionId: "session", profile: "test" }, pages, {
    changed: () => {},
    pageChanged: () => {},
    pageBegun: () => {},
    selected: () => {},
    isLookedAt: () => false,
    asks: (question) => asked.next(question),
  });
  // The actions get the same ports as the session and are bound to this one session, so what an
  // action does can be read from session and its tabs.
  const actions = createBrowserActions({ ...pages, session: () => session, assertRiskAcknowledged: () => {} });
  const target = { signal: new AbortController().signal };
  return { asked, webPages, answers, session, actions, target, visits };
}

// The second script waits behind the first, whose gate is never opened. Stopping must end both,
// and the third evaluation shows that the tab is free again although the first command never got
// its answer.
test("work in a tab waits its turn, and what fails or is stopped does not hold up the next", async () => {
  const { answers, session, actions, target } = setUp();
  await actions.newTab(target);
  const gate = Promise.withResolvers<object>();
  answers["Runtime.evaluate"] = () => gate.promise;
  const slow = actions.evaluate(target, "slow()");
  const next = actions.evaluate(target, "next()");
  // Both promises are given a handler before anything is stopped; otherwise their rejections would
  // count as unhandled and fail the run.
  const ends = Promise.allSettled([slow, next]);
  // Stopping earlier could meet a tab in which no work has begun, and then the message for running
  // work would not be tested.
  await vi.waitFor(() => expect(session.agentTab().isOperated).toBe(true));
  session.stopAgent();
  expect(await ends).toMatchObject([{ reason: { message: "浏览器操作已停止。" } }, { reason: expect.any(Error) }]);
  // The script was sent and never answered, so nobody can say whether it took effect.
  expect(session.projection().activity).toMatchObject({ status: "unknown" });

  answers["Runtime.evaluate"] = () => ({ result: { type: "number", value: 3 } });
  expect(await actions.evaluate(target, "1 + 2")).toMatchObject({ result: 3 });
});

// The person's work goes through tab.run and does not queue behind the agent's hanging script. The
// running action and the waiting one both end with the same message, which tells the agent to look
// again.
test("the person takes a page over from the agent at once", async () => {
  const { webPages, answers, session, actions, target } = setUp();
  await actions.newTab(target);
  const tab = session.agentTab();
  answers["Runtime.evaluate"] = () => new Promise(() => {});
  const ends = Promise.allSettled([actions.evaluate(target, "slow()"), actions.observe(target)]);
  await vi.waitFor(() => expect(tab.isOperated).toBe(true));
  await tab.run((page) => tab.load(page, "http://shop/"));
  expect(webPages.all()[0]!.commands).toContainEqual({ name: "Page.navigate", parameters: { url: "http://shop/" } });
  const takenOver = { reason: { message: "用户接管了这个页面，请重新观察。" } };
  expect(await ends).toMatchObject([takenOver, takenOver]);
});

// The busy flag holds the agent back before its first command, not halfway through. Once it is
// cleared the same navigation goes on by itself, without a second call.
test("an agent leaves a page as it is while the person types there, and goes on when they pause", async () => {
  const { webPages, session, actions, target } = setUp();
  await actions.newTab(target, "http://shop/");
  const [page] = webPages.all();
  const { tabId } = session.agentTab();
  page!.isBusy = true;
  // Opening the tab has already sent commands, so only what follows this count is compared.
  const before = page!.commands.length;
  const moved = actions.navigate(target, "http://tea/");
  // Chained to the navigation, so closing begins after it has succeeded, and the result of closing
  // proves both.
  const closed = moved.then(() => actions.closeTab(target, tabId));
  // Real time passes here, so that a command sent too early would have shown up in the list.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(page!.commands.slice(before)).toEqual([]);
  page!.isBusy = false;
  expect(await closed).toEqual({ tabId, closed: true });
  expect(page!.commands).toContainEqual({ name: "Page.navigate", parameters: { url: "http://tea/" } });
});

// The script in the old page never answers, so leaving must give up on it after a while. Four
// seconds of fake time are enough, after which the old page is closed and the new address is
// loaded.
test("a page that hangs is left for another one", async () => {
  const { webPages, answers, session, actions, target } = setUp();
  await actions.newTab(target, "http://shop/");
  const tab = session.agentTab();
  const [hanging] = webPages.all();
  // The clock is replaced after the tab has opened, because setUp reports a finished load through
  // setImmediate, which fake timers hold back until time is moved on.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  answers["Runtime.evaluate"] = () => new Promise(() => {});
  const left = tab.leaveFor("http://tea/");
  await vi.advanceTimersByTimeAsync(4000);
  await left;
  expect(hanging!.isClosed).toBe(true);
  expect(webPages.all()[0]!.commands).toContainEqual({ name: "Page.navigate", parameters: { url: "http://tea/" } });
});

// Three things happen in turn: an address fails, another is asked for without arriving, and then
// it arrives. The last one alone may reach visits.
test("only a page that has come counts as visited", async () => {
  const { webPages, answers, session, actions, target, visits } = setUp();
  await actions.newTab(target);
  const tab = session.agentTab();
  const [page] = webPages.all();
  // Changes the history and tells of the navigation together, so both agree on the address. With a
  // failure the frame shows the browser's error page and names the wanted address as unreachable.
  const arrive = (url: string, failure?: { unreachableUrl: string }) => {
    answers["Page.getNavigationHistory"] = () => ({ currentIndex: 0, entries: [{ id: 1, url, title: "茶铺" }] });
    const frame = {
      id: page!.mainFrameId,
      loaderId: url,
      url: failure ? "chrome-error://chromewebdata/" : url,
      ...failure,
    };
    page!.tell({ name: "Page.frameNavigated", sessionId: undefined, payload: { frame } } as never);
  };
  arrive("http://shop/", { unreachableUrl: "http://shop/" });
  await tab.refresh();
  // The command to navigate is sent, but no frame reports the new address, so the refresh that
  // follows must not record it.
  await tab.load(await tab.livePage(), "http://tea/");
  await tab.refresh();
  expect([...visits]).toEqual([]);
  arrive("http://tea/");
  await tab.refresh();
  expect([...visits]).toEqual(["http://tea/"]);
});

// The answer to Page.close decides the result. A beforeunload dialog means that the page objects,
// giving true; a page that leaves gives false, and its tab goes from the session with it.
test("a page with unsaved input asks before it closes", async () => {
  const { webPages, answers, session, actions, target } = setUp();
  await actions.newTab(target, "http://shop/");
  const tab = session.agentTab();
  const payload = { url: "http://shop/", frameId: "top", message: "", type: "beforeunload", hasBrowserHandler: false };
  answers["Page.close"] = () =>
    webPages.all()[0]!.tell({ name: "Page.javascriptDialogOpening", sessionId: undefined, payload } as never);
  expect(await tab.asksBeforeClosing()).toBe(true);
  // The first question is taken back before closing is tried again, so the second attempt does not
  // meet a dialog that is still open.
  tab.live!.dialogs.cancel();
  answers["Page.close"] = () => webPages.all()[0]!.leave();
  expect(await tab.asksBeforeClosing()).toBe(false);
  expect(session.tabs.size).toBe(0);
});

// The same page is asked three times. It claims unsaved input from the start, yet counts only
// after usedAt has been set; when it then stops answering, it is left out instead of holding up
// the result.
test("whoever ends the program hears where the person would lose something, and waits for no page that hangs", async () => {
  const { webPages, answers, session, actions, target } = setUp();
  await actions.newTab(target, "http://shop/");
  await session.agentTab().refresh();
  answers["Runtime.evaluate"] = () => ({ result: { type: "boolean", value: true } });
  const sites = () => sitesWithUnsavedPages([...session.tabs.values()]);
  expect(await sites()).toEqual([]);
  // Stands for the person having done something in the page. Without it, the page's own claim of
  // unsaved input is not enough.
  webPages.all()[0]!.usedAt = performance.now();
  expect(await sites()).toEqual(["shop"]);
  answers["Runtime.evaluate"] = () => new Promise(() => {});
  expect(await sites()).toEqual([]);
});

// The new tab has no address of its own and is not the active one, yet it finds the window to ask
// in. Declining the file removes that tab and leaves the front tab alone.
test("a tab that a link has opened for a file alone asks also behind the page with the link, and goes when nobody takes the file", async () => {
  const { session } = setUp();
  const window = await createMemoryDesktop().windows.open({ address: "http://app.localhost/" });
  const [front, tab] = [1, 2].map(() => session.addTab({ openedByAgent: false }));
  front!.change({ url: "http://shop/", visible: true });
  const { web } = await tab!.livePage();
  const downloading = downloadingTab(session, tab!, web, () => window);
  expect(session.activeTabId).toBe(front!.tabId);
  expect(downloading.windowInFront()).toBe(window);
  downloading.declined("a.txt");
  expect([...session.tabs.values()]).toEqual([front]);
});

// The refusal takes two ways: the window gets a status at once, and the agent gets a note with its
// next result. The note is handed over once, so the second evaluation has none.
test("a file that a slow site gives later, and nobody takes, is told to the agent with whatever it does next", async () => {
  const { answers, session, actions, target } = setUp();
  answers["Runtime.evaluate"] = () => ({ result: { type: "number", value: 1 } });
  const { tabId } = await actions.newTab(target);
  const tab = session.agentTab();
  const send = vi.fn();
  // The code under test needs nothing of the window but send, so the rest is left out and the type
  // is forced.
  const owner = () => ({ send }) as unknown as DesktopWindow;
  const { declined } = downloadingTab(session, tab, (await tab.livePage()).web, owner);
  declined("订单.xlsx");
  expect(send.mock.calls).toMatchObject([["agent:browser-download-status", { tabId, status: "blocked" }]]);
  expect(await actions.evaluate(target, "1")).toMatchObject({ note: expect.stringContaining("“订单.xlsx”，没有保存") });
  expect(await actions.evaluate(target, "1")).not.toHaveProperty("note");
});

// Each reason to stay awake is tested alone for 40 minutes, and the next one is set in the same
// moment as the last one ends, so no idle time adds up between them. At the end none is left: the
// page still lives after 29 minutes and is gone after 32.
test("a page that nobody uses rests, unless somebody sees it or has written there, or it sends a file", async () => {
  const { webPages, answers, session, actions, target } = setUp();
  await actions.newTab(target, "http://shop/");
  const tab = session.agentTab();
  const [page] = webPages.all();
  // The type serves as the request's id too, so a later event with the same type ends the request
  // that was begun with it.
  const request = (name: string, type: string) =>
    page!.tell({ name, sessionId: undefined, payload: { requestId: type, type, request: {} } } as never);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Started after the clock was replaced, so its waiting follows the fake time; what it returns
  // stops it when the test is over.
  onTestFinished(letPagesRest(() => session.tabs.values()));
  let holdsEdits = true;
  // The variable is read at each question, so changing holdsEdits later changes what the page
  // says.
  answers["Runtime.evaluate"] = () => ({ result: { type: "boolean", value: holdsEdits } });
  await vi.advanceTimersByTimeAsync(40 * 60_000);
  expect(tab.live).toBeDefined();
  holdsEdits = false;
  tab.downloads.add("film");
  await vi.advanceTimersByTimeAsync(40 * 60_000);
  expect(tab.live).toBeDefined();
  tab.downloads.clear();
  // This stream is never finished, yet the page rests in the end, so an open EventSource does not
  // keep it awake as the XHR does.
  request("Network.requestWillBeSent", "EventSource");
  request("Network.requestWillBeSent", "XHR");
  await vi.advanceTimersByTimeAsync(40 * 60_000);
  expect(tab.live).toBeDefined();
  // Visible before the XHR ends, so the page is held by one reason or the other without a gap.
  tab.change({ visible: true });
  request("Network.loadingFinished", "XHR");
  await vi.advanceTimersByTimeAsync(40 * 60_000);
  expect(tab.live).toBeDefined();
  tab.change({ visible: false });
  await vi.advanceTimersByTimeAsync(29 * 60_000);
  expect(tab.live).toBeDefined();
  await vi.advanceTimersByTimeAsync(3 * 60_000);
  expect(tab.live).toBeUndefined();
});

// An open dialog makes an agent's action fail at once with the page's question in the message,
// instead of waiting. Answering sends the command to the page and clears the dialog from the tab's
// state.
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
  await expect(actions.observe(target)).rejects.toThrow(/网页正在等待确认[^]*买吗？/);

  // An answer names its dialog, so a late one meant for an earlier dialog cannot settle the one
  // that is open now.
  expect(() => dialogs.respond({ dialogId: "older", accept: true })).toThrow("网页对话框已失效");
  dialogs.respond({ dialogId: tab.state.dialog!.id, accept: true });
  expect(page!.commands.at(-1)).toMatchObject({ name: "Page.handleJavaScriptDialog", parameters: { accept: true } });
  expect(tab.state.dialog).toBeNull();
});

// The person answers in free words, which have to become yes, no or a text. Words that settle
// nothing lead to the same question again, and without a clear yes the page hears no.
test("what a page asks is asked where the person is, and their yes or no is the page's answer", async () => {
  const { asked, webPages, session, actions, target } = setUp();
  await actions.newTab(target);
  const tab = session.agentTab();
  const [page] = webPages.all();
  // Read anew at each call from all commands sent so far, so the last entry belongs to the dialog
  // just answered.
  const answers = () =>
    page!.commands.flatMap(({ name, parameters }) => (name === "Page.handleJavaScriptDialog" ? [parameters] : []));
  async function ask(type: "confirm" | "prompt", message: string, ...said: string[]) {
    const questions: string[] = [];
    asked.next = async ({ question }) => {
      questions.push(question);
      // When the prepared replies are used up this gives undefined, which stands for a person who
      // says nothing more.
      return said.shift();
    };
    const payload = { type, message, url: "http://shop/buy", frameId: "main", hasBrowserHandler: false };
    page!.tell({ name: "Page.javascriptDialogOpening", sessionId: undefined, payload });
    await vi.waitFor(() => expect(tab.state.dialog).toBeNull());
    return { questions, answer: answers().at(-1) };
  }
  // 取消 alone is unclear here, as the question itself is about cancelling: it could mean to cancel
  // the order or to drop the matter. So three replies need three questions, and the third one,
  // with 可以, counts as yes. The asterisks are escaped, so they show as written.
  const cancelling = await ask("confirm", "确定取消订单 *42* 吗？", "嗯？", "取消", "可以，取消吧");
  expect(cancelling).toEqual({
    questions: Array(3).fill("网页 shop 在问：确定取消订单 \\*42\\* 吗？"),
    answer: { accept: true },
  });
  expect(await ask("confirm", "删除吗？", "先备份")).toMatchObject({ answer: { accept: false } });
  expect(await ask("prompt", "收货人？", "王小明")).toMatchObject({ answer: { accept: true, promptText: "王小明" } });
  // A prompt takes the person's words as its text, but 算了 declines it and is not typed into the
  // page.
  expect(await ask("prompt", "收货人？", "算了")).toMatchObject({ answer: { accept: false } });
});

// A login belongs to the origin of the page. The picture from elsewhere is cancelled without
// asking the person, and the proxy's challenge gets no answer here and opens no dialog.
test("a site hears a login only from the person, and no other site or proxy gets one", async () => {
  const { webPages, session, actions, target } = setUp();
  await actions.newTab(target);
  const tab = session.agentTab();
  const { dialogs } = await tab.livePage();
  const [page] = webPages.all();
  // The page needs an address first, since the origin of each challenge is compared with it.
  page!.tell({ name: "Page.frameNavigated", payload: { frame: { id: "top", url: "http://shop/" } } } as never);
  function ask(requestId: string, resourceType: string, challenge: object = {}): void {
    const authChallenge = { source: "Server", origin: "http://shop", realm: "", ...challenge };
    page!.tell({ name: "Fetch.authRequired", payload: { requestId, resourceType, authChallenge } } as never);
  }
  const answers = () =>
    page!.commands.flatMap(({ name, parameters }) => (name === "Fetch.continueWithAuth" ? [parameters] : []));
  const refused = (requestId: string) => ({ requestId, authChallengeResponse: { response: "CancelAuth" } });
  ask("picture", "Image", { origin: "http://thief" });
  ask("proxy", "Document", { source: "Proxy" });
  expect(answers()).toEqual([refused("picture")]);

  // Two requests of the same origin share one dialog, and the one login answers both in the order
  // in which they came.
  ask("page", "Document");
  ask("part", "Fetch");
  expect(tab.state.dialog).toMatchObject({ type: "login", origin: "http://shop" });
  const login = { username: "me", password: "secret" };
  dialogs.respond({ dialogId: tab.state.dialog!.id, accept: true, login });
  const given = { response: "ProvideCredentials", ...login };
  expect(answers().slice(1)).toEqual([
    { requestId: "page", authChallengeResponse: given },
    { requestId: "part", authChallengeResponse: given },
  ]);
  expect(tab.state.dialog).toBeNull();
  // The same request asks again after it was given a login, which means that the site did not take
  // it; the new dialog says so.
  ask("page", "Document");
  expect(tab.state.dialog!.message).toContain("不对");
  // Stopping the tab must not leave the request hanging, so the open challenge is cancelled.
  tab.stop();
  expect(answers().at(-1)).toEqual(refused("page"));
});

// Two ways to lose a page: after close the tab stays without a live page and loads its old address
// when next needed, whereas after leave the tab goes too.
test("a page that is gone comes back with its address when somebody needs it", async () => {
  const { webPages, session, actions, target } = setUp();
  await actions.newTab(target, "http://shop/");
  const tab = session.agentTab();
  webPages.all()[0]!.close();
  expect(tab.live).toBeUndefined();
  await tab.livePage();
  expect(webPages.all()[0]!.commands).toContainEqual({ name: "Page.navigate", parameters: { url: "http://shop/" } });
  webPages.all()[0]!.leave();
  expect(session.tabs.size).toBe(0);
});
