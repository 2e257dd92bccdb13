/*
 * These tables pin down which texts count as names of files, for link addresses, for inline code
 * and for plain sentences. In the first two, a row that holds only its text expects undefined,
 * because `path && …` then yields the missing path itself. A third entry is the line that the
 * result must carry.
 */
import { expect, test } from "vitest";
import { fileAtAddress, fileInCode, splitAtPaths } from "./file-names";

// A column is dropped and a range keeps its first line. "100%.txt" cannot be decoded and so stays
// as written, while "%5C%5C…" shows that the check for another machine comes after decoding.
test.each([
  ["%E6%8A%A5%E5%91%8A.md#top", "报告.md"],
  ["src/total.ts:12:3", "src/total.ts", 12],
  ["src/total.ts#L7-L9", "src/total.ts", 7],
  ["./Makefile", "./Makefile"],
  ["100%.txt", "100%.txt"],
  ["file:///home/me/a%20b.md", "/home/me/a b.md"],
  ["file:///C:/Users/a%20b/x.txt", "C:/Users/a b/x.txt"],
  ["C:\\Users\\x.txt", "C:\\Users\\x.txt"],
  ["#part.1"],
  ["mailto:a@example.com"],
  ["javascript:alert(1).md"],
  ["//example.com/a.png"],
  ["file://example.com/a.png"],
  ["%5C%5Cexample.com%5Ca.png"],
] as [string, string?, number?][])("the address %s names %s", (address, path, line) =>
  expect(fileAtAddress(address)).toEqual(path && { path, ...(line && { line }) }),
);

test.each([
  ["package.json", "package.json"],
  ["src/a.ts:42", "src/a.ts", 42],
  ["~/我的 文档/年终 总结.docx", "~/我的 文档/年终 总结.docx"],
  ["资料/报告.md", "资料/报告.md"],
  ["../run", "../run"],
  ["data.zip", "data.zip"],
  ["汇总.key", "汇总.key"],
  ["文档/图片/", "文档/图片/"],
  ["扫描全能王 2026-11-20 14.32.pdf", "扫描全能王 2026-11-20 14.32.pdf"],
  ["Get-Content notes.txt"],
  ["/api/users/"],
  ["item.key"],
  ["console.log"],
  ["Node.js"],
  ["npm run build.ts"],
  ["cat src/a.ts"],
  ["/usr/bin/node a.js"],
  ["/api/users"],
  ["and/or"],
  ["src/**/*.ts"],
  ["https://example.com/a.html"],
  ["a.b()"],
] as [string, string?, number?][])("the code %s names %s", (code, path, line) =>
  expect(fileInCode(code)).toEqual(path && { path, ...(line && { line }) }),
);

// Paths stand at the odd places, so a text that ends in one closes with "". In
// "改了src/a.test.ts和资料/b.md" the match takes in "改了", which is then handed back to the words before
// it.
test.each([
  ["已写入 src/a.ts:42，请看 ~/b.md。", ["已写入 ", "src/a.ts:42", "，请看 ", "~/b.md", "。"]],
  ["报告在/home/me/报告.pdf里", ["报告在", "/home/me/报告.pdf", "里"]],
  ["改了src/a.test.ts和资料/b.md", ["改了", "src/a.test.ts", "和", "资料/b.md", ""]],
  ["（/home/me/报告.pdf）", ["（", "/home/me/报告.pdf", "）"]],
  ["用 and/or 或 1/2.5，见 example.com/a.html", ["用 and/or 或 1/2.5，见 example.com/a.html"]],
])("%s", (text, pieces) => expect(splitAtPaths(text)).toEqual(pieces));
