import { expect, test } from "vitest";
import { withEnclosedCharacters } from ".";

const run = (content: string) => `<w:r><w:rPr><w:b/></w:rPr>${content}</w:r>`;
const mark = (type: string) => run(`<w:fldChar w:fldCharType="${type}"/>`);
const field = (...code: string[]) =>
  mark("begin") + code.map((part) => run(`<w:instrText>${part}</w:instrText>`)).join("") + mark("end");

test.each([
  [field(" ", "eq \\o\\ac(○,", "1", ")"), "①"],
  [field("eq \\o\\ac(○,21)"), "㉑"],
  [field("eq \\o\\ac(○,36)"), "㊱"],
  [field("eq \\o\\ac(○,三)"), "㊂"],
  [field("eq \\o\\ac(□,急)"), "急\u20de"],
])("%s shows %s", (xml, letter) => {
  const page = field("PAGE") + run("<w:t>甲</w:t>");
  expect(withEnclosedCharacters(page + xml + page)).toBe(page + run(`<w:t>${letter}</w:t>`) + page);
});

test("a field that goes on for megabytes hinders nobody from reading the others", () => {
  const long = `<w:r><w:fldChar w:fldCharType="begin"/></w:r>${"<w:r><w:t>目录</w:t></w:r>".repeat(600_000)}`;
  expect(withEnclosedCharacters(long + field("eq \\o\\ac(○,1)")).slice(long.length)).toContain("①");
});
