import { expect, test } from "vitest";
import { canonicalJson } from "./canonical-json";
import { searchPattern, snippetAround } from "./search-text";
import { titleFromText } from "./titles";

test("equal records have one canonical text", () => {
  expect(canonicalJson({ b: [1, { d: null, c: "文" }], a: true, gone: undefined })).toBe(
    canonicalJson(Object.assign(Object.create(null), { a: true, b: [1, { c: "文", d: null }] })),
  );
});

test.each([
  ["a time that JSON would turn into text", new Date(0)],
  ["an absent element", [1, undefined]],
  ["a gap", new Array(2)],
  ["no number", { a: NaN }],
  ["a key that reaches into every object", JSON.parse('{"__proto__":1}')],
  ["nothing", undefined],
])("%s has none", (_, value) => {
  expect(() => canonicalJson(value)).toThrow("Chat规范字段无效");
});

test.each([
  ["HELLO 世界", "说了一句 hello 世界 就走了", "hello 世界"],
  ["a.b(c", "找 A.B(C 而不是 axb(c", "A.B(C"],
  ["第二行", `${"长".repeat(99)}😀${"文".repeat(28)}\n第二行\n${"后".repeat(200)}`, "第二行"],
])("%s is found and marked in its snippet", (query, text, match) => {
  const found = searchPattern(query).exec(text)!;
  const { snippet, matchStart } = snippetAround(text, found.index, query.length);
  expect(snippet.slice(matchStart, matchStart + query.length)).toBe(match);
  expect(snippet.length).toBeLessThanOrEqual(query.length + 121);
  expect(snippet).not.toMatch(/\n|\p{Surrogate}/u);
});

test.each([
  ["  帮我\n写一份  周报 ", "帮我 写一份 周报"],
  [" \n", undefined],
  ["😀".repeat(50), `${"😀".repeat(40)}…`],
])("the title out of %j is %j", (text, title) => {
  expect(titleFromText(text)).toBe(title);
});
