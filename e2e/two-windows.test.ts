import type { Page } from "playwright-core";
import { expect } from "vitest";
import { isUsable, type Riziro } from "./frame/riziro";
import { chooseTheme } from "./frame/settings-dialog";
import { test } from "./frame/test";

/** The main window, and one that was opened for a conversation. */
async function openTwoWindows(riziro: Riziro): Promise<{ first: Page; second: Page; conversationId: string }> {
  const first = await riziro.mainWindow();
  const conversationId = await first.evaluate(async () => {
    const { id, title } = await window.desktopAPI.createConversation("周报");
    await window.desktopAPI.openTabInNewWindow({ id, type: "chat", sessionId: id, title });
    return id;
  });
  await expect.poll(() => riziro.windows().length).toBe(2);
  const second = riziro.windows().find((page) => page !== first)!;
  await expect.poll(() => isUsable(second)).toBe(true);
  return { first, second, conversationId };
}

test("a theme chosen in one window shows in the other", async ({ startRiziro }) => {
  const { first, second } = await openTwoWindows(await startRiziro());
  await chooseTheme(second, "深色");
  for (const page of [first, second]) {
    await expect.poll(() => page.evaluate(() => document.documentElement.className)).toContain("dark");
  }
});

test("a conversation belongs to the window that shows it until that closes", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const { first, second, conversationId } = await openTwoWindows(riziro);
  const whoShowsIt = () =>
    first.evaluate(
      (sessionId) => window.desktopAPI.focusSessionWindow({ type: "chat", sessionId }, "from the test", true),
      conversationId,
    );
  // While the new window still takes the conversation over, nobody can say.
  await expect.poll(whoShowsIt).toBe("other");

  await second.evaluate(() => void window.desktopAPI.windowClose());
  await expect.poll(() => riziro.windows().length).toBe(1);
  // Nobody clicked in this window, so its page has nothing to open.
  expect(await whoShowsIt()).toBe("blocked");
});
