import { expect } from "vitest";
import { bash, reply, turnHasEnded } from "./frame/agent";
import { send } from "./frame/chat";
import { startScreenReader } from "./frame/screen-reader";
import { savedSettings } from "./frame/settings";
import { test } from "./frame/test";

const question = {
  question: "用哪种格式？",
  header: "格式",
  multiSelect: false,
  options: [
    { label: "表格", description: "便于比较" },
    { label: "列表", description: "便于阅读" },
  ],
};

test("who hears the screen answers an agent, reads a long reply and changes a setting", async ({ startAgent }) => {
  const { page, provider, riziro } = await startAgent({ permissionMode: "auto" });
  const { told, focused } = await startScreenReader(page);
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  provider.play(
    reply(bash("rm -rf ~/build")),
    reply({ call: "AskUserQuestion", with: { questions: [question] } }),
    reply({ say: `整理好了。\n\n${"这一段很长。".repeat(100)}` }),
  );
  await send(page, "开始");

  // What would be done, and how to answer.
  await expect.poll(told).toMatch(/危险操作需要确认：.*rm -rf ~\/build.*按 Esc 后回答：Enter 允许/);
  await press("Escape");
  await expect.poll(focused).toMatch(/^region 危险操作需要确认 .*rm -rf ~\/build/);
  await press("Enter");

  await expect.poll(told).toMatch(/Agent 需要你的回答：.*用哪种格式？.*表格.*列表/);
  await press("Escape", "ArrowDown", "ArrowDown");
  await expect.poll(focused).toMatch(/^radio 2 ?列表 ?便于阅读/);
  await press("Enter");

  await expect.poll(told).toMatch(/整理好了。.*回复共 \d+ 字，按 Page Up 从头阅读/s);
  await turnHasEnded(page);
  await expect.poll(focused).toMatch(/^textbox 消息/);
  await press("PageUp");
  await expect.poll(focused).toMatch(/^article 回复/);
  await press("PageUp");
  await expect.poll(focused).toMatch(/^article 你/);

  await press("Control+,");
  await expect.poll(focused).toMatch(/^searchbox 搜索设置/);
  await page.keyboard.type("朗读终端");
  await page.getByRole("option", { name: "使用偏好" }).waitFor();
  await press("Enter");
  await expect.poll(focused).toMatch(/^switch 朗读终端/);
  await press("Space");
  await expect.poll(() => savedSettings(riziro)).toMatchObject({ terminalScreenReaderEnabled: true });
});

test("a short reply is read when it is whole", async ({ startChat }) => {
  const { page, provider } = await startChat();
  const { told } = await startScreenReader(page);
  provider.play({ steps: [{ say: "第一句。第二句。" }] });
  await send(page, "你好");
  await expect.poll(told).toContain("第一句。第二句。");
});
