/*
 * Opens files beside the conversation while the same files are rewritten, removed or renamed, and
 * checks that typed words and the reader's place survive. Several tests write to the project
 * folder behind the window's back, wait for what the window then shows, and read the disk again to
 * see what saving did. Unsaved text is expected to belong to the file and not to a view, so it has
 * to outlive its tab, its window and a change of session. The other tests count search hits across
 * formatting and character widths, or open files too large to be drawn whole.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { commitFiles, writeFiles } from "../tools/sample-repository";
import { askAgent, reply } from "./frame/agent";
import { composerOf, lastAsked, messagesOf } from "./frame/chat";
import { reachWithPointer } from "./frame/riziro";
import { test } from "./frame/test";

test("a text is searched, changed and saved beside the agent, and nobody's words are lost", async ({ startAgent }) => {
  const { page, cwd } = await startAgent({ project: true });
  // Files, conversation and preview stand side by side.
  await page.setViewportSize({ width: 1900, height: 900 });
  // Both files are committed, but code.ts is then rewritten, so that it stands among the changes
  // when the last steps look there.
  commitFiles(cwd, { "notes.txt": "第一行\n第二行\n", "code.ts": "const before = 1;\n" });
  writeFiles(cwd, { "code.ts": "const after = 2;\n" });
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const text = page.getByRole("textbox", { name: "notes.txt" });
  const openNotes = () => panel.getByRole("treeitem", { name: "notes.txt", exact: true }).click();

  await page.keyboard.press("ControlOrMeta+Shift+B");
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  await openNotes();
  await text.getByText("第二行").click();
  await page.keyboard.press("ControlOrMeta+f");
  await page.getByRole("textbox", { name: "在文件中查找" }).fill("行");
  // 行 occurs once in each of the two lines. The filter takes the total alone, so it doesn't matter
  // which hit is the current one.
  await page.getByRole("status").filter({ hasText: "/2" }).waitFor();
  await page.keyboard.press("Escape");

  await text.getByText("第二行").click();
  await page.keyboard.press("End");
  await page.keyboard.type("，我写的");
  // The button is there while words are unsaved. Waiting for it makes sure that the typing has
  // arrived before the file changes underneath.
  await page.getByRole("button", { name: "保存", exact: true }).waitFor();
  writeFiles(cwd, { "notes.txt": "Agent 写的\n" });
  await page.getByText("这个文件已在别处改动").waitFor();
  // Closing the tab must not drop the draft: opened again, the file shows the typed words and not
  // those that now stand on disk.
  await page.getByRole("button", { name: "关闭 notes.txt" }).click();
  await openNotes();
  await text.getByText("第二行，我写的").waitFor();
  await page.getByRole("button", { name: "保存", exact: true }).click();
  // Saving over a change made elsewhere asks first, with the focus on 取消, so that a hasty Enter
  // overwrites nothing.
  await expect.poll(() => page.locator(":focus").textContent()).toBe("取消");
  await page.getByRole("button", { name: "比较两份内容" }).click();
  await page.getByRole("dialog", { name: "比较两份内容" }).getByText("Agent 写的").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "用我的内容覆盖" }).click();
  const saved = () => readFileSync(path.join(cwd, "notes.txt"), "utf8");
  await expect.poll(saved).toBe("第一行\n第二行，我写的\n");
  await page.getByRole("alertdialog").waitFor({ state: "detached" });
  // The old button has to be gone before the next words are typed, or the wait for it further down
  // would be met too early.
  await page.getByRole("button", { name: "保存", exact: true }).waitFor({ state: "detached" });

  await text.getByText("第二行").click();
  await page.keyboard.press("End");
  await page.keyboard.type("的");
  await page.getByRole("button", { name: "保存", exact: true }).waitFor();
  // The file goes while 的 is still unsaved. Putting it back has to write the whole text with the
  // new word, not the state that was last saved.
  rmSync(path.join(cwd, "notes.txt"));
  await page.getByRole("button", { name: "把未保存的修改存回原处" }).click();
  await text.getByText("第二行，我写的的").waitFor();
  await expect.poll(saved).toBe("第一行\n第二行，我写的的\n");

  await panel.getByRole("button", { name: "改动", exact: true }).click();
  await panel.getByRole("button", { name: "code.ts" }).click();
  await page.getByText("const after = 2;").waitFor();
});

test("what is partly bold or written in other widths is found as it stands there, in files, changes and talks", async ({
  startAgent,
}) => {
  const { page, cwd, provider } = await startAgent({ project: true });
  await page.setViewportSize({ width: 1900, height: 900 });
  // Each paragraph holds 重要条款 twice, but never in one piece: first the bold ends and a line break
  // follows, then a link ends in the middle. 45 paragraphs make the 90 hits expected below, so
  // neither the title nor the address of the link may count.
  const paragraph = "<p>其中<b>重要</b>\n  条款（含税）和<a href=#重要条款>重要</a>条款</p>";
  commitFiles(cwd, { "合同.html": `<title>重要条款</title>${paragraph.repeat(45)}`, "价格.txt": "旧\n" });
  // Digits and brackets are full-width here, while the query below is typed in half-width. The 6 ×
  // 20 = 120 characters behind them give the costly pattern further down something to try its
  // splits on.
  writeFiles(cwd, { "价格.txt": `１００元（含税），${"由甲方支付。".repeat(20)}\n` });
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const field = page.getByRole("textbox", { name: "在文件中查找" });
  const isCounted = (count: string) => page.getByRole("search").getByText(count, { exact: true }).waitFor();

  await page.keyboard.press("ControlOrMeta+Shift+B");
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  await panel.getByRole("treeitem", { name: "合同.html", exact: true }).click();
  // The page is drawn in a frame within a frame, so both have to be entered before its text can be
  // found.
  const last = page.frameLocator("iframe").frameLocator("iframe").getByText("其中").last();
  await last.waitFor();
  await page.keyboard.press("ControlOrMeta+f");
  await field.fill("重要条款");
  await isCounted("1/90");
  // One step back from the first hit goes round to the last, which stands far below and has to be
  // scrolled into view.
  await page.keyboard.press("Shift+Enter");
  await isCounted("90/90");
  await expect.poll(() => last.evaluate((line) => line.getBoundingClientRect().bottom <= innerHeight)).toBe(true);
  // One paragraph is left of 45. The search has to run again by itself and bring its place, 90
  // until now, back into the range of two hits.
  writeFiles(cwd, { "合同.html": paragraph });
  await isCounted("2/2");
  await page.getByRole("button", { name: "关闭 合同.html" }).click();

  await panel.getByRole("button", { name: "改动", exact: true }).click();
  await panel.getByRole("button", { name: "价格.txt" }).click();
  await page.getByText("１００元").waitFor();
  await page.keyboard.press("ControlOrMeta+f");
  await field.fill("100元(含税)");
  await isCounted("1/1");
  // Brackets stand on both sides of 含税, so it still counts as a whole word.
  await page.getByRole("button", { name: "全词匹配" }).click();
  await field.fill("含税");
  await isCounted("1/1");
  await page.getByRole("button", { name: "正则表达式" }).click();
  // This second click turns the whole word rule off again, so that the pattern is tried without
  // it.
  await page.getByRole("button", { name: "全词匹配" }).click();
  await field.fill("１.+税");
  await isCounted("1/1");
  // It would take hours, in which the window must stay usable.
  await field.fill("^(.+)+(.+)+(.+)+(.+)+(.+)+%");
  await page.getByRole("search").getByText("表达式太费时").waitFor();
  await page.keyboard.press("Escape");

  provider.play(reply({ say: `其中**重要**条款\n\n${"别的\n\n".repeat(40)}` }));
  await askAgent(page, "看看");
  await page.getByRole("button", { name: "搜索消息" }).click();
  await page.getByRole("searchbox", { name: "搜索这个对话" }).fill("重要条款");
  await page.getByText("这个会话里有 1 条消息匹配").waitFor();
  await page.keyboard.press("Enter");
  // A range turned into a string gives the words it covers. One range with the whole phrase shows
  // that the mark runs on across the end of the bold part.
  await expect.poll(() => page.evaluate(() => [...CSS.highlights.get("found")!].map(String))).toEqual(["重要条款"]);
});

test("a file that two sessions show has one text: what an agent has added since it was saved is not written over", async ({
  startAgent,
}) => {
  const { page, cwd, sessionId } = await startAgent({ project: true });
  await page.setViewportSize({ width: 1900, height: 900 });
  writeFiles(cwd, { "notes.txt": "第一行\n" });
  const onDisk = () => readFileSync(path.join(cwd, "notes.txt"), "utf8");
  const panel = page.getByRole("complementary", { name: "文件面板" });
  // The first session can keep its own view of the file while the second is in front. The filter
  // leaves out a hidden one, which would match by name as well.
  const text = page.getByRole("textbox", { name: "notes.txt" }).filter({ visible: true });
  const save = page.getByRole("button", { name: "保存", exact: true }).filter({ visible: true });
  async function open(): Promise<void> {
    await panel.getByRole("button", { name: "项目", exact: true }).click();
    await panel.getByRole("treeitem", { name: "notes.txt", exact: true }).click();
  }
  async function write(words: string): Promise<void> {
    // Words go to the end of the first line, while the agent's lines are added below it. This
    // keeps the two kinds of change apart.
    await text.getByText("第一行").click();
    await page.keyboard.press("End");
    await page.keyboard.type(words);
  }

  await askAgent(page, "一号");
  // It stays open beside the next session.
  await page.keyboard.press("ControlOrMeta+Shift+B");
  await open();
  await write("甲");
  await page.keyboard.press("ControlOrMeta+n");
  // Until the first session has lost its active mark, open() could still act on the panel of that
  // session.
  await page.locator(`[data-tab-id="${sessionId}"][data-active]`).waitFor({ state: "detached" });
  await open();
  // Nothing has been saved yet, so 甲 can't come from the disk: the second session shows the draft
  // of the first.
  await text.getByText("第一行甲").waitFor();
  await save.click();
  await expect.poll(onDisk).toBe("第一行甲\n");
  // The agent adds its line after the second session has saved. The first session has to take it
  // in before its next save, or that save would write the line away.
  writeFiles(cwd, { "notes.txt": "第一行甲\nAgent 加的\n" });

  await page.locator(`[data-tab-id="${sessionId}"]`).click();
  await text.getByText("Agent 加的").waitFor();
  await write("乙");
  await save.click();
  await expect.poll(onDisk).toBe("第一行甲乙\nAgent 加的\n");

  // Both write at once, each in lines of their own.
  await write("丙");
  writeFiles(cwd, { "notes.txt": "第一行甲乙\nAgent 加的\n又加的\n" });
  await page.getByText("这个文件已在别处改动").filter({ visible: true }).waitFor();
  // Unlike in the first test, the two sides have changed different lines, so saving joins them
  // without a question: 丙 comes from the window, 又加的 from the disk.
  await save.click();
  await expect.poll(onDisk).toBe("第一行甲乙丙\nAgent 加的\n又加的\n");
  await text.getByText("又加的").waitFor();
});

test("a file in a window of its own and in the panel has one text, which outlives both and is saved in either", async ({
  startAgent,
}) => {
  const { page, riziro, cwd } = await startAgent({ project: true });
  await page.setViewportSize({ width: 1900, height: 900 });
  writeFiles(cwd, { "notes.txt": "第一行\n" });
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const row = panel.getByRole("treeitem", { name: "notes.txt", exact: true });
  const textIn = (window: Page) => window.getByRole("textbox", { name: "notes.txt" });
  async function write(window: Page, words: string): Promise<void> {
    await textIn(window).getByText("第一行").click();
    await window.keyboard.press("End");
    await window.keyboard.type(words);
    await window.getByRole("button", { name: "保存", exact: true }).waitFor();
  }

  async function openOwnWindow(): Promise<Page> {
    await row.click({ button: "right" });
    await page.getByRole("menuitem", { name: "在新窗口打开" }).click();
    // Exactly two windows have to be open, so that the one that isn't `page` must be the new one.
    // A window left over from before would break this.
    await expect.poll(() => riziro.windows().length).toBe(2);
    const own = riziro.windows().find((each) => each !== page)!;
    await reachWithPointer(own);
    return own;
  }

  await page.keyboard.press("ControlOrMeta+Shift+B");
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  const own = await openOwnWindow();
  await write(own, "，我补的");

  await row.click();
  await textIn(page).getByText("第一行，我补的").waitFor();
  // The panel shows the file by now, so this second change has to reach a view that is already
  // open, not just one that is opened later.
  await write(own, "，又补的");
  await textIn(page).getByText("第一行，我补的，又补的").waitFor();
  await page.getByRole("button", { name: "关闭 notes.txt" }).click();

  // The tab in the panel is closed already, so after this no view shows the file. Its unsaved
  // words have to be there all the same when it is opened again. The call isn't waited for, since
  // the window that would answer is going away.
  await own.evaluate(() => void window.desktopAPI.windowClose());
  await expect.poll(() => riziro.windows().length).toBe(1);
  await row.click();
  await textIn(page).getByText("第一行，我补的，又补的").waitFor();

  const again = await openOwnWindow();
  await again.getByRole("button", { name: "保存", exact: true }).click();
  // Saved in one window, the file counts as saved in the other too, whose button goes without a
  // click.
  await page.getByRole("button", { name: "保存", exact: true }).waitFor({ state: "detached" });
  await textIn(page).getByText("第一行，我补的，又补的").waitFor();
  expect(readFileSync(path.join(cwd, "notes.txt"), "utf8")).toBe("第一行，我补的，又补的\n");
});

test("the file panel that is opened in one session covers no document of another", async ({ startAgent }) => {
  const { page, cwd, sessionId } = await startAgent({ project: true });
  writeFiles(cwd, { "notes.txt": "第一行\n" });
  const text = page.getByRole("textbox", { name: "notes.txt" }).filter({ visible: true });
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const togglePanel = () => page.keyboard.press("ControlOrMeta+Shift+B");
  await askAgent(page, "一号");
  await togglePanel();
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  await panel.getByRole("treeitem", { name: "notes.txt", exact: true }).click();
  await text.waitFor();

  await page.keyboard.press("ControlOrMeta+n");
  // The new session doesn't take over the document, but the open panel stays. The filter for
  // visible text makes a hidden document count as gone.
  await text.waitFor({ state: "detached" });
  await panel.waitFor();
  await togglePanel();
  await panel.waitFor({ state: "detached" });
  await togglePanel();
  await panel.waitFor();
  // The panel was closed and opened again in the second session. Back in the first, that must not
  // have put it in front of the document.
  await page.locator(`[data-tab-id="${sessionId}"]`).click();
  await text.waitFor();
});

test("a file that is renamed or moved stays the one that is shown, changed and mentioned", async ({ startAgent }) => {
  const { page, provider, cwd } = await startAgent({ project: true });
  await page.setViewportSize({ width: 1900, height: 900 });
  writeFiles(cwd, { "docs/草稿.md": "第一行\n" });
  const panel = page.getByRole("complementary", { name: "文件面板" });
  const row = (name: string) => panel.getByRole("treeitem", { name, exact: true });
  async function choose(name: string, entry: string): Promise<void> {
    await row(name).click({ button: "right" });
    await page.getByRole("menuitem", { name: entry }).click();
  }
  async function rename(name: string, next: string): Promise<void> {
    await choose(name, "重命名");
    await panel.getByRole("textbox", { name: "名称" }).fill(next);
    await page.keyboard.press("Enter");
    await row(next).waitFor();
  }

  await page.keyboard.press("ControlOrMeta+Shift+B");
  await panel.getByRole("button", { name: "项目", exact: true }).click();
  await row("docs").click();
  await row("草稿.md").click();
  await page.getByRole("button", { name: "编辑", exact: true }).click();
  await page
    .getByRole("textbox", { name: /^编辑 / })
    .getByText("第一行")
    .click();
  await page.keyboard.press("End");
  await page.keyboard.type("，我写的");
  // The mention is made while the file still has its first name and holds unsaved words, so both
  // have to follow the two renames below.
  await choose("草稿.md", "添加到聊天");
  const chip = composerOf(page).locator("[data-chip]");
  await chip.getByText("草稿.md").waitFor();

  await rename("草稿.md", "定稿.md");
  await chip.getByText("定稿.md").waitFor();
  // Now the folder changes and the name of the file doesn't. Whatever is tied to the full path has
  // to move along with it.
  await rename("docs", "文档");
  await page.getByRole("button", { name: "关闭 定稿.md" }).waitFor();
  // The dot between folder and file matches whichever separator the platform puts into the path.
  await page
    .getByRole("textbox", { name: /^编辑 .*文档.定稿\.md$/ })
    .getByText("第一行，我写的")
    .waitFor();
  await page.getByRole("button", { name: "保存", exact: true }).click();
  await expect.poll(() => readFileSync(path.join(cwd, "文档/定稿.md"), "utf8")).toBe("第一行，我写的\n");
  // Neither the old name nor a leftover of saving may stand beside the file.
  expect(readdirSync(path.join(cwd, "文档"))).toEqual(["定稿.md"]);
  provider.play(reply({ say: "好的" }));
  await composerOf(page).press("Enter");
  await messagesOf(page, "assistant").getByText("好的").waitFor();
  // Added as 草稿.md in docs, the mention is sent with the new folder and the new name.
  expect(lastAsked(provider)).toContain("@file:文档/定稿.md");
});

test("a long Markdown file stays at the reader's place when it is shown in another form", async ({ startAgent }) => {
  const section = (number: number) =>
    `## 第${number}节\n\n${"季度销售数据的汇总与分析。".repeat(12)}\n\n- 甲\n- 乙\n\n`;
  const text = Array.from({ length: 200 }, (_, index) => section(index + 1)).join("");
  const { page, provider } = await startAgent({ files: { "长文.md": text } });
  provider.play(reply({ say: "见 `长文.md`。" }));
  await askAgent(page, "看看");
  await messagesOf(page, "assistant").last().getByText("长文.md").click();
  const preview = page.locator("[data-preview-tab-id]");
  // A heading far away may not be drawn yet. Infinity then fails the comparisons below, so that
  // the polls go on instead of breaking off.
  const topOfHeading = () =>
    preview.getByText("第150节").evaluateAll(([heading]) => heading?.getBoundingClientRect().top ?? Infinity);
  await preview.getByText("第1节", { exact: true }).hover();
  // A slow page draws late, and by then the wheel can have gone too far.
  const firstDrawn = async () =>
    Number.parseInt(
      (
        await preview
          .getByText(/^第\d+节$/)
          .first()
          .innerText()
      ).slice(1),
    );
  await expect
    .poll(async () => {
      // Goes back once the drawn part begins behind section 150 and forward otherwise, so a turn
      // too many is made good by the next ones.
      await page.mouse.wheel(0, (await firstDrawn()) > 150 ? -500 : 500);
      return topOfHeading();
    })
    .toBeLessThan(500);
  // The last turn of the wheel must not move the next form.
  let stoodAt: number | undefined;
  // The left side is read before the assignment on the right takes place, so each round compares
  // the last position with a new one. The first round compares with undefined and can't pass; true
  // means two equal readings, 300 ms apart.
  await expect.poll(async () => stoodAt === (stoodAt = await topOfHeading()), { interval: 300 }).toBe(true);
  await preview.getByText("第150节").evaluate((heading) => heading.scrollIntoView());
  for (const form of ["编辑", "源码", "阅读"]) {
    await page.getByRole("button", { name: form, exact: true }).click();
    // A form that has lost the place would begin at section 1. Either heading ends this wait, so
    // the check of the position below is what decides.
    await preview.getByText("第1节", { exact: true }).or(preview.getByText("第150节")).first().waitFor();
    await expect.poll(topOfHeading).toSatisfy((top) => top > 0 && top < 700);
  }
});

test("what would take minutes to draw is drawn in part, as it is written or not at all", async ({ startAgent }) => {
  // Nine levels, each made of ten uses of the level below: a1 stands for 10 circles, a2 for 100
  // and a9 for a billion, though the file has about a hundred elements. Without its groups, 花.svg
  // keeps the one circle and has to be drawn.
  const uses = Array.from({ length: 9 }, (_, id) => `<g id="a${id + 1}">${`<use href="#a${id}"/>`.repeat(10)}</g>`);
  const bomb = `<svg xmlns="http://www.w3.org/2000/svg"><circle id="a0" r="9"/>${uses.join("")}</svg>`;
  // Without an argument, join puts commas between the names, which makes one CSV row of 200,000
  // columns.
  const columns = Array.from({ length: 200_000 }, (_, column) => `列${column + 1}`).join();
  const { page, provider } = await startAgent({
    files: {
      "图.svg": bomb,
      "花.svg": bomb.replace(/<g.*<\/g>/, ""),
      "宽.csv": `${columns}\n${columns}\n`,
      "长.md": "- 甲\n".repeat(300_000),
    },
  });
  provider.play(reply({ say: "![大图](图.svg) ![小图](花.svg) 见 `宽.csv`、`长.md` 和 `图.svg`。" }));
  await askAgent(page, "看看");
  const said = messagesOf(page, "assistant").last();
  await said.getByText("大图：图形太复杂，没有显示").waitFor();
  await said.getByRole("img", { name: "小图" }).waitFor();
  await said.getByText("图.svg", { exact: true }).click();
  await page.getByText("这张图的图形太复杂").waitFor();
  await said.getByText("宽.csv").click();
  await page.getByRole("columnheader", { name: "列3", exact: true }).waitFor();
  // The last column has to appear when the scroller stands at its right end, however many in
  // between were never drawn.
  await page.getByRole("table").evaluate((table) => (table.parentElement!.scrollLeft = table.scrollWidth));
  await page.getByRole("columnheader", { name: "列200000", exact: true }).waitFor();
  await said.getByText("长.md").click();
  // A list of 300,000 items opens in a text field, as it is written, instead of as a laid out
  // page.
  await page.getByRole("textbox", { name: "长.md" }).waitFor();
});
