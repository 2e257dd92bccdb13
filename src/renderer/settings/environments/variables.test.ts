/*
 * Checks that variables survive being parsed and written, and that malformed lines are refused.
 */
import { expect, test } from "vitest";
import { parseVariables, writeVariables } from "./variables";

test("lines become variables, and back", () => {
  const variables = parseVariables("# 工具\r\nA=b=c\n\n B = x \nEMPTY=\nB=y");
  expect(variables).toEqual({ A: "b=c", B: "y", EMPTY: "" });
  expect(parseVariables(writeVariables(variables))).toEqual(variables);
});

test.each([
  ["A=1\n#\n=x", "第 3 行需为 KEY=VALUE"],
  ["A", "第 1 行需为 KEY=VALUE"],
  ["1A=x", "第 1 行的变量名无效: 1A"],
])("%j is refused", (text, refusal) => {
  expect(() => parseVariables(text)).toThrow(refusal);
});
