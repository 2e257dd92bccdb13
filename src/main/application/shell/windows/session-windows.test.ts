/*
 * Opens a tab in a window of its own and follows the hand-off to each of its ends: confirmed,
 * timed out, or lost with its window. `twoWindows` stops while the hand-off is still pending, so
 * each test decides what the new page does next. The clock is faked, and the 30 second limit
 * passes only when a test advances it.
 */
import type { WindowTab } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openShellWindows } from "./testing/open-shell-windows";

const tab: WindowTab = { id: "t1", type: "chat", sessionId: "c1", title: "周报", draft: "还没有写完" };

beforeEach(() => {
  vi.useFakeTimers();
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

async function twoWindows() {
  const { desktop, main: source } = await openShellWindows();
  // The answer comes before the new page has confirmed anything; it says only that the hand-off
  // has begun.
  const answer = await source.page.call("window:open-tab-in-new-window", tab);
  const target = desktop.windows.all()[1]!;
  return { desktop, source, target, answer };
}

test("a tab goes to its own window when that window's page has taken it over, draft included", async () => {
  const { source, target, answer } = await twoWindows();
  expect(answer).toMatchObject({ ok: true, accepted: true });
  // The same request again finds the hand-off that runs.
  expect(await source.page.call("window:open-tab-in-new-window", tab)).toEqual(answer);
  // Only the draft differs, yet the request is refused: the running hand-off carries the old text,
  // and an ok would let the new text be lost.
  const changed = await source.page.call("window:open-tab-in-new-window", { ...tab, draft: "又写了一些" });
  expect(changed).toEqual({ ok: false, error: "此会话已有待完成交接，请保留当前草稿" });

  const bootstrap = await target.page.call("window:get-bootstrap");
  expect(bootstrap).toMatchObject({ isPrimary: false, initialTab: tab });
  // The host enters the session in the new window's record by itself; this empty report replaces
  // the entry, so the confirmation fails.
  await target.page.call("window:report-sessions", []);
  await expect(target.page.call("window:confirm-bootstrap", bootstrap.handoffId)).rejects.toThrow("目标会话尚未注册");
  await target.page.call("window:report-sessions", [{ type: "chat", sessionId: "c1" }]);
  await target.page.call("window:confirm-bootstrap", bootstrap.handoffId);

  expect(source.page.received("window:tab-handoff")).toMatchObject([[{ status: "committed", tab }]]);
  // The draft is handed out once. After the confirmation a further bootstrap brings the tab
  // without it.
  expect((await target.page.call("window:get-bootstrap")).initialTab).not.toHaveProperty("draft");
});

test("a window that never takes its tab over goes, and the tab stays recoverable until somebody has it", async () => {
  const { desktop, source, target } = await twoWindows();
  // Exactly the limit for a new page to confirm.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(target.isClosed).toBe(true);
  expect(desktop.windows.all()).toHaveLength(1);

  const { recoverableHandoffs } = await source.page.call("window:get-bootstrap");
  expect(recoverableHandoffs).toMatchObject([{ status: "failed", tab, error: "目标窗口初始化超时" }]);
  // Fetching the list does not empty it; only the acknowledgement takes the entry out.
  await source.page.call("window:ack-tab-handoff", recoverableHandoffs[0]!.handoffId);
  expect((await source.page.call("window:get-bootstrap")).recoverableHandoffs).toEqual([]);
});

test("the main window hears of a tab whose old window has closed and whose new one never came up", async () => {
  const { desktop, source: main, target: beside } = await twoWindows();
  const { handoffId } = await beside.page.call("window:get-bootstrap");
  // No report is needed before this, since the host has already entered c1 for the window.
  await beside.page.call("window:confirm-bootstrap", handoffId);
  const other = { id: "c2", type: "chat", sessionId: "c2", title: "计划" } as const;
  await beside.page.call("window:open-tab-in-new-window", other);
  // The source of the second hand-off closes while that one is still pending, so its failure has
  // to be told to somebody else.
  await beside.userCloses();
  // The last window in the list is the one just opened for c2.
  await desktop.windows.all().at(-1)!.destroy();
  expect(main.page.received("window:tab-handoff").at(-1)).toMatchObject([{ status: "failed", tab: other }]);
});

test("when the primary window closes, the other one takes over and keeps its identity", async () => {
  const { source, target } = await twoWindows();
  const bootstrap = await target.page.call("window:get-bootstrap");
  await target.page.call("window:confirm-bootstrap", bootstrap.handoffId);
  await source.userCloses();
  // `windowId` stays the same while `isPrimary` turns true, so the page can go on under its old
  // id.
  expect(await target.page.call("window:get-bootstrap")).toMatchObject({
    windowId: bootstrap.windowId,
    isPrimary: true,
  });
});
