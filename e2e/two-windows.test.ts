import { expect } from "vitest";
import { isUsable } from "./frame/riziro";
import { chooseTheme } from "./frame/settings-dialog";
import { test } from "./frame/test";

test("a theme chosen in one window shows in the other", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const first = await riziro.mainWindow();
  const opened = await first.evaluate(() =>
    window.desktopAPI.openTabInNewWindow({
      id: "first-chat",
      type: "chat",
      sessionId: "first-chat",
      title: "第一个对话",
    }),
  );
  expect(opened).toMatchObject({ ok: true });

  await expect.poll(() => riziro.windows().length).toBe(2);
  const second = riziro.windows().find((page) => page !== first)!;
  await expect.poll(() => isUsable(second)).toBe(true);
  await chooseTheme(second, "深色");
  for (const page of [first, second]) {
    await expect.poll(() => page.evaluate(() => document.documentElement.className)).toContain("dark");
  }
});
