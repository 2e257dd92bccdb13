/*
 * Feeds small literal tool answers and calls to the parsers for file results, file changes and
 * tasks, and compares what comes back with expected values. Code lines are first flattened to
 * strings by `written`, so one string checks number, kind and text together. `numbered` and `hunk`
 * build the inputs for the change tests.
 */
import { expect, test } from "vitest";
import type { CodeLine } from "../code/code-lines";
import { fileChangeOf } from "./file-change";
import { foundFile, parseGrepOutput, pathInSession, plainOutput, readLines, withoutRemarks } from "./file-results";
import { parseTaskDetailText, parseTaskList } from "./task-results";

const marks = { same: " ", added: "+", removed: "-", gap: "~" };
const written = (lines: CodeLine[]) => lines.map(({ kind, number = "", text }) => `${number}${marks[kind]}${text}`);

test.each([
  ["1→甲\n2→乙", 50, ["50 甲", "51 乙"]],
  ["   120\t  甲\n   121\t\n", 120, ["120   甲", "121 "]],
  ["1\t甲\n3\t乙", 1, ["1 1\t甲", "2 3\t乙"]],
  ["甲\r\n乙", 7, ["7 甲", "8 乙"]],
  ["2026 年度报告", 1, ["1 2026 年度报告"]],
  ["1 买菜\n2 做饭", 1, ["1 1 买菜", "2 2 做饭"]],
])("a file read as %j", (text, start, lines) => expect(written(readLines(text, start))).toEqual(lines));

// The first case ends in two remarks, which come off one at a time from the end. `[乙]` must
// survive, because brackets alone don't make a line a remark.
test.each([
  "\n\n[Showing lines 1-2000 of 5210. Use offset=2001 to continue.]\n[文件的编码是 GBK。edit 和 write 会保持它，命令和脚本要指明它。]",
  "\n\n[12 more lines in file. Use offset=3 to continue.]",
  "\n\n<system-reminder>\nRead on.\n</system-reminder>\n",
])("what is told to the model is no line of the file: %j", (remarks) =>
  expect(withoutRemarks(`甲\n[乙]${remarks}`)).toBe("甲\n[乙]"),
);

/**
 * Keys of `changes` count from 1, like line numbers; a line without an entry holds its own number
 * as text.
 */
const numbered = (count: number, changes: Record<number, string>) =>
  Array.from({ length: count }, (_, index) => changes[index + 1] ?? `${index + 1}`).join("\n");
test.each([
  ["the texts of the call", undefined, 10],
  [
    "the runtime's record",
    {
      structuredPatch: [
        { oldStart: 40, newStart: 40, lines: ["-1", "+一", " 2", " 3", " 4"] },
        { oldStart: 48, newStart: 48, lines: [" 9", " 10", " 11", "-12", "+十二"] },
      ],
    },
    40,
  ],
])("the lines between two changes are at hand, by %s", (_, details, start) => {
  const input = { old_string: numbered(12, {}), new_string: numbered(12, { 1: "一", 12: "十二" }), offset: 10 };
  const { lines } = fileChangeOf({ id: "", toolName: "Edit", input, details, isDone: true, isError: false });
  // The expected number is shifted by the start: text 5 stands at 14 when the edit begins at 10,
  // and at 44 when the record begins at 40.
  const gap = lines.find(({ kind }) => kind === "gap")!;
  expect([gap.text, ...written([...gap.hidden!])]).toEqual([
    "4 行未改动",
    ...[5, 6, 7, 8].map((number) => `${start + number - 1} ${number}`),
  ]);
});

const hunk = (oldStart: number, newStart: number, ...lines: string[]) => ({ oldStart, newStart, lines });
test.each([
  ["Edit", { old_string: "甲\n乙", new_string: "甲\n丙" }, undefined, [" 甲", "-乙", "+丙"]],
  ["Edit", { old_string: "甲", new_string: "", offset: 10 }, undefined, ["10-甲"]],
  ["Edit", { old_string: "甲", new_string: "甲" }, undefined, []],
  ["Edit", { edits: [{ newText: "甲" }, { oldText: "乙" }] }, undefined, ["+甲", "~⋯", "-乙"]],
  ["Write", { content: "甲\n\n" }, { structuredPatch: [] }, ["1+甲", "2+"]],
  [
    "Edit",
    {},
    { structuredPatch: [hunk(3, 3, " 甲", "+乙"), hunk(9, 10, "-丙", "\\ No newline at end of file"), { lines: 7 }] },
    ["3 甲", "4+乙", "~5 行未改动", "9-丙"],
  ],
])("%s with %j", (toolName, input, details, lines) =>
  expect(written(fileChangeOf({ id: "", toolName, input, details, isDone: true, isError: false }).lines)).toEqual(
    lines,
  ),
);

// The last part of the session id, `7f3`, names the session's own folder. `商城2` merely begins like
// the project root, so its path stays whole.
test.each([
  ["/代码/商城/src/a.ts", "src/a.ts"],
  ["/代码/商城2/a.ts", "/代码/商城2/a.ts"],
  ["C:\\数据\\sessions\\7f3\\初稿.md", "初稿.md"],
  ["src/a.ts", "src/a.ts"],
])("the file %s of a session is called %s", (path, shown) =>
  expect(pathInSession(path, "core:1:7f3", "/代码/商城")).toBe(shown),
);

test("matches are grouped by their file", () => {
  // The colon after the drive letter must not end the file name, the `--` separator yields
  // nothing, and the later `C:\a.ts` match joins the group opened first.
  expect(parseGrepOutput("C:\\a.ts:3:甲:1\n--\nb:1:\nC:\\a.ts:4-乙")).toEqual([
    {
      file: "C:\\a.ts",
      matches: [
        { line: 3, content: "甲:1" },
        { line: 4, content: "乙" },
      ],
    },
    { file: "b", matches: [{ line: 1, content: "" }] },
  ]);
});

// A searched path can itself be the file found, as with `src/a.ts` and `a.ts`. Slashes are evened
// out for comparing only; the result keeps the spelling it came with.
test.each([
  ["src", "a.ts", "src/a.ts"],
  ["./src/", "src/a.ts", "src/a.ts"],
  ["src/a.ts", "a.ts", "src/a.ts"],
  ["", "a.ts", "a.ts"],
  ["/work", "/work/a.ts", "/work/a.ts"],
  ["src/lib", "src/lib\\a.ts", "src/lib\\a.ts"],
  ["src/lib", "src\\lib\\a.ts", "src\\lib\\a.ts"],
])("a search of %j that finds %s means %s", (searched, file, meant) => expect(foundFile(searched, file)).toBe(meant));

test("output loses what was meant for a terminal", () => {
  // Of a line that overwrites itself, only what follows the last carriage return remains.
  expect(plainOutput("\u001b[32m好\u001b[0m\r\n10%\r100%\n")).toBe("好\n100%");
});

test("tasks", () => {
  const task = { id: "1", subject: "甲", status: "pending" };
  // A missing status becomes pending, a numeric id becomes a string, and the entry without a title
  // is left out.
  expect(parseTaskList('{"tasks":[{"taskId":1,"title":"甲"},{"id":2}]}')).toEqual([task]);
  expect(parseTaskList("#1 [pending] 甲")).toEqual([task]);
  expect(parseTaskDetailText("Task #1: 甲\nStatus: pending\nBlocks: #2, #3")).toEqual({ ...task, blocks: ["2", "3"] });
  expect(parseTaskDetailText("没有")).toBeUndefined();
});
