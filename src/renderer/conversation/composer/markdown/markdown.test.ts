/*
 * Checks that Markdown survives the way into a document and back, that clipboard HTML becomes the
 * expected Markdown, and that copied parts and chips keep their form. Most cases share one schema
 * without chips; the last group builds its own, since chips need node types of their own.
 * Comparing written text makes the reader and the writer check each other.
 */
import { getSchema } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { expect, test } from "vitest";
import { chipExtensions } from "../editor/chips";
import { richText } from "../editor/extensions";
import { chipOf, fillInChips, readWithChips } from "./chips";
import { readClipboardHtml } from "./read-html";
import { readMarkdown } from "./read-markdown";
import { writeMarkdown, writeRange } from "./write-markdown";

const schema = getSchema(richText.extensions);
const docOf = (markdown: string): Node => schema.node("doc", null, readMarkdown(markdown, schema));

// Signs that are not read as formatting must come back unescaped and with their blanks intact.
// Lines with stars stay a paragraph, while lines with dashes become a list.
test.each([
  ["C:\\Users\\_a\\*.txt 和 __init__ 和 $a_1 \\* b$ &amp; <div>", "paragraph"],
  ["Traceback:\n  File a\n\n\n    x  = 1\n\t* y\n", "paragraph paragraph"],
  ["\n\n甲 \n\n", "paragraph paragraph paragraph"],
  ["行\n".repeat(40), "paragraph paragraph paragraph"],
  [">".repeat(5000), "paragraph"],
  ["# 注释\nls -l", "paragraph"],
  ["* 星号\n* 列表", "paragraph"],
  [
    "# 题\n\n- 甲\n  - 乙\n- [x] 丙\n\n5. 五\n6. 六\n\n> 引\n> 文\n\n---",
    "heading bulletList orderedList blockquote horizontalRule",
  ],
  ["前\n\n````md\n```\n\n  缩进\n````\n\n\n\n后", "paragraph codeBlock paragraph paragraph"],
  ["| 甲 | 乙 |\n| --- | --- |\n| a\\|b | `c` |", "table"],
])("text %# comes back as it was", (text, blocks) => {
  const doc = docOf(text);
  expect(writeMarkdown(doc)).toBe(text);
  // The text alone would also match if everything were read as plain paragraphs, so the kinds of
  // block are compared too.
  expect(doc.children.map(({ type }) => type.name).join(" ")).toBe(blocks);
});

// Table rows are filled up to the widest, and a merged cell leaves empty ones behind it. Blanks
// and brackets in an address are percent-encoded, as they could end it early in Markdown.
// Undefined means the HTML offers no formatting worth keeping, and pasting then falls back to the
// plain text.
test.each([
  ["<b>粗 <i>斜</i> </b>后&nbsp;<code>a`b</code>", "**粗 *斜*** 后 ``a`b``"],
  ['<a href="https://a.cn/x (1)">链</a><a href="javascript:alert(1)">坏</a>', "[链](https://a.cn/x%20%281%29)坏"],
  ['<img src="https://a.cn/p.png" alt="图"><img src="data:image/png;base64,AA">', "![图](https://a.cn/p.png)"],
  ["<h2>题</h2><script>alert(1)</script><style>p{}</style><div>一</div><div>二</div>", "## 题\n\n一\n\n二"],
  ['<pre><code class="language-py"><div>if a:</div><div>  b</div></code></pre>', "```py\nif a:\n  b\n```"],
  ["<table><tr><td>1<td>2<tr><td>3<br>4<td>5<td>6</table>", "| 1 | 2 |  |\n| --- | --- | --- |\n| 3 4 | 5 | 6 |"],
  [
    "<table><tr><th rowspan=2>部门<th colspan=2>金额<tr><td>税前<td>税后<tr><td>研发<td>1<td>2</table>",
    "| 部门 | 金额 |  |\n| --- | --- | --- |\n|  | 税前 | 税后 |\n| 研发 | 1 | 2 |",
  ],
  ["<p>前</p><ul><li>外<!--StartFragment-->内<!-- endfragment -->外</ul><p>后</p>", "- 内"],
  ['<span class="katex"><math><mi>x</mi><annotation>x^2</annotation></math><span>x2</span></span>', "$x^2$"],
  ["<div><span>只有颜色</span></div>", undefined],
  ['<div style="font-family: monospace; white-space: pre"><b>$</b> ls</div>', undefined],
])("pasted %s", (html, markdown) => {
  const doc = readClipboardHtml(html, schema);
  expect(doc && writeMarkdown(doc)).toBe(markdown);
});

// Places count node borders as well as characters. In the list, 甲 starts at 3, behind the openings
// of list, item and paragraph; two closings and two openings later 乙 spans 8 to 9. A cut through
// bold text closes the mark again, and a part of a code block comes without its fence.
test.each([
  ["甲**乙丙**丁", 1, 3, "甲**乙**"],
  ["```\na*b\n```", 1, 4, "a*b"],
  ["- 甲\n- 乙", 3, 9, "- 甲\n- 乙"],
])("a part of %j is copied", (text, from, to, copied) => expect(writeRange(docOf(text), from, to)).toBe(copied));

/**
 * The pipes, the blank line and the dash would break a table cell or a list item if they were read
 * as Markdown.
 */
const quote = '<quoted_file path="a.md">\n| **甲** |\n\n- 乙\n</quoted_file>';
test.each([
  [`- 看 @file:__init__.py 和${quote}\n- &session:s1\n\n> **${quote}**`, 4],
  [`| 甲 |\n| --- |\n| ${quote} |`, 1],
  ["```\n@file:a\n```\n\n@file:b", 1],
])("the chips of text %# come back as they were", (text, count) => {
  // Building the schema must not ask for the rules; doing so would fail the test.
  const withChips = getSchema([...richText.extensions, ...chipExtensions(() => expect.unreachable())]);
  const doc = withChips.node("doc", null, readWithChips(text, withChips, readMarkdown));
  doc.descendants((node) => void (chipOf(node) && count--));
  // The count has run down to 0 only if exactly the expected number of chips was found.
  expect([count, fillInChips(writeMarkdown(doc), doc.content)]).toEqual([0, text]);
});
