/*
 * Checks how a text is cut into blocks, both in one go and while it grows. A compact notation from
 * cut makes the expected blocks readable, and the same cases, joined into one long text, serve to
 * compare a splitter that is fed letter by letter with one that starts afresh.
 */
import { expect, test } from "vitest";
import { createBlockSplitter } from "./split-blocks";

/**
 * A new splitter for each call, so nothing settled by an earlier text can influence the result.
 */
const splitBlocks = (text: string) => createBlockSplitter()(text);

const cut = (text: string) =>
  splitBlocks(text).blocks.map((block) => {
    // The closing mark appears only when the fence was closed, which tells finished code from code
    // still being written.
    if (block.kind === "code") return `${block.language}«${block.code}${block.isClosed ? "»" : ""}`;
    if (block.kind === "table") return [block.head, ...block.rows];
    return block.kind === "markdown" ? block.source : block.text;
  });

const cases: [string, string, unknown[]][] = [
  ["paragraphs", "甲\r\n\r\n\r\n乙\n丙", ["甲", "乙\n丙"]],
  ["a list with blank lines", "说明：\n- 甲\n\n  续\n\n- 乙\n\n完", ["说明：\n- 甲\n\n  续\n\n- 乙", "完"]],
  ["code", "看：\n```ts\na\n\n[key: string]: b\n```\n完", ["看：", "ts«a\n\n[key: string]: b»", "完"]],
  ["a fence inside a longer one", "````md\n```\n````", ["md«```»"]],
  ["code that is still written", "~~~py\nprint(", ["py«print("]],
  ["code in a list", "1. 甲\n   ```\n   $$\n   ```\n\n完", ["1. 甲\n   ```\n   $$\n   ```", "完"]],
  ["code that forgets its list", "1. 甲\n   ```\nx\n   ```", ["1. 甲", "«x»"]],
  ["code on the line of a marker", "- ```sh\n  a\n\n  ```\n- 乙\n\n完", ["- ```sh\n  a\n\n  ```\n- 乙", "完"]],
  ["the same, not indented", "1. ```sh\na\n```\n完", ["1.", "sh«a»", "完"]],
  ["a formula with a blank line", "$$\na\n\nb\n$$\n\n完", ["$$\na\n\nb\n$$", "完"]],
  ["dollars in a sentence", "很贵 $$\n\n完", ["很贵 $$", "完"]],
  ["a table", "见：\n| a | b |\n|-|:-:|\n| 1 | 2 |\n完", ["见：", ["| a | b |\n|-|:-:|", "| 1 | 2 |"], "完"]],
  [
    "a table with bars in its cells",
    "| $|x|$ | b |\n|-|-|\n| $P(A | B)$ | `a || b` |\n| $5 | 10$ |\n| `a | b` |",
    [["| $|x|$ | b |\n|-|-|", "| $P(A | B)$ | `a || b` |\n| $5 | 10$ |\n| `a | b` |"]],
  ],
  ["a rule that does not fit its row", "a | b | c\n-|-", ["a | b | c\n-|-"]],
  ["a footnote", "[^1]: 出处", ["[^1] 出处"]],
  ["a source", "来源\n\n[日志]: https://a.example", ["来源", "[日志]: https://a.example"]],
];

test.each(cases)("%s", (_, text, blocks) => expect(cut(text)).toEqual(blocks));

test("a text that comes letter by letter is cut as if it had come at once, and its finished blocks stay", () => {
  // The unclosed fence of one case would swallow all the cases after it, so it is closed here.
  const text = cases.map(([, source]) => source.replace("print(", "print()\n~~~")).join("\n\n");
  const split = createBlockSplitter();
  for (let end = 0; end <= text.length; end++)
    expect(split(text.slice(0, end))).toEqual(splitBlocks(text.slice(0, end)));
  // Block 5 is the ts code of the third case. It must be the very same object, not just an equal
  // one, since drawing compares blocks by identity.
  expect(split(`${text}。`).blocks[5]).toBe(split(`${text}。完`).blocks[5]);
  // This text does not begin with what was settled, so the splitter has to start over.
  expect(split("另一段")).toEqual(splitBlocks("另一段"));
});

test("each block knows the line where it begins", () => {
  const text = "甲\n\n\n- 乙\n  ```\n  a\n  ```\n\n```\nb\n```\n| 丙 | |\n|-|-|\n丁";
  expect(splitBlocks(text).blocks.map(({ line }) => text.split("\n")[line])).toEqual([
    "甲",
    "- 乙",
    "```",
    "| 丙 | |",
    "丁",
  ]);
});

test("where links lead is kept for all blocks", () => {
  // The line is taken out as a definition only because "[1]" is used in the text; the case "a
  // source" above shows an unused one staying visible.
  expect(splitBlocks("见[甲][1]\n\n[1]: https://example.com").definitions).toBe("[1]: https://example.com");
});

test("a long list is cut between its items, unless the parser has to count them", () => {
  const list = (number: (index: number) => number) =>
    Array.from({ length: 300 }, (_, index) => `${number(index)}. 一条不算太短的事项\n   - 细节`).join("\n");
  // About 6,800 characters, well over the 2,000 after which a block is cut at the next item.
  const numbered = list((index) => index + 1);
  expect(cut(numbered).length).toBeGreaterThan(2);
  expect(cut(numbered).every((part) => /^\d+\. /.test(String(part)))).toBe(true);
  expect(cut(numbered).join("\n")).toBe(numbered);
  // Each marker equals the one before it, so no cut is allowed however long the list grows.
  expect(cut(list(() => 1))).toHaveLength(1);
});
