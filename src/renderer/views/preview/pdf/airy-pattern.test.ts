/*
 * Checks that a query's pattern bridges blanks beside Chinese characters, but none inside a Latin
 * word.
 */
import { expect, test } from "vitest";
import { airyPattern } from "./airy-pattern";

test.each([
  ["第300章", "见 第 300 章", true],
  ["公司利益", "公司\n利益", true],
  ["a.b", "axb", false],
  ["(甲)", "( 甲 )", true],
  ["cat", "c at", false],
  ["New York", "New\nYork", true],
])("%s in %j", (query, text, isFound) => expect(new RegExp(airyPattern(query), "iu").test(text)).toBe(isFound));
