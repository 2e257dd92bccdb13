/*
 * Drives the desktop app through the times when the Core behind its window is killed, frozen,
 * replaced by one with another id, or exchanged for another by the person. Most tests follow one
 * path: write something, disturb the Core through its handle, wait for the notice that it cannot
 * be reached, bring it back, and check that the notice is gone and the words are still there. The
 * handle acts on the Core itself, while page shows only what a person would see. The order matters
 * throughout, because what is written must still be unsent or unsaved when the disturbance comes.
 */
import { expect } from "vitest";
import { composerOf, editorOf, send } from "./frame/chat";
import { test } from "./frame/test";

test("a Core that goes away says so, loses no word, and comes back also at the next start", async ({
  startAgent,
  startRiziro,
  onTestFinished,
}) => {
  const { riziro, page, core } = await startAgent({ onCore: true });
  onTestFinished(() => core!.end());
  await composerOf(page).waitFor();
  await page.getByRole("button", { name: "当前内核：工作室" }).click();
  await page.getByRole("group", { name: "切换 Core" }).getByText("工作室").waitFor();
  await page.getByRole("group", { name: "切换 Core" }).getByRole("button", { name: "设置内核" }).click();
  await page.getByRole("button", { name: "测试" }).click();
  await page.getByText("可以连接").waitFor();
  // The new name must reach the notice and the placeholder below, so both are later looked for
  // under it and not under the name the Core began with.
  await page.getByRole("button", { name: "重命名" }).click();
  await page.getByRole("textbox", { name: "名称" }).fill("楼上的工作室");
  await page.getByRole("button", { name: "保存" }).click();
  await page.getByRole("heading", { name: "楼上的工作室" }).waitFor();
  await page.keyboard.press("Escape");

  // The text is typed but not sent, so it exists only as a draft when the Core dies.
  await composerOf(page).fill("还没有发送的话");
  await core!.kill();
  await page.getByText("连不上「楼上的工作室」").waitFor();
  const hint = () => composerOf(page).getAttribute("aria-placeholder");
  await expect.poll(hint).toContain("「楼上的工作室」还没有连接");
  await core!.startAgain();
  await page.getByText("连不上「楼上的工作室」").waitFor({ state: "detached" });
  expect(await editorOf(page).innerText()).toContain("还没有发送的话");

  // The app stops first and the Core after it, so the next start meets a Core that is already
  // away. The same home is handed on, because the new start has to find the chosen Core and the
  // draft again.
  await riziro.stop();
  await core!.kill();
  const next = await startRiziro({ home: riziro.home });
  const nextPage = await next.mainWindow();
  await nextPage.getByText("连不上「楼上的工作室」").waitFor();
  await core!.startAgain();
  await nextPage.getByText("连不上「楼上的工作室」").waitFor({ state: "detached" });
  await composerOf(nextPage).getByText("还没有发送的话").waitFor();
});

test("plans that are written while a Core is silent, dead or replaced by another are stored when it is back", async ({
  startAgent,
}) => {
  const { page, core } = await startAgent({ onCore: true });
  // Behind an open dialog nobody has a role.
  const away = (why: string) =>
    page.locator("[role=status]").filter({ hasText: "连不上「工作室」" }).filter({ hasText: why });
  await page.evaluate(() => window.desktopAPI.createTodo({ title: "写周报" }));
  await page.getByRole("button", { name: /^Todo，/ }).click();
  await page.getByRole("listitem").filter({ hasText: "写周报" }).getByText("写周报").click();
  await page.getByRole("button", { name: "编辑" }).click();
  // The dialog is open before the Core falls silent, and the title changes during the silence.
  // Saving waits until the notice is gone, so the heading proves that the typed title outlived the
  // gap.
  core!.freeze();
  await page.getByLabel("标题").fill("写周报和总结");
  await away("").waitFor();
  core!.goOn();
  await away("").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "保存" }).click();
  await page.getByRole("heading", { name: "写周报和总结" }).waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "定时任务", exact: true }).click();
  await page.getByRole("button", { name: "新建定时任务" }).first().click();
  await core!.kill();
  // A Core that answers under another coreId is not the one the plan belongs to. The notice has to
  // stay and give that reason, although something is running again.
  await core!.startAgain({ coreId: "impostor" });
  await page.getByRole("textbox", { name: "任务描述" }).click();
  await page.keyboard.type("数一数文件");
  await away("这是另一台内核").waitFor();
  await page.getByRole("button", { name: /^Todo，/ }).click();
  await page.getByText("有未保存的修改").waitFor();
  // Escape leaves the question about unsaved changes without giving the plan up. After the right
  // Core is back no button is pressed, so the saved mark can only come from the app trying again
  // by itself.
  await page.keyboard.press("Escape");
  await core!.kill();
  await core!.startAgain();
  await page.getByText("已保存").waitFor();
  const stored = await page.evaluate(() => window.desktopAPI.listAutomations());
  // The whole list is compared, so a plan stored twice by repeated attempts would fail here as
  // well as a lost one.
  expect(stored.map(({ prompt }) => prompt)).toEqual(["数一数文件"]);
});

