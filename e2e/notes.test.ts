/*
 * Checks that notes keep their look through saving and loading. Each row of edits holds a Markdown
 * text, the words to click, an edit and a piece of markup expected after it. The test writes the
 * text to the file, loads the page, edits, waits for the file to change, then loads again and
 * compares both renderings. The rows share one app, file and page, so each starts by overwriting
 * the file.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { test } from "./frame/test";

const notesOf = (page: Page) => page.getByRole("textbox", { name: "草稿纸" });

/** The elements and words of the notes, without what only looks or is room to write in. */
const shownIn = (page: Page) =>
  notesOf(page).evaluate((notes) => {
    const copy = notes.cloneNode(true) as HTMLElement;
    for (const box of copy.querySelectorAll("input")) box.replaceWith(box.closest("[data-checked=true]") ? "☑" : "☐");
    for (const extra of copy.querySelectorAll("figure > div, colgroup, label > span")) extra.remove();
    // The second selector also matches paragraphs of plain words; the textContent check spares
    // those.
    for (const room of copy.querySelectorAll("br.ProseMirror-trailingBreak, p:not(:has(:not(br)))")) {
      if (!room.textContent) room.remove();
    }
    return copy.innerHTML.replace(/<(\w+)[^>]*>/g, "<$1>");
  });

const press =
  (...keys: string[]) =>
  async (page: Page) => {
    for (const key of keys) {
      // A capital followed by a small letter, or a plus sign, marks a key to press, as in Enter or
      // Shift+End. Others, such as b or next, are typed.
      if (/^[A-Z][a-z]|\+/.test(key)) await page.keyboard.press(key);
      else await page.keyboard.type(key);
    }
  };
const click = (toolbar: string, button: string) => (page: Page) =>
  page.getByRole("toolbar", { name: toolbar }).getByRole("button", { name: button, exact: true }).click();

const edits: [before: string, at: string, edit: (page: Page) => Promise<void>, holds: string][] = [
  ["- [ ] 买菜", "买菜", press("Enter"), "☐"],
  ["- 甲\n\n  ```js\n  a\n  ```\n\n下文", "a", press("Enter", "b"), "<code>a\nb</code>"],
  ["- **重点**", "重点", press("Enter"), "<strong>重点</strong>"],
  ["~~旧的~~\n\n下文", "旧的", press("Home", "Enter"), "<s>旧的</s>"],
  ["- 甲\n- 乙", "甲", press("Enter", "Tab"), "<ul><li></li></ul>"],
  ["- 甲\n- 乙", "乙", press("Home", "[ ] "), "☐"],
  ["| 甲 |\n| - |\n| 乙 |", "甲", click("表格", "上方插入行"), "<td><p>甲</p></td>"],
  ["| 甲 |\n| - |\n| 乙 |", "甲", click("表格", "删除行"), "<th><p>乙</p></th>"],
  ["word ", "word", press("Home", "Shift+End", "Control+Shift+X", "End", "Control+Shift+X", "next"), "next"],
  ["- 甲\n\n  二\n- 乙", "甲", press("Enter"), "<li><p>二</p></li>"],
  ["甲\n\n```\n```\n\n乙", "甲", press("End", "Delete", "丙"), "甲丙"],
];

test("notes look the same when they are opened again", async ({ startRiziro }) => {
  const riziro = await startRiziro();
  const file = path.join(riziro.root, "scratch-pad.md");
  const page = await riziro.mainWindow();
  await page.getByRole("tab", { name: "草稿纸" }).click();
  for (const [before, at, edit, holds] of edits) {
    writeFileSync(file, before);
    await page.reload();
    await notesOf(page).getByText(at, { exact: true }).last().click();
    // The click lands somewhere within the words; End gives every edit the same starting point.
    await page.keyboard.press("End");
    await edit(page);
    const shown = await shownIn(page);
    // A soft check lets the remaining rows run after a failure.
    expect.soft(shown).toContain(holds);
    // Loading again before the edit is saved would bring back the old text.
    await expect.poll(() => readFileSync(file, "utf8")).not.toBe(before);
    await page.reload();
    await notesOf(page).waitFor();
    await expect.poll(() => shownIn(page), { message: readFileSync(file, "utf8") }).toBe(shown);
  }
});
