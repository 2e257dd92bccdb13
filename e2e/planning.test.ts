import { expect } from "vitest";
import { reply } from "./frame/agent";
import { messagesOf } from "./frame/chat";
import { focused } from "./frame/keyboard";
import { reachWithPointer } from "./frame/riziro";
import { startScreenReader } from "./frame/screen-reader";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("an event is dragged into the week and changed in two windows; a task works on its own and leads to what it did", async ({
  startAgent,
}) => {
  const { page, riziro, provider } = await startAgent();

  // The arrow key has to move the focus from the calendar entry to a neighbour that offers a new
  // event, which the next line proves by looking for the focused button.
  await page.getByRole("button", { name: "日程，" }).press("ArrowRight");
  await page.locator("button:focus", { hasText: "新建日程" }).waitFor();
  await page.getByRole("button", { name: "周", exact: true }).click();
  // The horizontal position comes from the third day column of the week that is not hidden, the
  // vertical one from the hour label. Together they give a point at ten o'clock on that day.
  const day = await page.locator("section[aria-label=周历][aria-hidden=false] [data-week-day]").nth(2).boundingBox();
  const ten = await page.getByText("10:00", { exact: true }).boundingBox();
  // The 3 pixels put the press just below the middle of the label: a label at y 300 with a height
  // of 16 gives 300 + 8 + 3 = 311. The event is later expected to begin at 10:00.
  const [x, y] = [day!.x + day!.width / 2, ten!.y + ten!.height / 2 + 3];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Five steps of 8 pixels send moves in between, as a real drag does, where one jump would send a
  // single move. The 40 pixels end up as the hour from 10:00 to 11:00.
  await page.mouse.move(x, y + 40, { steps: 5 });
  await page.mouse.up();
  await page.getByLabel("标题").fill("产品评审");
  // With a title filled in, Escape raises a question instead of dropping the form. Choosing to go
  // on must remove the question and keep the text.
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "继续填写" }).click();
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  // Presses beside a form and beside its question leave the keys where they were.
  for (const state of ["attached", "detached"] as const) {
    // The same spot is pressed twice: the first press has to bring the question up, the second has
    // to take it away. Enter after the loop goes to whatever holds the focus, so the event gets
    // saved only if the form still has it.
    await page.mouse.click(5, 400);
    await page.getByRole("alertdialog").waitFor({ state });
  }
  await page.keyboard.press("Enter");
  await page.getByText("10:00–11:00", { exact: true }).waitFor();

  await page.getByRole("button", { name: "在独立窗口打开" }).click();
  const second = await until("the planning window is there", () => riziro.windows().find((each) => each !== page));
  await second.getByRole("button", { name: "日程", exact: true }).waitFor();
  await reachWithPointer(second);
  await second.getByRole("button", { name: "日程", exact: true }).click();
  const windows = [page, second];
  for (const window of windows) await window.getByRole("button", { name: "产品评审" }).click();
  // Both helpers answer in the order of windows, so index 0 belongs to the main window and index 1
  // to the planning window. The choice of told further down relies on that.
  const titles = () => Promise.all(windows.map((window) => window.getByLabel("标题").inputValue()));
  const counts = () => Promise.all(windows.map((window) => window.getByText("此日程已在其他窗口更新").count()));
  let attempt = 0;
  await expect
    .poll(async () => {
      // One that stands still for a moment only takes over what the other has saved: then both write once more.
      if (new Set(await titles()).size === 1) {
        attempt++;
        await Promise.all(windows.map((window, place) => window.getByLabel("标题").fill(`评审 ${attempt}-${place}`)));
      }
      // Either window may be the one that saves first, so the counts are sorted: [1, 0] and [0, 1]
      // both pass, while two notices or none keep the poll going.
      return (await counts()).sort();
    })
    .toEqual([0, 1]);
  // Picks the window that shows the notice. With counts [0, 1] the first is 0, so the reversed
  // list puts the planning window in front.
  const [told] = (await counts())[0] ? windows : windows.toReversed();
  await told!.getByRole("button", { name: "重新加载" }).click();
  await expect.poll(async () => new Set(await titles()).size).toBe(1);

  // The first one would take back what was typed.
  for (const window of windows) await window.getByLabel("标题").press("Enter");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "定时任务", exact: true }).click();
  await page.getByRole("button", { name: "新建定时任务" }).first().click();
  await page.getByRole("textbox", { name: "任务描述" }).click();
  await page.keyboard.type("数一数文件");
  await page.getByText("已保存").waitFor();
  provider.play(reply({ say: "一共 42 个。" }));
  await page.getByRole("button", { name: "立即运行" }).click();
  await page.getByRole("button", { name: "查看会话" }).click();
  await messagesOf(page, "assistant").getByText("一共 42 个。").waitFor();
  // The way back from the session must lead to the task it came from. The test typed a description
  // but no name, so the name expected here is the one the app gave.
  await page.getByRole("button", { name: "查看定时任务" }).click();
  await expect.poll(() => page.getByLabel("任务名称").inputValue()).toBe("定时任务 1");

  await second.keyboard.press("Escape");
  await second.getByRole("button", { name: "定时任务", exact: true }).click();
  // Who listens hears when it runs.
  const task = second.getByRole("button", { name: "定时任务 1", exact: true });
  await task.focus();
  // Neither the time nor the name was entered in this test. The pattern wants name, schedule and
  // description in this order within what is read out for the one button.
  expect(await (await startScreenReader(second)).focused()).toMatch(/^button 定时任务 1 .*每天 09:00.*数一数文件/);
  await task.click();
  await second.getByRole("button", { name: "查看会话" }).click();
  // The click happens in the planning window, but the conversation has to appear in the main one,
  // hence page and not second.
  await messagesOf(page, "assistant").getByText("一共 42 个。").waitFor();

  await second.getByLabel("任务名称").click({ button: "right" });
  await second.getByRole("menuitem", { name: "全选" }).click();
  // The window may be gone before the key is up again.
  await second.keyboard.press("ControlOrMeta+W").catch(() => {});
  await until("the planning window is gone", () => !riziro.windows().includes(second));
});

