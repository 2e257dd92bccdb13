/*
 * Checks on a real folder tree how a written path becomes a place on disk, and what a search by
 * name may find. The tree is made once when the module loads and removed after the last test; the
 * tests share it, and the one that needs many folders adds its own beside the others. Both finders
 * run on the same small `reach`, so their results differ only by the search for moved files.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve, sep } from "node:path";
import { isWithin } from "@riziro/storage/files";
import { afterAll, expect, test } from "vitest";
import { writeFiles } from "../../../../tools/sample-repository";
import { createMovedFileFinder, createPathFinder, findFileByName } from "./path-finder";

/**
 * The temporary folder may itself lie behind a link, as on macOS, so the tree is named by its real
 * path throughout.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "riziro-paths-")));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
const [work, other, secret] = ["work", "other", "secret"].map((name) => join(folder, name)) as [string, string, string];
/**
 * Counted from `work` as depth 0, the folder "8" has depth 8. The file in it is the last within
 * the limit of the searches below, and the one in "9" is just beyond it.
 */
const deep = "1/2/3/4/5/6/7/8";
writeFiles(folder, {
  "work/docs/a.md": "",
  "work/sub/report.docx": "",
  "work/work/README.md": "",
  "work/README.md": "",
  "other/sub/moved.docx": "",
  "work/node_modules/x/bundled.js": "",
  "work/.hidden/kept.md": "",
  [`work/${deep}/eight.md`]: "",
  [`work/${deep}/9/nine.md`]: "",
  "home/notes/n.md": "",
  "secret/key.pem": "",
});
symlinkSync(secret, join(work, "link"));

/**
 * Session "s" works in `work` alone, so `other` is found only through the workspaces. `secret` is
 * listed as a workspace but refused by `shownPath`, which shows that being listed is not enough.
 */
const reach = {
  foldersInReach: (sessionId: string) => (sessionId === "s" ? [work] : []),
  workspaceFolders: () => [work, other, secret],
  shownPath: async (path: unknown) =>
    [work, other].some((root) => isWithin(root, String(path))) ? String(path) : undefined,
};
const find = createPathFinder(join(folder, "home"), reach);
const findMoved = createMovedFileFinder(find, reach);

// In the first row "work/docs/docs/a.md" does not exist, and as the base is itself called "docs"
// the path is tried from its parent. "work/README.md" shows the order: the file inside "work/work"
// wins over the one that the folder's own name would give.
test.each([
  ["docs/a.md", { candidateBasePaths: [join(work, "docs")] }, "work/docs/a.md"],
  ["docs/a.md", { sessionId: "s" }, "work/docs/a.md"],
  // As git's shell for Windows writes it.
  [
    join(work, "docs/a.md")
      .replace(/^([a-z]):/i, "/$1")
      .replaceAll(sep, "/"),
    {},
    "work/docs/a.md",
  ],
  ["work/README.md", { sessionId: "s" }, "work/work/README.md"],
  [join("work", "docs", "a.md"), { sessionId: "s" }, "work/docs/a.md"],
  ["/old/place/moved.docx", { sessionId: "s" }, "other/sub/moved.docx"],
  [join(work, "docs/moved.docx"), { sessionId: "s" }, "work/docs/moved.docx"],
  ["~/notes/n.md", {}, "home/notes/n.md"],
  ["notes/n.md", { sessionId: "s" }, "home/notes/n.md"],
  ["/old/place/report.docx", { sessionId: "s" }, "work/sub/report.docx"],
  ["/old/place/report.docx", { sessionId: "s", preflight: true }, "/old/place/report.docx"],
  ["report.docx", { sessionId: "s", preflight: true }, "work/sub/report.docx"],
  ["gone/none.md", { sessionId: "s" }, "work/gone/none.md"],
  // What the page names is a place to look in, and opens nothing.
  ["/old/key.pem", { candidateBasePaths: [secret] }, "/old/key.pem"],
])("%s with %j is looked at in %s", async (path, access, place) => {
  // An expected place with a leading slash is absolute and goes through `resolve`, which adds the
  // drive on Windows; the others lie in the tree.
  expect(await findMoved(path, access)).toBe(place.startsWith("/") ? resolve(place) : join(folder, place));
});

test("a file that is to be changed is never another one of its name", async () => {
  expect(await find("/old/place/report.docx", { sessionId: "s" })).toBe(resolve("/old/place/report.docx"));
});

test("a search enters neither hidden folders nor what programs make, follows no link, and ends", async () => {
  expect(await findFileByName(work, "eight.md", 8)).toBe(join(work, deep, "eight.md"));
  // Each name fails for a reason of its own: too deep, in a folder of packages, in a hidden
  // folder, behind the link, and written with another capital.
  for (const name of ["nine.md", "bundled.js", "kept.md", "key.pem", "Report.docx"]) {
    expect(await findFileByName(work, name, 8)).toBeUndefined();
  }
  const many = join(folder, "many");
  // Makes "000" to "500", padded so that order by name is order by number. Read that way, "499" is
  // the 500th folder entered and still allowed, and "500" is the 501st, where the search gives up.
  for (let index = 0; index < 501; index++) mkdirSync(join(many, String(index).padStart(3, "0")), { recursive: true });
  writeFiles(many, { "500/last.md": "", "499/first.md": "" });
  expect(await findFileByName(many, "last.md", 8)).toBeUndefined();
  expect(await findFileByName(many, "first.md", 8)).toBe(join(many, "499/first.md"));
});
