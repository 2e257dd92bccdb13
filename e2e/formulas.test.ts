/*
 * Takes a reply with formulas through the clipboard into the notes and compares the stored
 * Markdown with what was written. The reply is rendered first, then copied in part and as a whole,
 * pasted after some typed text, and finally shown in reading mode.
 */
import { existsSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import { ask, messagesOf } from "./frame/chat";
import { test } from "./frame/test";

test("a formula goes from a reply into the notes as it was written, and can be written there", async ({
  startChat,
}) => {
  const { page, riziro, provider } = await startChat();
  // Three formulas, one of them with bars inside a table cell. The lone `$5` is a price and must
  // not become a fourth.
  const say = "由 \\(d_k\\) 得 $\\ce{H2O}$，**见**：\n\n| 距离 | 值 |\n| - | - |\n| $|x-y|$ | $5 |";
  provider.play({ steps: [{ say }] });
  await ask(page, "请答");
  const reply = messagesOf(page, "assistant");
  await expect.poll(() => reply.locator(".katex").count()).toBe(3);
  await reply.locator(".katex").first().click({ clickCount: 2 });
  await page.keyboard.press("ControlOrMeta+C");
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("$d_k$");

  await reply.hover();
  await reply.getByRole("button", { name: "复制", exact: true }).click();
  await page.getByRole("tab", { name: "草稿纸" }).click();
  const notes = page.getByRole("textbox", { name: "草稿纸" });
  await notes.click();
  await page.keyboard.type("又 $a^2$ 价 $5");
  await page.keyboard.press("Enter");
  await page.keyboard.press("ControlOrMeta+V");
  const stored = path.join(riziro.root, "scratch-pad.md");
  // Two things change on the way: `\(d_k\)` is written with dollars, and the table's rule gets
  // three dashes. Bars and prices stay as they were.
  const written =
    "又 $a^2$ 价 $5\n\n由 $d_k$ 得 $\\ce{H2O}$，**见**：\n\n| 距离 | 值 |\n| --- | --- |\n| $|x-y|$ | $5 |";
  // Until the first save there is no file, and reading it would throw.
  await expect.poll(() => existsSync(stored) && readFileSync(stored, "utf8").trim()).toBe(written);
  await page.getByRole("button", { name: "阅读" }).click();
  // The three from the reply and the one typed here.
  await expect.poll(() => page.locator(".riziro-document .katex").count()).toBe(4);
});
