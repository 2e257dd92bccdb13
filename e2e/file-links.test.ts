/*
 * Follows the file names in an agent's replies to what a click on them opens. Each test lays out
 * files, scripts the replies, asks, and then clicks the names in the last message or the chips of
 * changed files. Between them they cover the ways of writing a path, names that several folders
 * share, and files that vanish and return.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { askAgent, bash, reply } from "./frame/agent";
import { composerOf, messagesOf } from "./frame/chat";
import { test } from "./frame/test";

/**
 * Four ways to name a file: a path with a line number in code, a link whose target has a space and
 * so needs the angle brackets, bare paths in the home folder, and an image relative to the working
 * folder.
 */
const answer = (cwd: string) => `总价在 \`src/总价.ts:42\` 里算错了，说明见 [报告 终稿.md](<${cwd}/报告 终稿.md>)。

密钥在 ~/.ssh/key.txt。

总表存到了 ~/报表/总表.md。

![示意图](docs/图.svg)`;

test("what an agent names opens with one click, or in a window of its own", async ({ startAgent }) => {
  const { page, provider, riziro, cwd } = await startAgent({
    files: {
      "src/总价.ts": "export const 总价 = 0;",
      "报告 终稿.md": "终稿的正文",
      "docs/图.svg": `<svg xmlns="http://www.w3.org/2000/svg" width="200" height="80"><rect width="200" height="80"/></svg>`,
    },
    homeFiles: { ".ssh/key.txt": "secret", "报表/总表.md": "存在别处的正文" },
  });
  provider.play(reply({ say: answer(cwd) }));
  await askAgent(page, "看看");
  const message = messagesOf(page, "assistant").last();
  await message.getByRole("img", { name: "示意图" }).waitFor();
  await message.getByText("src/总价.ts:42").click();
  const preview = page.getByText("export const").first();
  await preview.waitFor();
  await preview.selectText();
  // The position lies within the selected words, so the menu is opened on the selection.
  await preview.click({ button: "right", position: { x: 20, y: 8 } });
  await page.getByRole("menuitem", { name: "引用到输入框" }).click();
  await composerOf(page).getByText("export const").waitFor();

  // This file exists, so the message comes from a refusal and not from a missing file.
  await message.getByText("~/.ssh/key.txt").click();
  await page.getByText("不能打开“key.txt”").waitFor();
  // Agents also save outside their session's folders.
  await message.getByText("~/报表/总表.md").click();
  await page.getByText("存在别处的正文").waitFor();

  await message.getByText("报告 终稿.md").click({ button: "right" });
  await page.getByRole("menuitem", { name: "在新窗口打开" }).click();
  await expect.poll(() => riziro.windows().length).toBe(2);
  // Whichever window is not the main one must be the new one, since there are exactly two.
  const own = riziro.windows().find((each) => each !== page)!;
  await own.getByText("终稿的正文").waitFor();
  // It is there for its session's files, and nothing else.
  const refused = own.evaluate(() => window.desktopAPI.listAgentSessions());
  await expect(refused).rejects.toThrow("此窗口无权使用");
});

test("a name means the file that was worked on, also in another worktree", async ({ startAgent }) => {
  const { page, provider, cwd } = await startAgent({
    project: true,
    permissionMode: "bypassPermissions",
    files: { "index.ts": "export const root = 0;", "src/cart/index.ts": "export const cart = 0;" },
  });
  // The commit needs an author, and a machine for tests may have none configured.
  const git = "git -c user.name=a -c user.email=a@b.c";
  // A turn goes on until a reply calls no tool. The first two replies therefore belong to the
  // first question, the other four to the second.
  provider.play(
    reply({ call: "Read", with: { file_path: "src/cart/index.ts" } }),
    reply({ say: "总价在 `index.ts` 里。" }),
    reply(bash(`git init -q && git add . && ${git} commit -qm 1 && git worktree add -q ../feature`)),
    reply({ call: "Read", with: { file_path: path.join(cwd, "../feature/index.ts") } }),
    reply({
      call: "Write",
      with: { file_path: path.join(cwd, "../feature/index.ts"), content: "export const branch = 0;" },
    }),
    reply({ say: "改在 `index.ts` 里。" }),
  );
  // The `index.ts` at the root says `root = 0`. Taking the bare name literally would open that one
  // both times, while the files worked on say `cart` and `branch`.
  for (const [question, found] of [
    ["在哪里", "cart = 0"],
    ["开个分支改", "branch = 0"],
  ] as const) {
    await askAgent(page, question);
    await messagesOf(page, "assistant").last().getByRole("link", { name: "index.ts" }).click();
    await page.getByText(found).last().waitFor();
  }
});

test("a file that is gone is never taken for another one of its name, and is there again once it is back", async ({
  startAgent,
}) => {
  // The same name in two folders, with different words inside, so the preview tells which of them
  // was opened.
  const files = { "2019/合同.md": "前年的合同", "2024/合同.md": "今年的合同" };
  const { page, provider, cwd } = await startAgent({ files, permissionMode: "bypassPermissions" });
  provider.play(reply(bash("rm 2024/合同.md")), reply({ say: "删掉了" }));
  await askAgent(page, "整理一下");
  const chip = page.getByRole("group", { name: "本轮改动的文件" }).getByRole("button", { name: "合同.md" });
  // A tooltip says what was known when the pointer came.
  await page.getByText("其中 1 个已不在原处").waitFor();
  await chip.hover();
  await page.getByRole("tooltip", { name: "这个文件已不在这里" }).waitFor();
  // The click still opens the namesake from 2019, but it must say that this is another file.
  await chip.click();
  await page.getByText("原来的“合同.md”已不在那里，这是另一处的同名文件").waitFor();
  await page.getByText("前年的合同").waitFor();

  // Written by the test itself, so the application has to notice the file without any agent's
  // doing.
  writeFileSync(path.join(cwd, "2024/合同.md"), "今年的合同");
  // Each try leaves the chip and comes back, because a tooltip that stays open would never change
  // its words.
  const hint = async () => {
    await page.mouse.move(0, 0);
    await chip.hover();
    return page.getByRole("tooltip").innerText();
  };
  await expect.poll(hint).toContain("单击预览");
});
