/*
 * Moves one agent session between the main window and a window of its own, and checks who has it
 * at each point. `twoWindows` completes a real hand-off first, so the tests begin with the session
 * settled in the second window. From there the main window fetches it with
 * `window:move-session-here`, or the second gives it back with `window:return-to-main`. The host
 * judges ownership by what pages send in `window:report-sessions`, so the handlers must report as
 * well as answer.
 */
import type { MemoryWindow } from "@riziro/desktop/memory";
import type { WindowTab } from "@riziro/shared/messages";
import { expect, test, vi } from "vitest";
import { openShellWindows } from "./testing/open-shell-windows";

const session = { type: "agent", sessionId: "s1" } as const;
const tab: WindowTab = { id: "s1", title: "周报", draft: "还没有写完", ...session };

/** Answers what the host asks the page, as the bridge does. */
function answer(page: MemoryWindow["page"], name: "window:move-prepare" | "window:move-accept", reply: () => unknown) {
  // `reply` is awaited before the answer goes out, so a handler can report its sessions first and
  // say yes afterwards.
  page.on(name, ({ handoffId }) => void (async () => page.notify("window:move-reply", handoffId, await reply()))());
}

/** The main window, and one of its own for the session. */
async function twoWindows() {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const { desktop, main } = await openShellWindows();
  await main.page.call("window:open-tab-in-new-window", tab);
  const beside = desktop.windows.all()[1]!;
  // The page has to be loaded before the calls below speak for it.
  await new Promise<void>((loaded) => beside.on("loaded", loaded));
  const { handoffId } = await beside.page.call("window:get-bootstrap");
  await beside.page.call("window:report-sessions", [session]);
  // Confirming ends the opening hand-off. Until then the session's key stays in transit and every
  // move of it is refused.
  await beside.page.call("window:confirm-bootstrap", handoffId);
  // The main window reports an empty list so that only the second one shows s1; otherwise the
  // fetch would fail because the session is already open there.
  await main.page.call("window:report-sessions", []);
  return { main: main.page, beside: beside.page, besideWindow: beside };
}

test("a session comes to the window that asks for it, and leaves the other one last", async () => {
  const { main, beside } = await twoWindows();
  const steps: string[] = [];
  answer(beside, "window:move-prepare", () => ({ tab }));
  answer(main, "window:move-accept", async () => {
    steps.push("taken");
    // The report must come before the ok: the host checks ownership as soon as the answer arrives.
    await main.call("window:report-sessions", [session]);
    return { ok: true };
  });
  beside.on("window:tab-handoff", ({ status, existingWindowMove }) => {
    steps.push(`${status} ${existingWindowMove}`);
    // The empty report is what the host waits for after it has told the source to let go.
    void beside.call("window:report-sessions", []);
  });
  expect(await main.call("window:move-session-here", session)).toEqual({ ok: true });
  expect(main.received("window:move-accept")).toMatchObject([[{ tab }]]);
  // "taken" stands first, so the source was told to let go only after the target had the session.
  expect(steps).toEqual(["taken", "committed true"]);
});

// Each row holds the title, what the source hands over, what the target answers and the error
// expected. The first three fail on the handed tab, before the target is asked; the last two fail
// after it. In the last one the target says ok but has reported nothing.
test.each<[string, unknown, unknown, string]>([
  ["the one that has it refuses", { error: "会话不在源窗口" }, { ok: true }, "会话不在源窗口"],
  ["its draft would not come whole", { tab: { ...tab, draft: "长".repeat(100_001) } }, {}, "无法完整移交此标签或草稿"],
  ["it hands over another session", { tab: { ...tab, sessionId: "s2" } }, {}, "无法完整移交此标签或草稿"],
  ["the one that asked does not take it", { tab }, { ok: false, error: "目标窗口尚未就绪" }, "目标窗口尚未就绪"],
  ["it says so without having it", { tab }, { ok: true }, "目标窗口未确认会话归属"],
])("nothing leaves a window when %s", async (_, handed, taken, error) => {
  const { main, beside } = await twoWindows();
  answer(beside, "window:move-prepare", () => handed);
  answer(main, "window:move-accept", () => taken);
  const moved = await main.call("window:move-session-here", session);
  expect(moved).toMatchObject({ ok: false, error: expect.stringContaining(error) });
  // The source never hears "committed", so it has no reason to close its tab.
  expect(beside.received("window:tab-handoff")).toEqual([]);
});

test("a window that dies while it is asked loses nothing", async () => {
  const { main, beside, besideWindow } = await twoWindows();
  // The window goes in the middle of the question, so the wait ends by the loss of the page and
  // not by a time limit.
  beside.on("window:move-prepare", () => void besideWindow.destroy());
  const moved = await main.call("window:move-session-here", session);
  expect(moved).toEqual({ ok: false, error: "交接窗口已关闭或重新加载" });
});

test("a window gives its session back to the main one, and keeps it when that does not take it", async () => {
  const { main, beside, besideWindow } = await twoWindows();
  beside.on("window:tab-handoff", () => void beside.call("window:report-sessions", []));
  // The clock is faked only now, after `twoWindows` has finished its own waiting.
  vi.useFakeTimers();
  const refused = beside.call("window:return-to-main", tab);
  // Six seconds pass the five that the host gives the main page to report the session. Nothing
  // answers `window:reattach-tab` yet, so the return fails.
  await vi.advanceTimersByTimeAsync(6_000);
  expect(await refused).toMatchObject({ ok: false });
  expect(beside.received("window:tab-handoff")).toEqual([]);
  expect(besideWindow.isClosed).toBe(false);
  // The successful return polls every 20 ms, which real timers do without help.
  vi.useRealTimers();

  main.on("window:reattach-tab", () => void main.call("window:report-sessions", [session]));
  expect(await beside.call("window:return-to-main", tab)).toEqual({ ok: true });
  expect(beside.received("window:tab-handoff")).toMatchObject([[{ status: "committed", tab }]]);
});
