/*
 * Checks two sides of quick pressing: the second half of a double click must not hit what the
 * first half brought under the pointer, while somebody who means each press is heard every time.
 * Both go through `press`, which stays at one point of the window and sends its own timestamps.
 * `doubleClick` presses blindly, whereas a call with `next` waits until another matching button
 * lies there. The outcome is read from the page or asked of the host.
 */
import type { Locator } from "playwright-core";
import { expect } from "vitest";
import { bash, reply } from "./frame/agent";
import { composerOf, messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";
import { until } from "./frame/until";

/**
 * As a hand does it: what one press causes has time to show before the next. Each tells when it was made, since a busy
 * machine hears of it later. With `next` the hand means each press, and makes it when one of that name lies under it.
 */
async function press(
  control: Locator,
  times: number,
  pauseMs: number,
  { heldMs = 0, next }: { heldMs?: number; next?: RegExp } = {},
): Promise<void> {
  // Measured once, before the first press. Later presses go to the same point, even if the control
  // has moved or is gone by then.
  const { x, y, width, height } = (await control.boundingBox())!;
  const page = control.page();
  await page.mouse.move(x + width / 2, y + height / 2);
  // The mouse events of DevTools take a timestamp, which the rest of this function depends on.
  const devtools = await page.context().newCDPSession(page);
  const place = { x: x + width / 2, y: y + height / 2, button: "left" } as const;
  // Gives an empty string when no button lies there, or one without a label.
  const nameUnder = () =>
    page.evaluate(({ x, y }) => document.elementFromPoint(x, y)?.closest("button")?.ariaLabel ?? "", place);
  // DevTools counts in seconds, `Date.now` in milliseconds.
  let timestamp = Date.now() / 1000;
  for (let clickCount = 1; clickCount <= times; clickCount++) {
    const before = next && (await nameUnder());
    // The timestamp grows by the planned pauses, not by the time that really passed. With 40 ms
    // held and a pause of 150, the second press is dated 190 ms after the first, however slow the
    // machine is.
    for (const [type, ms] of [["mousePressed", heldMs] as const, ["mouseReleased", pauseMs] as const]) {
      await devtools.send("Input.dispatchMouseEvent", { type, ...place, clickCount, timestamp });
      await page.waitForTimeout(ms);
      timestamp += ms / 1000;
    }
    // After the last press nothing needs to come. The wait below adds nothing to the timestamp
    // either.
    if (!next || clickCount === times) continue;
    await until("the next one lies under the hand", async () => {
      const name = await nameUnder();
      // The name must have changed as well: `关闭 一` itself matches `/^关闭 /`, and without the
      // comparison the hand would press again before the tab has gone.
      return name !== before && next.test(name);
    });
  }
  await devtools.detach();
}

const doubleClick = (control: Locator, pauseMs = 150) => press(control, 2, pauseMs, { heldMs: 40 });

test("the second half of a double click does nothing to what the first has brought under the pointer", async ({
  startAgent,
}) => {
  const { page, provider } = await startAgent({ permissionMode: "bypassPermissions" });
  // The command outlasts the steps that follow, so the turn goes on and the messages sent
  // meanwhile have to queue.
  provider.play(reply(bash("sleep 60")));
  await composerOf(page).fill("慢慢来");
  // Where it was, there is now the button that stops. The system can be set to a slow hand.
  await doubleClick(page.getByRole("button", { name: /^发送消息/ }), 700);
  await messagesOf(page, "user").filter({ hasText: "慢慢来" }).waitFor();
  await page.getByText("sleep 60").first().waitFor();
  // The turn is still running and nothing is being stopped, so the second half was not taken as a
  // press on this button.
  expect(await page.getByRole("button", { name: "停止", exact: true }).getAttribute("aria-busy")).toBeNull();
  // Each message is seen in the list before the next is sent, which fixes their order.
  for (const text of ["第一条", "第二条", "第三条"]) {
    await send(page, text);
    await page.getByRole("listitem").filter({ hasText: text }).waitFor();
  }
  const queue = page.getByRole("region", { name: "排队的消息" }).getByRole("listitem");
  // Once the first row is gone, the second one moves up with its own delete button under the
  // pointer. Only 第一条 may disappear.
  await doubleClick(queue.first().getByRole("button", { name: "删除" }));
  await page.evaluate(async () => {
    for (const title of ["甲", "乙", "丙"]) await window.desktopAPI.createTodo({ title, priority: "medium" });
  });
  // The host has answered, so it has heard both halves.
  await expect.poll(() => queue.allTextContents()).toEqual(["第二条", "第三条"]);
  // The keys are no second half.
  await page.getByRole("button", { name: /^Todo/ }).first().press("Enter");
  await doubleClick(page.getByRole("checkbox", { name: /^完成 / }).first(), 60);
  // Asks the host and not the page, so a second tick counts even if the list does not show it yet.
  const done = () =>
    page.evaluate(async () => (await window.desktopAPI.listTodos()).filter(({ status }) => status === "completed"));
  await expect.poll(done).toHaveLength(1);

  await page.getByRole("listitem").filter({ hasText: "乙" }).hover();
  // The first half opens a dialog. It has to survive the second half, or there would be no 取消 left
  // to click.
  await doubleClick(page.getByRole("button", { name: "删除 乙" }));
  await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();

  // What was hit twice is meant twice.
  const line = page.getByRole("textbox", { name: "新 Todo" });
  await line.fill("买菜");
  await line.press("Enter");
  await page.keyboard.type("做饭");
  await page.getByRole("listitem").filter({ hasText: "买菜" }).waitFor();
  expect(await line.inputValue()).toBe("做饭");
  // Here both halves count: they select the word, and 洗碗 replaces it instead of being added to it.
  await doubleClick(line);
  await page.keyboard.type("洗碗");
  expect(await line.inputValue()).toBe("洗碗");
});

test("who presses quickly and means each press closes six tabs, archives at once and ticks one todo after the other", async ({
  startChat,
}) => {
  const titles = ["一", "二", "三", "四", "五", "六", "七", "八"];
  const { page } = await startChat({ conversations: titles.map((title) => ({ title, messages: ["问", "答"] })) });
  const tabs = page.getByRole("tab", { name: /^[一二三四五六七八]$/ });
  await tabs.first().click();
  // Six presses at one point close 一 to 六, as each closed tab lets the next one slide under the
  // hand.
  await press(page.locator("[data-active] [aria-label='关闭 一']"), 6, 250, { next: /^关闭 / });
  await expect.poll(() => tabs.allTextContents()).toEqual(["七", "八"]);

  const row = page.locator("[data-row]").filter({ hasText: "三" });
  await row.hover();
  // The first press gives the button another label that also ends in 归档, and the second is made as
  // soon as that is there.
  await press(row.getByRole("button", { name: "归档" }), 2, 100, { next: /归档$/ });
  await row.waitFor({ state: "detached" });

  await page.evaluate(async () => {
    for (const title of ["甲", "乙", "丙"]) await window.desktopAPI.createTodo({ title, priority: "medium" });
  });
  await page.getByRole("button", { name: /^Todo/ }).first().press("Enter");
  await press(page.getByRole("checkbox", { name: /^完成 / }).first(), 3, 400, { next: /^完成 / });
  await page.getByText("都做完了").waitFor();
});
