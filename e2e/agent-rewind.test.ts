/*
 * Drives the app window against a scripted model and checks that taking back a turn returns the
 * working directory along with the conversation, and that an undo brings both forward again. The
 * three tests each give startAgent a function that picks the model's next steps from the prompt
 * text and the number of tool results so far. Results are checked in two places: the wording of
 * dialogs and buttons, and the files under cwd. Steps inside a test are cumulative, so moving one
 * changes the counts that later ones expect.
 */
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import type { Question, Script } from "../tools/model-provider";
import { askAgent, isRead, turnHasEnded } from "./frame/agent";
import { messagesOf, send } from "./frame/chat";
import { test } from "./frame/test";

function answer({ text, toolNames, results }: Question): Script | undefined {
  if (toolNames.length === 0) return undefined;
  if (text.includes("待办") && results.length === 0)
    return { steps: [{ call: "mcp__planning__create_todo", with: { title: "买菜" } }] };
  if (results.length > 1 || !text.includes("写下")) return { steps: [{ say: "好了。" }] };
  if (results.length === 0) return { steps: [{ call: "Read", with: { file_path: "笔记.md" } }] };
  // Four files change here, two through Write and two through a shell loop. 笔记.md existed before
  // and the other three did not, hence "恢复 1 个文件，删除 3 个文件" in the dialog below.
  return {
    steps: [
      { call: "Write", with: { file_path: "笔记.md", content: "改过的" } },
      { call: "Write", with: { file_path: "新的.md", content: "新的" } },
      { call: "Bash", with: { command: "for one in 生成 另一个; do echo > $one.txt; done" } },
    ],
  };
}

test("a turn is taken back with its files and brought back, and a prompt is edited and sent again", async ({
  startAgent,
}) => {
  const files = { "笔记.md": "原来的" };
  const { page, cwd, provider } = await startAgent({ answer, files, permissionMode: "bypassPermissions" });
  // The note has to exist whenever this is called, since readFileSync throws on a missing file.
  const onDisk = () => [readFileSync(path.join(cwd, "笔记.md"), "utf8"), existsSync(path.join(cwd, "新的.md"))];
  // Names of missing files drop out, so after a complete rewind this adds nothing to the compared
  // array.
  const generated = () => ["生成.txt", "另一个.txt"].filter((name) => existsSync(path.join(cwd, name)));
  const prompts = messagesOf(page, "user");
  const dialog = page.getByRole("dialog");
  // Without exact, 回退 would also match 回退到这里, and a click on a locator with two matches fails.
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await askAgent(page, "请记住苹果");
  await askAgent(page, "请写下笔记");
  const changed = page.getByRole("group", { name: "本轮改动的文件" });
  await changed.getByRole("button", { name: "笔记.md" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "打开改动前的版本" }).click();
  await page.getByText("原来的", { exact: true }).waitFor();

  await button("回退到这里").click();
  await dialog.getByRole("list", { name: "将恢复" }).getByText("笔记.md").waitFor();
  await dialog.getByRole("list", { name: "将删除" }).getByText("新的.md").waitFor();
  await dialog.getByText("Agent 改过的 4 个文件会全部回到之前的样子。").waitFor();
  await button("回退").click();
  await dialog.getByText("撤回 1 轮对话，恢复 1 个文件，删除 3 个文件").waitFor();
  expect([...onDisk(), ...generated()]).toEqual(["原来的", false]);
  // What it has replaced can still be read.
  await button("笔记.md 的其他版本").click();
  await page.getByRole("menuitem", { name: "打开回退前的版本" }).click();
  // Who goes on before it is there finds it behind what they look at.
  await page.getByText("改过的", { exact: true }).waitFor();
  await button("完成").click();
  await expect.poll(() => prompts.count()).toBe(1);

  // The undo has to restore deleted files too, including the two that came from the shell command.
  await button("撤销").click();
  await page.getByText("已撤销这次回退").waitFor();
  await expect.poll(() => prompts.count()).toBe(2);
  expect([...onDisk(), ...generated()]).toEqual(["改过的", true, "生成.txt", "另一个.txt"]);

  const edited = page.getByRole("textbox", { name: "编辑消息" });
  const edit = (prompt: typeof prompts) => prompt.getByRole("button", { name: "修改重发" }).click();
  await edit(prompts.last());
  await edited.fill("请记住香蕉");
  // Neither another prompt nor a new window takes the words away.
  await edit(prompts.first());
  await edited.getByText("苹果").waitFor();
  await page.reload();
  await edit(prompts.last());
  await edited.getByText("请记住香蕉").waitFor();
  await edited.press("Enter");
  // Taking back the conversation alone leaves the disk as the withdrawn turn left it, which the
  // check of onDisk after the resend confirms. The new prompt has no 写下 in it, so its own turn
  // changes no file.
  await button("仅对话").click();
  await dialog.getByText("保持现在的样子").waitFor();
  await button("回退并发送").click();
  await dialog.waitFor({ state: "detached" });
  await prompts.filter({ hasText: "香蕉" }).waitFor();
  await turnHasEnded(page);
  expect(onDisk()).toEqual(["改过的", true]);

  // With nothing to lose but the answer, nobody is asked.
  const asked = () =>
    provider.requests.map(({ body }) => JSON.stringify(body)).filter((body) => body.includes('"tools":[{'));
  // Counting requests with a non-empty tool list leaves out the ones that answer declines. The
  // regenerated turn is a single 好了。 and so adds exactly one.
  const before = asked().length;
  await button("重新生成").click();
  await expect.poll(() => asked().length).toBe(before + 1);
  await turnHasEnded(page);
  // The last request shows what the model still knows. 请写下 is in the pattern so that a withdrawn
  // prompt left in the history would turn up as an extra match.
  expect(
    asked()
      .at(-1)!
      .match(/请记住..|请写下/g),
  ).toEqual(["请记住苹果", "请记住香蕉"]);
  expect([await prompts.count(), await button("撤销").count()]).toEqual([2, 0]);

  await askAgent(page, "记一个待办");
  await button("重新生成").click();
  await dialog.getByText("创建待办「买菜」").waitFor();
  await button("取消").click();

  // The turn must stay open while the buttons are counted; answer would end it at once with 好了。
  provider.play({ steps: ["silence"] });
  await send(page, "请等一下");
  await button("停止").waitFor();
  const offered = () => page.getByRole("button", { name: /^(修改重发|回退到.*|重新生成|从此处.*)$/ }).count();
  await expect.poll(offered).toBe(0);
  await isRead(page);
  await button("停止").click();
  await expect.poll(offered).toBeGreaterThan(0);
});

