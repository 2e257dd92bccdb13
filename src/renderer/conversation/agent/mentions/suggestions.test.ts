/*
 * Checks how two groups share a limited number of rows, and how file entries become an ordered
 * tree.
 */
import { expect, test } from "vitest";
import { buildFileMentionTree, splitMentionEntryBudget, visibleRows } from "./suggestions";

// For 1 and 30 entries the proportional share rounds down to 0 and is raised to 1.
test.each([
  [3, 4, 10, [3, 4]],
  [1, 30, 10, [1, 9]],
  [30, 1, 10, [9, 1]],
  [0, 30, 10, [0, 10]],
])("%i and %i entries share %i rows", (first, second, budget, shares) =>
  expect(splitMentionEntryBudget(first, second, budget)).toEqual(shares),
);

test("folders come first, and show what is in them when they are expanded", () => {
  const entries = ["b10.md", "b2.md", "z/a.md", "z/", "z/y/", "z/y/x.md", "C:\\far\\", "C:\\far\\a.md"].map(
    (written) => {
      // A trailing separator marks a folder: "z/y/" becomes the path "z/y" of type "dir".
      const path = written.replace(/[\\/]$/, "");
      return {
        path,
        name: path.split(/[\\/]/).at(-1)!,
        type: path === written ? "file" : "dir",
        source: "session",
      } as const;
    },
  );
  const rows = visibleRows(buildFileMentionTree(entries, ""), new Set(["z", "C:\\far"]));
  expect(rows.map(({ depth, label }) => `${depth}${label}`).join(" ")).toBe("0far 1a.md 0z 1y 1a.md 0b2.md 0b10.md");
});
