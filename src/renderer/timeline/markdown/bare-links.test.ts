/*
 * Runs real Markdown through the parser, with and without `bareLinks`, and compares the links and
 * the visible words.
 */
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import Markdown from "react-markdown";
import remarkGfm from "remark-gfm";
import { expect, test } from "vitest";
import { bareLinks } from "./bare-links";

test.each([
  ["（见 https://a.example/docs）然后重试", ["https://a.example/docs"]],
  ["见https://a.example/甲、https://b.example。", ["https://a.example/甲", "https://b.example"]],
  ["www.a.example，好", ["http://www.a.example"]],
  ["<https://a.example/甲（乙）>", ["https://a.example/甲（乙）"]],
  ["[甲，乙](https://a.example/)", ["https://a.example/"]],
])("%s", (children, addresses) => {
  const drawn = (plugins: (typeof bareLinks)[]) =>
    renderToStaticMarkup(createElement(Markdown, { remarkPlugins: [remarkGfm, ...plugins], children }));
  const words = (html: string) => html.replace(/<.*?>/g, "");
  // Rendered addresses are percent-encoded, so they are decoded before they are compared with the
  // Chinese ones.
  expect([...drawn([bareLinks]).matchAll(/href="(.*?)"/g)].map(([, href]) => decodeURI(href!))).toEqual(addresses);
  // Cutting a link may move its end, but must not lose or add a character.
  expect(words(drawn([bareLinks]))).toBe(words(drawn([])));
});
