import type { DesktopWindow } from "@riziro/desktop";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, test, vi } from "vitest";
import { createPersonNotices, registerNoticeHandler } from "./notices";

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

  second!.end("closed");
  first!.end("clicked");
  await vi.waitFor(() => expect(window.isFocused).toBe(true));
  expect(window.state.isMinimized).toBe(false);
  expect(send.mock.calls).toEqual([["desktop-notification:clicked", "first"]]);
});

test("what an app window shows is not told to who looks at one, and a click leads to the place", async () => {
  const desktop = createMemoryDesktop();
  await desktop.windows.open({ address: "?window=planning" });
  let main: DesktopWindow | undefined;
  const tell = createPersonNotices({
    desktop,
    isWanted: () => true,
    isLookedAt: () => main?.isFocused === true,
    showMainWindow: async () => (main ??= await desktop.windows.open({ address: "" })),
  });
  const open = vi.fn();
  const told = tell({ title: "Todo 提醒", body: "交周报", shownWith: "local", open });
  desktop.notices.shown[0]!.end("clicked");
  await told;
  expect(open).toHaveBeenCalledExactlyOnceWith(main);

  await tell({ title: "Todo 提醒", body: "交周报", shownWith: "local" });
  expect(desktop.notices.shown).toHaveLength(1);
  void tell({ title: "定时任务已停用", body: "" });
  expect(desktop.notices.shown).toHaveLength(2);
});
