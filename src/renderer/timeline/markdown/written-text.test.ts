/*
 * Checks the two ways of showing link definitions and HTML comments: visible in a message, left
 * out in a file.
 */
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import Markdown from "react-markdown";
import { expect, test } from "vitest";
import { markdownSyntax } from "../../lib/markdown/syntax";
import { writtenText, type WrittenTextOptions } from "./written-text";

const text = "[日志]: https://a.example\n\n甲 <!-- 乙 --><b>\n\n[1]: https://b.example";

test.each<[string, WrittenTextOptions, string]>([
  [
    "a message shows its sources and comments",
    { ownLines: 3 },
    '<p>[日志]: <a href="https://a.example">https://a.example</a></p>\n<p>甲 &lt;!-- 乙 --&gt;&lt;b&gt;</p>',
  ],
  ["those of a file are for who writes it", { ownLines: 3, isFile: true }, "<p>甲 &lt;b&gt;</p>"],
])("%s", (_, options, drawn) => {
  const remarkPlugins = [...markdownSyntax, [writtenText, options] as [typeof writtenText, WrittenTextOptions]];
  expect(renderToStaticMarkup(createElement(Markdown, { remarkPlugins, children: text })).trim()).toBe(drawn);
});