test("what saves itself is saved with the Core that the window leaves, and never with the next one", async ({
  startAgent,
}) => {
  const { page } = await startAgent({ onCore: true });
  const turnTo = async (name: string) => {
    await page.getByRole("button", { name: /^当前内核/ }).click();
    await page.getByRole("group", { name: "切换 Core" }).getByRole("button", { name }).click();
    // The button carries the name of the current Core, so waiting for its new label keeps callers
    // from going on before the switch has happened.
    await page.getByRole("button", { name: `当前内核：${name}` }).waitFor();
    await page.keyboard.press("Escape");
  };
  await page.getByRole("button", { name: "我的画像" }).click();
  await page.getByRole("textbox", { name: "职业与角色" }).fill("写在工作室的话");
  // The switch follows the typing at once, with no wait for a saved mark, so leaving must not drop
  // a save that is still pending. The field exists on both sides, hence the polling: a single read
  // could still see the value of the side just left.
  await turnTo("Desktop");
  const role = page.getByRole("textbox", { name: "职业与角色" });
  await expect.poll(() => role.inputValue()).toBe("");
  await turnTo("工作室");
  await expect.poll(() => role.inputValue()).toBe("写在工作室的话");

  await page.getByRole("button", { name: /^Todo，/ }).click();
  await page.getByRole("button", { name: "定时任务", exact: true }).click();
  await page.getByRole("button", { name: "新建定时任务" }).first().click();
  await page.getByRole("textbox", { name: "任务描述" }).click();
  await page.keyboard.type("数一数文件");
  await turnTo("Desktop");
  const prompts = () =>
    page.evaluate(async () => (await window.desktopAPI.listAutomations()).map(({ prompt }) => prompt));
  expect(await prompts()).toEqual([]);
  await turnTo("工作室");
  // The same plan is missing on Desktop and present on the Core, which shows where it was stored.
  // This side is polled because the list may need a moment after the return.
  await expect.poll(prompts).toEqual(["数一数文件"]);
});

test("how a child stands on a Core that is away, nobody pretends to know", async ({ startAgent }) => {
  const { page, core, provider } = await startAgent({ onCore: true });
  const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
  const task = { task: "慢慢写", title: "第一章", presetReference };
  // Parent and child ask the same provider, and only the parent's question holds the words the
  // person sent. Those words lead to the delegate call, while the child's own task, 慢慢写, lacks
  // them and gets silence, which keeps the child running.
  const isChilds = (question: object) => !JSON.stringify(question).includes("请分出去");
  provider.play(
    { when: (question) => !isChilds(question), steps: [{ call: "mcp__collaboration__delegate_agent", with: task }] },
    { when: isChilds, steps: ["silence"] },
  );
  await send(page, "请分出去");
  await page.getByRole("navigation").getByText("第一章").click();
  const header = page.locator("header[aria-label=子会话]");
  await header.getByText("子代理运行中").waitFor();
  await page.getByText("来自会话「请分出去」").waitFor();
  // The child was last seen running. With its Core dead the header must neither go on saying so
  // nor report an end.
  await core!.kill();
  await header.getByText("子代理状态待确认").waitFor();
  await page.getByText("重新连接后才知道运行到哪里").waitFor();
});