test("a task that is bound to a session works with the session's model, and what could not be saved is not left unasked", async ({
  startAgent,
}) => {
  const { page, sessionId } = await startAgent();
  // The function runs in the browser and cannot see variables of the test, so the session id goes
  // in as an argument and the channel id comes back as the result.
  const channelId = await page.evaluate(async (boundSessionId) => {
    const { workspaceId, channelId, modelId, agentRuntime } =
      (await window.desktopAPI.getAgentSessionMeta(boundSessionId))!;
    const when = { scheduleType: "daily", timeOfDay: "09:00" } as const;
    const work = { workspaceId: workspaceId!, channelId: channelId!, modelId: modelId!, agentRuntime, boundSessionId };
    await window.desktopAPI.createAutomation({ ...work, ...when, name: "日报", prompt: "写日报" });
    // The session changes its model after the task was created with the earlier one. A stored
    // riziro-large therefore has to come from the session and not from the values in work.
    await window.desktopAPI.composer.agent.updateModel(boundSessionId, channelId!, "riziro-large");
    return channelId!;
  }, sessionId);
  const stored = () => page.evaluate(async () => (await window.desktopAPI.listAutomations())[0]);
  await page.getByRole("button", { name: /^定时任务，/ }).click();
  await page.getByRole("button", { name: "日报", exact: true }).click();
  await page.getByLabel("任务名称").fill("周报");
  await expect.poll(stored).toMatchObject({ name: "周报", modelId: "riziro-large" });
  expect(await page.getByRole("combobox", { name: "模型" }).isDisabled()).toBe(true);

  // With the channel disabled, releasing the task from its session is still saved, but binding it
  // again is not. Switching the channel off later would let the second click succeed.
  await page.evaluate((id) => window.desktopAPI.updateChannel(id, { enabled: false }), channelId);
  const bound = page.getByRole("checkbox", { name: "固定在一个会话里运行" });
  await bound.click();
  await expect.poll(async () => (await stored())?.boundSessionId ?? "").toBe("");
  await bound.click();
  await page.getByText("保存失败", { exact: true }).first().waitFor();
  await page.getByRole("button", { name: /^日程，/ }).click();
  // Leaving with an unsaved change asks first. After cancelling, the box still shows what the
  // person chose, although the stored task is not bound.
  await page.getByRole("alertdialog").getByRole("button", { name: "取消" }).click();
  expect(await bound.isChecked()).toBe(true);
});

