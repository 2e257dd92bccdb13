/*
 * Renders ordered lists and reads back the numbers that the HTML carries in start and value.
 */
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import Markdown from "react-markdown";
import { expect, test } from "vitest";
import { markdownSyntax } from "./syntax";

// 8 follows 7 and needs no value; a start of 1 is left out.
test.each([
  ["3. 付款\n7. 违约\n8. 解除\n12. 争议", ["3", "7", "12"]],
  ["1. 甲\n1. 乙\n1. 丙", []],
  ["2. 甲\n3. 乙", ["2"]],
])("%j keeps its numbers", (children, numbers) => {
  const html = renderToStaticMarkup(createElement(Markdown, { remarkPlugins: markdownSyntax, children }));
  expect([...html.matchAll(/(?:start|value)="(\d+)"/g)].map(([, number]) => number)).toEqual(numbers);
});
