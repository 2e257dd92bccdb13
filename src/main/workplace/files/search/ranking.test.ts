/*
 * Runs rankEntries on small made-up listings to check the order of matches, the fallback from the
 * whole query to its pieces, matching across ways of writing, and how the limit is split between
 * session and workspace.
 */
import { expect, test } from "vitest";
import { rankEntries } from "./ranking";
import { treeEntry } from "./tree-listing";

/** A path that ends in a slash is a folder. */
const listing = (paths: string[]) => [
  { prefix: "", entries: paths.map((path) => treeEntry(path.split("/").findLast(Boolean)!, path, path.endsWith("/"))) },
];
const many = (count: number) => listing(Array.from({ length: count }, (_, index) => `note${index}`));

// domain/a.ts matches only by its path and my-animation.md only by having m, a, i, n in order;
// both are files in the last group, where 11 characters come before 15.
test("names that begin with the query come first, then folders, then short paths", () => {
  const session = listing(["my-animation.md", "domain/", "domain/a.ts", "src/Main.ts", "other.ts", "lib/deep/main/"]);
  expect(rankEntries({ session, workspace: [] }, "MAIN", 20).entries.map(({ path }) => path)).toEqual([
    "lib/deep/main/",
    "src/Main.ts",
    "domain/",
    "domain/a.ts",
    "my-animation.md",
  ]);
});

// For src/l the pieces are src and l. window.ts matches through the l in application, but
// log-file.ts begins with l and so comes first.
test.each([
  ["main/log-file", ["src/main/application/shell/log/log-file.ts"]],
  ["log-file main", ["src/main/application/shell/log/log-file.ts"]],
  ["shell/log", ["src/main/application/shell/log/log-file.ts"]],
  ["src/l", ["src/main/application/shell/log/log-file.ts", "src/main/application/shell/window.ts"]],
  ["main/nothing", []],
  [" ", []],
])("parts of a path are enough where nothing has them together: %j", (query, paths) => {
  const session = listing([
    "src/main/application/shell/log/log-file.ts",
    "src/main/application/shell/window.ts",
    "log-file.md",
  ]);
  expect(rankEntries({ session, workspace: [] }, query, 20).entries.map(({ path }) => path)).toEqual(paths);
});

test.each([
  ["合同(终稿)", "合同（终稿）.docx"],
  ["2025", "２０２５年报.xlsx"],
  ["résumé", "re\u0301sume\u0301.pdf"],
  ["资料 终稿", "资料/报告终稿.md"],
])("%j finds %j, however either is written", (query, path) => {
  expect(rankEntries({ session: listing([path]), workspace: [] }, query, 20).entries[0]?.path).toBe(path);
});

// With 30 and 10 matches for 20 places, the session gets round(20 * 30 / 40) = 15 and the
// workspace 5. An empty query gives each list up to 2000, and the joined list ends at 3000.
test.each([
  ["note", 30, 10, [15, 5, 20]],
  ["note", 39, 1, [20, 1, 21]],
  ["note", 0, 40, [0, 20, 20]],
  ["", 2500, 2500, [2000, 2000, 3000]],
])("%j among %i and %i entries", (query, inSession, inWorkspace, lengths) => {
  const found = rankEntries({ session: many(inSession), workspace: many(inWorkspace) }, query, 20);
  expect([found.sessionEntries, found.workspaceEntries, found.entries].map(({ length }) => length)).toEqual(lengths);
  expect(found.total).toBe(inSession + inWorkspace);
});
