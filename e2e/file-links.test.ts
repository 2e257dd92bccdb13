import { expect } from "vitest";
import { askAgent, reply } from "./frame/agent";
import { composerOf, messagesOf } from "./frame/chat";
import { test } from "./frame/test";

const answer = (cwd: string) => `总价在 \`src/总价.ts:42\` 里算错了，说明见 [报告 终稿.md](<${cwd}/报告 终稿.md>)。

密钥在 ~/.ssh/key.txt。

![示意图](docs/图.svg)`;

test("what an agent names opens with one click, or in a window of its own", async ({ startAgent }) => {
  const { page, provider, riziro, cwd } = await startAgent({
    files: {
      "src/总价.ts": "export const 总价 = 0;",
      "报告 终稿.md": "终稿的正文",
      "docs/图.svg": `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="80"><rect width="200" height="80"/></svg>`,
    },
    homeFiles: { ".ssh/key.txt": "secret" },
  });
  provider.play(reply({ say: answer(cwd) }));
  await askAgent(page, "看看");
  const message = messagesOf(page, "assistant").last();
  await message.getByRole("img", { name: "示意图" }).waitFor();
  await message.getByText("src/总价.ts:42").click();
  const preview = page.getByText("export const").first();
  await preview.waitFor();
  await preview.selectText();
  await preview.click({ button: "right", position: { x: 20, y: 8 } });
  await page.getByRole("menuitem", { name: "引用到输入框" }).click();
  await composerOf(page).getByText("export const").waitFor();

  await message.getByText("~/.ssh/key.txt").click();
  await page.getByText("不能打开“key.txt”").waitFor();

  await message.getByText("报告 终稿.md").click({ button: "right" });
  await page.getByRole("menuitem", { name: "在新窗口打开" }).click();
  await expect.poll(() => riziro.windows().length).toBe(2);
  const own = riziro.windows().find((each) => each !== page)!;
  await own.getByText("终稿的正文").waitFor();
  // It is there for its session's files, and nothing else.
  const refused = own.evaluate(() => window.desktopAPI.listAgentSessions());
  await expect(refused).rejects.toThrow("此窗口无权使用");
});
