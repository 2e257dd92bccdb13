/*
 * Reads `checked` for each item of one parsed list: null marks an ordinary item, as with the
 * backslash or with "乙" directly behind the box.
 */
import type { List } from "mdast";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { expect, test } from "vitest";
import { markdownSyntax } from "./syntax";

test("a box without words is an empty task, unless a backslash says otherwise", () => {
  const text = "- [ ]\n- [X] \n- [x] 甲\n- \\[ ]\n- [ ]乙\n- [ ]\n  - 丙";
  const list = unified().use(remarkParse).use(markdownSyntax).parse(text).children[0] as List;
  expect(list.children.map(({ checked }) => checked)).toEqual([false, true, true, null, null, false]);
});
