/*
 * Names the top-level blocks of each text: behind indented code a list may begin with 2 or with an
 * empty item, while four spaces keep the line in the code and a paragraph takes it in.
 */
import remarkParse from "remark-parse";
import { unified } from "unified";
import { expect, test } from "vitest";
import { markdownSyntax } from "./syntax";

test.each([
  ["    npm install\n\n2. 启动\n3. 打开", "code list"],
  ["\tnpm install\n2) 启动", "code list"],
  ["    npm install\n-\n- 打开", "code list"],
  ["    npm install\n    2. 启动\n\n    完", "code"],
  ["先安装\n2. 启动", "paragraph"],
  ["先安装\n    2. 启动", "paragraph"],
])("%j is %s", (text, kinds) => {
  const { children } = unified().use(remarkParse).use(markdownSyntax).parse(text);
  expect(children.map(({ type }) => type).join(" ")).toBe(kinds);
});
