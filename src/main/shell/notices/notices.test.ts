/*
 * Plays out both ways to a desktop notice on a desktop in memory: a page that asks through its
 * window, and the host that speaks through `createPersonNotices`. The tests end the shown notices
 * by hand and check what a click does.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, test, vi } from "vitest";
import { registerNoticeHandler } from "./handler";
import { createPersonNotices } from "./person-notices";

test("a click on a notice brings its window forward and names the session of just that notice", async () => {
  const desktop = createMemoryDesktop();
  registerNoticeHandler(desktop);
  const window = await desktop.windows.open({ address: "" });
  await desktop.windows.open({ address: "" });
  await window.minimize();
  const send = vi.spyOn(window, "send");
  for (const sessionId of ["first", "second", "third"]) {
    await window.page.call("desktop-notification:show", { title: "完成", body: "字".repeat(500), sessionId });
  }
  const [first, second] = desktop.notices.shown;
  expect(first!.body).toHaveLength(200);

  // Ending the second one without a click must send nothing, so the page hears of "first" alone.
  second!.end("closed");
  first!.end("clicked");
  await vi.waitFor(() => expect(window.isFocused).toBe(true));
  expect(window.state.isMinimized).toBe(false);
  expect(send.mock.calls).toEqual([["desktop-notification:clicked", "first"]]);
});

test("the host speaks up only to somebody who looks elsewhere", async () => {
  const desktop = createMemoryDesktop();
  const window = await desktop.windows.open({ address: "" });
  const tell = createPersonNotices({ desktop, isWanted: () => true, window: () => window });
  await tell("Todo 提醒", "交周报");
  expect(desktop.notices.shown).toEqual([]);
  // Opening another window and destroying it leaves none with the focus, the state in which `tell`
  // shows a notice.
  const other = await desktop.windows.open({ address: "" });
  await other.destroy();
  // Not awaited here, because the promise settles only after the notice has ended, which the next
  // line brings about.
  const told = tell("Todo 提醒", "交周报");
  desktop.notices.shown[0]!.end("clicked");
  await told;
  expect(window.isFocused).toBe(true);
});
