import { expect, onTestFinished } from "vitest";
import { sessionInFront } from "./frame/agent";
import { composerOf, lastAsked, messagesOf } from "./frame/chat";
import { startDisplay } from "./frame/display";
import { pressKeys } from "./frame/pressed-keys";
import { startStatusPanel } from "./frame/status-panel";
import { test } from "./frame/test";
import { until } from "./frame/until";

test("a sentence written into the quick task from anywhere becomes a session, and the tray opens it", async ({
  startAgent,
  skip,
}) => {
  const display = await startDisplay();
  if (!display) return skip("There is no program for a screen of our own.");
  const panel = await startStatusPanel();
  onTestFinished(panel.close);
  const { page, provider, riziro } = await startAgent({
    environment: { ...panel.environment, DISPLAY: display },
    settings: { quickTaskEnabled: true, shortcutAccelerators: { "quick-task": "Ctrl+Alt+Space" } },
  });
  await riziro.logged("注册成功: quick-task");

  // It waits where nobody sees it, so that the first word finds it.
  const popup = await until("the quick task is there", () => riziro.windows().find((each) => each !== page));
  const field = popup.getByRole("textbox", { name: "任务" });
  await field.waitFor();
  await pressKeys(display, ["Ctrl", "Alt", "Space"]);
  await expect
    .poll(async () => {
      await pressKeys(display, ["Space"]);
      return field.inputValue();
    })
    .toContain(" ");
  // Of the presses some may still be on their way, and all of them come before this one.
  await pressKeys(display, ["`"]);
  await expect.poll(() => field.inputValue()).toContain("`");
  await field.fill("你好，快速任务");
  await field.evaluate((element) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["鸡蛋"], "清单.txt", { type: "text/plain" }));
    element.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  await popup.getByRole("button", { name: "移除 清单.txt" }).waitFor();
  const kept = () => page.evaluate(() => window.desktopAPI.readDrafts("quick-task"));
  await expect.poll(kept).toHaveLength(2);
  // Where nobody can hide it, the window is gone as soon as somebody clicks elsewhere.
  await popup.reload();
  await popup.getByRole("button", { name: "移除 清单.txt" }).waitFor();
  expect(await field.inputValue()).toBe("你好，快速任务");
  await field.press("Enter");
  await messagesOf(page, "user").getByText("你好，快速任务").waitFor();
  await messagesOf(page, "user").getByText("清单.txt").waitFor();
  await expect.poll(kept).toEqual([]);
  await messagesOf(page, "assistant").first().waitFor();

  // A young session gets another title by itself.
  const own = page.locator(`[data-tab-id="${await sessionInFront(page)}"]`);
  await page.getByRole("button", { name: "Chat", exact: true }).click();
  const title = await until("the menu lists the session", async () => {
    const beginning = (await own.innerText()).trim().slice(0, 8);
    return (await panel.labels()).some((label) => label.startsWith(beginning)) && beginning;
  });
  expect(await panel.labels()).toEqual(
    expect.arrayContaining(["新建对话", "新建 Agent 会话", "打开 Riziro", "退出 Riziro"]),
  );
  await panel.choose(title);
  await messagesOf(page, "user").getByText("你好，快速任务").waitFor();

  // It begins also while the window stands on edits that the person has yet to decide about.
  await page.getByRole("button", { name: "我的画像", exact: true }).click();
  await page.getByRole("button", { name: "管理记忆文件" }).click();
  await page.getByText("preferences.md", { exact: true }).click();
  await page.getByRole("button", { name: "编辑", exact: true }).click();
  await page.getByRole("textbox", { name: "编辑 preferences.md" }).fill("先给结论");
  await pressKeys(display, ["Ctrl", "Alt", "Space"]);
  await field.fill("先做这件");
  await field.press("Enter");
  await until("the agent has the task", () => lastAsked(provider).includes("先做这件"));
  await page.getByRole("button", { name: "放弃修改" }).click();
  await messagesOf(page, "user").getByText("先做这件").waitFor();

  // Without a model nothing can begin, and nothing that was written is lost.
  await page.evaluate(async () => {
    const [channel] = await window.desktopAPI.listChannels();
    await window.desktopAPI.updateChannel(channel!.id, { enabled: false });
  });
  await pressKeys(display, ["Ctrl", "Alt", "Space"]);
  await field.fill("下一件事");
  await field.press("Enter");
  await composerOf(page).getByText("下一件事").waitFor();
});
