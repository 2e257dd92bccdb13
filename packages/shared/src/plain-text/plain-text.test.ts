/*
 * Pairs Markdown with the text that `plainTextOf` must make of it: nested marks, escapes, code,
 * formulas, and links whose addresses hold brackets or blanks.
 */
import { expect, test } from "vitest";
import { plainTextOf } from ".";

test.each([
  ["## 标题\n\n**重**与*轻*，~~旧~~", "标题\n\n重与轻，旧"],
  ["- a\\_b 与 2 * 3 * 4", "- a_b 与 2 * 3 * 4"],
  ["`**a**`\n```sh\n# b\n```", "**a**\n# b"],
  ["[文档](https://example.com)", "文档 (https://example.com)"],
  [
    "[纪要](纪要(1).docx)、[合同](<合同 终稿.docx>)、[扫描](扫描 1.pdf)",
    "纪要 (纪要(1).docx)、合同 (合同 终稿.docx)、扫描 (扫描 1.pdf)",
  ],
  ["由 \\(d_k\\) 与 $a*b*c$，**得**\n\\[x\\\\y\\]", "由 $d_k$ 与 $a*b*c$，得\n$$x\\\\y$$"],
])("%j is copied as %j", (markdown, text) => expect(plainTextOf(markdown)).toBe(text));
