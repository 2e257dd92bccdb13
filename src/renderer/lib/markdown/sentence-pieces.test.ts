/*
 * Checks, mostly on finished markup, where addresses, code and formulas begin and end within a
 * sentence. `drawn` renders a text with the same plugins that the last test gives to the bare
 * parser, which is needed there because positions do not show in markup.
 */
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import Markdown from "react-markdown";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { expect, test } from "vitest";
import { markdownSyntax } from "./syntax";

const drawn = (children: string) =>
  renderToStaticMarkup(createElement(Markdown, { remarkPlugins: markdownSyntax, children }));

// Bare addresses end at Chinese punctuation, but between angle brackets or in the parentheses of a
// link they keep it, and spaces too. An address inside the text of a link makes no second link.
test.each([
  ["（见 https://a.example/docs）然后重试", ["https://a.example/docs"]],
  ["见https://a.example/甲、https://b.example。", ["https://a.example/甲", "https://b.example"]],
  ["www.a.example，好", ["http://www.a.example"]],
  ["<https://a.example/甲（乙）>", ["https://a.example/甲（乙）"]],
  ["[甲，乙](https://a.example/)", ["https://a.example/"]],
  ["[甲](https://a.example/甲，乙)", ["https://a.example/甲，乙"]],
  ["[见 https://a.example，乙](https://b.example)", ["https://b.example"]],
  ["[扫描件](扫描件 2026-11-20 14.32.pdf)，`[a](b c.pdf)`", ["扫描件 2026-11-20 14.32.pdf"]],
  ["官网 https://a.example/b_c_d/**重点**", ["https://a.example/b_c_d/"]],
])("the links of %s", (text, addresses) => {
  // Addresses are percent-encoded in the markup, so they are decoded before they are compared.
  const html = drawn(text);
  expect([...html.matchAll(/href="(.*?)"/g)].map(([, href]) => decodeURI(href!))).toEqual(addresses);
  // No character of this private use range may be left in what the reader sees.
  expect(html).not.toMatch(/[\uE000-\uE502]/);
});

test.each([
  [
    "官网是 https://a.example，**务必**从[这里](b)下载",
    '<p>官网是 <a href="https://a.example">https://a.example</a>，<strong>务必</strong>从<a href="b">这里</a>下载</p>',
  ],
  ["`a` b|c `d`", "<p><code>a</code> b|c <code>d</code></p>"],
  ["`a` b|c $x$ `d|e", /b\|c .*d\|e/],
  ["**$a*b*c$**", '<p><strong><code class="language-math math-inline">a*b*c</code></strong></p>'],
  ["$$\n- a\n\n= b\n$$", '<p><code class="language-math math-display">- a  = b</code></p>'],
  ["`$a$`\n\n    $b$", "<p><code>$a$</code></p>\n<pre><code>$b$\n</code></pre>"],
  [
    "| a | b |\n|-|-|\n| $|x|$ | `a || b` |",
    /<td><code class="language-math math-inline">\|x\|<\/code><\/td>\s*<td><code>a \|\| b<\/code><\/td>/,
  ],
])("%j is one piece to the parser", (text, html) => {
  // A string is the whole markup, a pattern only the part that matters.
  if (typeof html === "string") expect(drawn(text)).toBe(html);
  else expect(drawn(text)).toMatch(html);
});

test("what stands behind a formula knows its place", () => {
  const text = "甲 $$\na\n\nb\n$$ 乙 *丙*\n\n丁";
  const tree = unified().use(remarkParse).use(markdownSyntax).parse(text);
  const last = tree.children.at(-1)!.position!;
  expect(last.start).toEqual({ line: 7, column: 1, offset: text.indexOf("丁") });
});
