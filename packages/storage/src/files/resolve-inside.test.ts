/*
 * Resolves paths against a real project folder with links that stay inside, lead out, or lead
 * nowhere. Accepted paths must come back free of links, whichever name of the root is used;
 * refused ones must carry the code that tells a plain way out from one through a link.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, relative, sep } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { knowsLinks } from "../../../../tools/testing/wine";
import { resolveInside } from "./resolve-inside";

let base: string;
let root: string;

beforeAll(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), "riziro-inside-")));
  root = join(base, "project");
  mkdirSync(join(root, "docs", "deep"), { recursive: true });
  // Begins with the name of the root, so comparing text without a separator would take it for
  // inside.
  mkdirSync(join(base, "project-secrets"));
  writeFileSync(join(root, "docs", "note.md"), "");
  const links = {
    within: "docs/deep",
    "within/back": "../../docs/note.md",
    outside: "../project-secrets",
    chained: "hop",
    hop: "outside",
    nowhere: "missing",
    circle: "circle",
  };
  // Order counts: `within/back` is created through `within` and lands in `docs/deep`, from where
  // its goal leads to the note.
  for (const [name, target] of Object.entries(links)) symlinkSync(target, join(root, name));
  symlinkSync(root, join(base, "alias"));
});
afterAll(() => rmSync(base, { recursive: true, force: true }));

test.runIf(knowsLinks).each([
  ["", ""],
  ["docs/note.md", "docs/note.md"],
  ["docs/../docs/new/file.md", "docs/new/file.md"],
  ["..notes", "..notes"],
  ["within/new.md", "docs/deep/new.md"],
  ["within/back", "docs/note.md"],
])("%s lies inside, at %s", (path, real) => {
  expect(relative(root, resolveInside(root, path))).toBe(real.replaceAll("/", sep));
  // The root may be known under another name, and the path may be absolute under either.
  const alias = join(base, "alias");
  expect(resolveInside(alias, path)).toBe(join(root, real));
  expect(resolveInside(alias, join(alias, path))).toBe(join(root, real));
  // Not below the alias by its spelling, so the steps are found from the real root instead.
  expect(resolveInside(alias, join(root, path))).toBe(join(root, real));
});

test.each([
  ["..", "path-outside"],
  ["../project-secrets/key", "path-outside"],
  ["/etc/passwd", "path-outside"],
  ...["outside", "outside/key", "chained/new.md", "nowhere/new.md", "circle"]
    .filter(() => knowsLinks)
    .map((path) => [path, "symlink-escape"]),
])("%s is refused: %s", (path, code) => {
  expect(() => resolveInside(root, path)).toThrow(expect.objectContaining({ code }));
});