test("due reminders leave the place to write free", async ({ startAgent }) => {
  const { page, provider } = await startAgent();
  await page.evaluate(async () => {
    // A time one second in the past makes the reminders due as soon as they are created. Of the
    // four, one is merely counted in the line awaited below.
    const reminders = [{ triggerAt: Date.now() - 1000 }];
    for (const title of ["给客户回电话", "交周报", "倒垃圾", "订会议室"])
      await window.desktopAPI.createTodo({ title, reminders });
  });
  await page.getByText("另有 1 条待处理提醒").waitFor();
  // With the keys somebody comes to them as to any notice.
  await page.keyboard.press("Alt+t");
  await expect.poll(() => focused(page)).toBe("关闭提醒");
  provider.play(reply({ say: "收到。" }));
  await page.getByRole("textbox", { name: "消息", exact: true }).fill("你好");
  // Playwright clicks only where the button itself would receive the press, so a notice lying over
  // it would make this step time out.
  await page.getByRole("button", { name: /^发送消息/ }).click();
  await messagesOf(page, "assistant").getByText("收到。").waitFor();

  // A notice leads to another todo while one is being edited: what is written stays with its own.
  const look = page.getByRole("button", { name: "查看 Todo", includeHidden: true });
  await look.first().click();
  await page.getByRole("dialog", { name: "Todo 详情" }).getByRole("button", { name: "编辑" }).click();
  const editor = page.getByRole("dialog", { name: "编辑 Todo" });
  const title = await editor.getByLabel("标题").inputValue();
  await editor.getByLabel("标题").fill("改过的");
  // The open editor covers the notices, so the event is sent to the button directly instead of
  // through the pointer. includeHidden above serves the same end for finding it.
  await look.last().dispatchEvent("click");
  // One that leads away asks first.
  await page.getByRole("button", { name: /^日程，/, includeHidden: true }).dispatchEvent("click");
  await page.getByRole("alertdialog", { name: "有未保存的修改" }).getByRole("button", { name: "取消" }).click();
  await editor.getByRole("button", { name: "保存" }).click();
  await editor.waitFor({ state: "detached" });
  const titles = await page.evaluate(async () => (await window.desktopAPI.listTodos()).map((todo) => todo.title));
  expect(titles.sort()).toEqual(
    ["给客户回电话", "交周报", "倒垃圾", "订会议室", "改过的"].filter((each) => each !== title).sort(),
  );
});

test("a todo that comes after one for today has no date unless it is given one", async ({ startRiziro }) => {
  const page = await (await startRiziro()).mainWindow();
  await page.getByRole("button", { name: /^Todo，/ }).click();
  const entry = page.getByRole("textbox", { name: "新 Todo" });
  await entry.fill("交周报");
  await page.getByRole("button", { name: "设置计划日期" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "今天", exact: true }).click();
  for (const title of ["", "整理发票"]) {
    if (title) await entry.fill(title);
    await entry.press("Enter");
    // An emptied field shows that the entry was taken. Going on earlier could mix the next title
    // with the clearing of this one.
    await expect.poll(() => entry.inputValue()).toBe("");
  }
  await page.getByText("整理发票").waitFor();
  const todos = await page.evaluate(() => window.desktopAPI.listTodos());
  expect(todos.map(({ title, dueAt }) => [title, dueAt !== undefined]).sort()).toEqual([
    ["交周报", true],
    ["整理发票", false],
  ]);
});