test("a document that a script of the agent has filled in goes back, and an undo leaves what has changed since", async ({
  startAgent,
}) => {
  // The shell command will be just "sh fill.sh": the contract's name comes from 名单, and $$ puts
  // the shell's process id into the log's name. The doubled backslash reaches printf as \0, which
  // writes a NUL byte, so the contract is not plain text before or after.
  const script = "for one in $(cat 名单); do printf '甲方：某公司\\0' > $one; done; touch 日志-$$.txt";
  function fill({ text, toolNames, results }: Question): Script | undefined {
    if (toolNames.length === 0) return undefined;
    if (!text.includes("填") || results.length > 1) return { steps: [{ say: "好了。" }] };
    if (results.length === 0) return { steps: [{ call: "Write", with: { file_path: "fill.sh", content: script } }] };
    return { steps: [{ call: "Bash", with: { command: "sh fill.sh" } }] };
  }
  const files = { "合同.docx": "甲方：\0", 名单: "合同.docx" };
  const { page, cwd } = await startAgent({ answer: fill, files, permissionMode: "bypassPermissions" });
  const contract = () => readFileSync(path.join(cwd, "合同.docx"), "utf8");
  const dialog = page.getByRole("dialog");
  await askAgent(page, "请记住苹果");
  await askAgent(page, "把合同填好");
  expect(contract()).toContain("某公司");

  await page.getByRole("button", { name: "回退到这里", exact: true }).click();
  await page.getByRole("button", { name: "回退", exact: true }).click();
  // Restored is the contract; deleted are fill.sh and the log file.
  await dialog.getByText("撤回 1 轮对话，恢复 1 个文件，删除 2 个文件").waitFor();
  expect(contract()).toBe(files["合同.docx"]);

  await page.getByRole("button", { name: "完成", exact: true }).click();
  await page.getByRole("button", { name: "撤销", exact: true }).waitFor();
  // A change made after the rewind must survive the undo, which still brings fill.sh back.
  writeFileSync(path.join(cwd, "合同.docx"), "甲方：我改的");
  // As when the person comes back from the other program.
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByText("“合同.docx”之后又改过，会保持不变").waitFor();
  await page.getByRole("button", { name: "撤销", exact: true }).click();
  await page.getByText("“合同.docx”在回退之后又改过，没有还原").waitFor();
  expect(existsSync(path.join(cwd, "fill.sh"))).toBe(true);
  expect(contract()).toBe("甲方：我改的");
});

test("a rewind says which children stop, and they go on when it is undone", async ({ startAgent }) => {
  const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
  const task = { task: "慢慢查", title: "慢慢查", presetReference };
  // One function answers parent and child alike, so the order of the cases matters. A child stays
  // silent until it is told to continue, and that case comes first so that a resumed child is
  // answered even if its text also holds the child's introduction. The parent delegates once, says
  // 好了。 after the result, and sums up when told that its children have ended.
  function share({ text, toolNames, results }: Question): Script | undefined {
    if (toolNames.length === 0) return undefined;
    if (text.includes("请从中断的地方继续")) return { steps: [{ say: "查完了" }] };
    if (text.includes("你是 Riziro 协作 Agent")) return { steps: ["silence"] };
    if (text.includes("所有协作子会话均已结束")) return { steps: [{ say: "汇总好了。" }] };
    if (!text.includes("派人") || results.length > 0) return { steps: [{ say: "好了。" }] };
    return { steps: [{ call: "mcp__collaboration__delegate_agent", with: task }] };
  }
  const { page } = await startAgent({ answer: share, permissionMode: "bypassPermissions" });
  const dialog = page.getByRole("dialog");
  await askAgent(page, "你好");
  await askAgent(page, "派人去查");
  await page.getByText("仍在等待 1 个协作子会话").waitFor();
  await page.getByRole("button", { name: "回退到这里", exact: true }).click();
  await dialog.getByText("1 个正在工作的子会话会停止").waitFor();
  await page.getByRole("button", { name: "回退", exact: true }).click();
  await dialog.getByText("1 个正在工作的子会话已经停止").waitFor();
  await page.getByRole("button", { name: "完成", exact: true }).click();
  await page.getByRole("button", { name: "撤销", exact: true }).click();
  // This text needs the whole chain: the undo resumes the child, the child finishes, and the
  // parent is asked again.
  await messagesOf(page, "assistant").last().getByText("汇总好了").waitFor();
});
