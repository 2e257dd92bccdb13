import { mkdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { askAgent, reply, turnHasEnded } from "./frame/agent";
import { composerOf, lastAsked, messagesOf } from "./frame/chat";
import { dropFiles } from "./frame/drag";
import { test } from "./frame/test";

test("an agent gets what is dropped, mentioned and quoted, and a draft keeps all of it", async ({
  startAgent,
  skip,
}) => {
  skip(Boolean(process.env.ON_CORE), "an empty folder and a file of 150 MB do not go to another machine");
  const { page, provider, riziro, sessionId } = await startAgent({
    files: { "资料/年度 报告.md": "", "__init__.py": "" },
  });
  const editor = composerOf(page);
  const chips = () => editor.locator("[data-chip]").allTextContents();
  provider.play(
    reply({ call: "TaskCreate", with: { subject: "核对数字", description: "逐项" } }),
    reply({ call: "TaskUpdate", with: { taskId: "1", status: "completed" } }),
    reply({ say: "第一段。\n\n收入**增长**了三成。" }),
  );
  await askAgent(page, "看看今年");
  await page
    .getByRole("region", { name: "任务进度" })
    .filter({ hasText: /1\/1.*核对数字/ })
    .waitFor();
  const other = await page.evaluate(async (id) => {
    const { channelId, workspaceId } = (await window.desktopAPI.listAgentSessions()).find((each) => each.id === id)!;
    return window.desktopAPI.createAgentSession("上周周报", channelId ?? undefined, workspaceId ?? undefined);
  }, sessionId);

  const [folder, small, large] = ["素材", "小.csv", "大.bin"].map((name) => path.join(riziro.home, name));
  mkdirSync(folder!);
  for (const file of [small!, large!]) writeFileSync(file, "a,1");
  truncateSync(large!, 150 * 1024 * 1024);
  await dropFiles(editor, folder!, small!, large!);
  await page.getByText("已将大文件作为附加文件引用：大.bin").waitFor();

  // The Enter of the input method chooses nothing, and one that is quicker than the search waits for it.
  await editor.pressSequentially("比较@");
  await page.getByRole("option", { name: "素材" }).waitFor();
  const inputMethod = await page.context().newCDPSession(page);
  await inputMethod.send("Input.imeSetComposition", { text: "bao gao", selectionStart: 7, selectionEnd: 7 });
  await inputMethod.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 });
  await inputMethod.send("Input.insertText", { text: "报告" });
  await page.getByRole("option", { name: "年度 报告.md" }).waitFor();
  await page.keyboard.press("Enter");
  // Nor does who writes on at once lose anything.
  await page.keyboard.type("@__in\n和&周报\n");
  await expect.poll(chips).toHaveLength(4);
  await page.keyboard.type("按/excel\n");
  await expect.poll(chips).toHaveLength(5);

  const passage = messagesOf(page, "assistant").getByText("了三成");
  await passage.selectText();
  await passage.click({ button: "right", position: { x: 8, y: 12 } });
  await page.getByRole("menuitem", { name: "引用到输入框" }).click();
  await page.locator(".quote-source-marker__num").getByText("1").waitFor();
  const written = ["@素材", "@年度 报告.md", "@__init__.py", "上周周报×", "Excel 表格", "1收入增长了三成。×"];
  await expect.poll(chips).toEqual(written);
  await page.reload();
  await expect.poll(chips).toEqual(written);

  provider.play(reply({ say: "比较好了" }));
  await page.getByRole("button", { name: /^模型与思考/ }).waitFor();
  await editor.press("Enter");
  await page.getByText("比较好了").waitFor();
  await turnHasEnded(page);
  const asked = lastAsked(provider).replaceAll("\\n", "\n").replaceAll('\\"', '"');
  expect(asked).toContain(
    `比较@file:"资料/年度 报告.md" @file:__init__.py 和&session:${other.id} 按/skill:xlsx [引用 1]`,
  );
  expect(asked).toContain("- xlsx: explicit");
  expect(asked).toMatch(/<quoted_context ref="1" [^>]*role="assistant">\n收入增长了三成。\n<\/quoted_context>/);
  for (const told of [folder, `- 大.bin: ${large}\n`, `<session id="${other.id}"`]) expect(asked).toContain(told);
  expect(readFileSync(/- 小\.csv: (.+)/.exec(asked)![1]!, "utf8")).toBe("a,1");
  expect(await messagesOf(page, "user").last().locator("[data-file-chip]").allTextContents()).toEqual([
    "小.csv",
    "大.bin",
    "素材",
    "年度 报告.md",
    "__init__.py",
  ]);
  const question = messagesOf(page, "user").last();
  await question.locator("[data-file-chip$='素材/'] svg.lucide-folder").waitFor();

  // Who edits it finds the chips again.
  await question.hover();
  await question.getByRole("button", { name: "修改重发" }).click();
  const edited = page.getByRole("textbox", { name: "编辑消息" });
  await expect.poll(() => edited.locator("[data-chip]").allTextContents()).toEqual(written.slice(0, -1));
});
