/*
 * Runs `window:focus-session` against in-memory windows whose pages answer the host's questions
 * from a list of session ids. A test first registers the answers with `showTabs`, then calls
 * `locate` and checks the outcome: "local", "other", "blocked" or a thrown error. The arrays of
 * recorded actions show which page was asked what, and in which order. Time is faked, so a page
 * that stays silent runs into its limit only when a test moves the clock.
 */
import type { MemoryWindow } from "@riziro/desktop/memory";
import type { WindowNavigationRequest, WindowSessionRef } from "@riziro/shared/messages";
import type { CoreTarget } from "@riziro/shared/core-target";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openShellWindows } from "./testing/open-shell-windows";

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
// Real timers and the real console come back after each test, so neither the stopped clock nor the
// silence leaks into the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const session = { type: "chat", sessionId: "c1" } as const;
/**
 * "intent" only has to pass the host's length check of 1 to 100 characters; no test here depends
 * on its value.
 */
const locate = ({ page }: MemoryWindow, focusOther = true, asked: WindowSessionRef = session) =>
  page.call("window:focus-session", asked, "intent", focusOther);

/** A page with these conversations in its tabs, which answers as the application's page does. */
function showTabs({ page }: MemoryWindow, shown: string[]): string[] {
  // The caller gets this same array back at once, and it fills up as questions arrive later.
  const actions: string[] = [];
  page.on("window:session-navigation", ({ handoffId, action, session: asked }: WindowNavigationRequest) => {
    actions.push(action);
    // Adding the id to the caller's list makes the reply below true, and later probes of this page
    // find the session too.
    if (action === "open-local") shown.push(asked.sessionId);
    // The reply carries the `handoffId` of its question, which is how the host pairs the two. A
    // probe for an id that is not in the list answers false.
    page.notify("window:move-reply", handoffId, shown.includes(asked.sessionId));
  });
  return actions;
}

async function threeWindows(coreTargets?: Parameters<typeof openShellWindows>[0]) {
  const { desktop, main } = await openShellWindows(coreTargets);
  // The two windows are opened for s2 and s3, so the c1 that the tests ask about starts out in
  // none of them.
  for (const sessionId of ["s2", "s3"]) {
    await main.page.call("window:open-tab-in-new-window", { id: sessionId, type: "chat", sessionId, title: "对话" });
  }
  const [, second, third] = desktop.windows.all() as [MemoryWindow, MemoryWindow, MemoryWindow];
  // With the main window in front, a later change of focus can only come from the call under test.
  await main.focus();
  return { main, second, third };
}

test("a conversation that no other window shows opens in the window that asks", async () => {
  const { main, second, third } = await threeWindows();
  const asked = showTabs(main, []);
  for (const other of [second, third]) showTabs(other, []);
  expect(await locate(main)).toBe("local");
  // The asking page is never probed: it gets just the order to open, after both others have
  // answered no.
  expect(asked).toEqual(["open-local"]);
  expect(main.isFocused).toBe(true);
});

test("a window opens the sessions of its own Core, whatever the others work with", async () => {
  const far = { id: "studio", kind: "remote", coreId: "far", status: "connected" } as CoreTarget;
  const here = { id: "local", kind: "local", status: "connected" } as CoreTarget;
  // Window ids are known only once the windows exist, so the callback looks into this set on each
  // call and the test fills it afterwards. Until then each window works with the local Core.
  const ofStudio = new Set<string>();
  const { main, second, third } = await threeWindows((windowId) => {
    const current = ofStudio.has(windowId) ? far : here;
    return { currentId: current.id, generation: 1, targets: [here, far] };
  });
  ofStudio.add(second.id);
  const asked = [main, second, third].map((window) => showTabs(window, []));
  const remote = { type: "chat", sessionId: "core-chat:far:1" } as const;
  expect(await locate(second, true, remote)).toBe("local");
  // Empty lists for main and third mean that they were not even probed: a window whose Core cannot
  // serve the session is dropped before the questions go out.
  expect(asked).toEqual([[], ["open-local"], []]);
  // Here the asking window itself cannot serve the session, so the call fails before any page is
  // asked.
  await expect(locate(main, true, remote)).rejects.toThrow("Core 尚未就绪");
});

test("a conversation that another window shows comes forward there", async () => {
  const { main, second, third } = await threeWindows();
  const [own, others] = [showTabs(main, []), showTabs(second, ["c1"])];
  showTabs(third, []);
  await second.minimize();

  // With `focusOther` false the answer comes from the probe alone, and the window stays minimized.
  expect(await locate(main, false)).toBe("other");
  expect(second.state.isMinimized).toBe(true);
  expect(await locate(main)).toBe("other");
  expect([second.isFocused, second.state.isMinimized]).toEqual([true, false]);
  // The first call gives one "probe"; the second gives "probe" and then "activate", three in all.
  expect(others).toEqual(["probe", "probe", "activate"]);
  expect(own).toEqual([]);
});

test("nothing opens while two windows show it, or while somebody else asks for it", async () => {
  const { main, second, third } = await threeWindows();
  for (const window of [main, second, third]) showTabs(window, window === main ? [] : ["c1"]);
  // Second and third both say yes, so there is no single owner to bring forward.
  expect(await locate(main)).toBe("blocked");
  // The first call puts the session's key in transit before it waits for its probes, so the second
  // finds the key taken and gets "blocked" without asking anybody. The first still finds c1 in
  // third and ends as "other".
  expect(await Promise.all([locate(second, false), locate(main)])).toEqual(["other", "blocked"]);
});

test("a page that hangs or is loaded anew holds nobody for long", async () => {
  const { main, second, third } = await threeWindows();
  // Second gets no handler, so its probe stays unanswered.
  for (const window of [main, third]) showTabs(window, []);

  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const hanging = expect(locate(main)).rejects.toThrow("窗口未及时确认交接");
  await vi.advanceTimersByTimeAsync(10_000);
  await hanging;

  const reloaded = expect(locate(main)).rejects.toThrow("交接窗口已关闭或重新加载");
  // The reload ends the wait through the watch on the pages; the clock does not move here.
  await second.reload();
  await reloaded;

  showTabs(second, []);
  // Success after two failed calls proves that each of them gave its key back. A key left in
  // transit would make this "blocked".
  expect(await locate(main)).toBe("local");
});

test("a session of another Core is not this desktop's", async () => {
  const { main } = await openShellWindows();
  const remote = { type: "agent", sessionId: "core:other:s1" } as const;
  await expect(main.page.call("window:focus-session", remote, "intent", true)).rejects.toThrow(
    "当前窗口 Core 尚未就绪",
  );
});
