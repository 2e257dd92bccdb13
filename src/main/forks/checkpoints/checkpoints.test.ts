/*
 * Tests taking, restoring and pruning checkpoints on real folders in the system's temporary
 * directory. Every test runs twice, once with git and once without it, and both ways must keep the
 * same promises. `begin` builds a work folder with a checkpoint folder beside it, and returns
 * helpers bound to the two. The tests then change the work folder, restore by the name that `take`
 * returned, and compare what is on disk.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
} from "node:fs";
import { rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { findProgram } from "@riziro/desktop/processes";
import { createGit } from "@riziro/session-store/git";
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { restoreCheckpoint } from "./restore";
import { pruneCheckpoints } from "./retention";
import { takeCheckpoint } from "./take";

// The second row has no git, so `take`, `restore` and `prune` must manage without it. The first
// row needs git on the machine that runs the tests.
describe.for([
  ["git", createGit(findProgram("git")!)],
  ["copies", undefined],
] as const)("with %s", ([, git]) => {
  // The limits are tiny so that a few characters are enough to exceed them.
  function begin(files: Record<string, string>, limits = { maxFileBytes: 100, maxTotalBytes: 1000 }) {
    const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
    // The temporary directory can itself lie behind a link, as on macOS. The real path keeps that
    // link out of tests that are about links.
    const root = realpathSync(mkdtempSync(join(tmpdir(), "riziro-checkpoints-")));
    onTestFinished(() => (warn.mockRestore(), rmSync(root, { recursive: true })));
    const [cwd, sessionDir] = [join(root, "work"), join(root, "checkpoints")];
    const at = (path: string) => join(cwd, path);
    function put(path: string, text: string): void {
      mkdirSync(dirname(at(path)), { recursive: true });
      writeFileSync(at(path), text);
    }
    for (const [path, text] of Object.entries(files)) put(path, text);
    const looks = new Map<string, string>();
    return {
      root,
      cwd,
      sessionDir,
      at,
      put,
      read: (path: string) => readFileSync(at(path), "utf8"),
      // `looks` is one map for all takes of a test, so a later take can use what an earlier one
      // noted.
      take: (newest?: string) => takeCheckpoint({ git, sessionDir, cwd, limits, newest, looks }),
      restore: (name: string, folder = cwd) => restoreCheckpoint(git, join(sessionDir, name), folder),
    };
  }

  test("bytes and rights come back, new files go, and what was never held stays", async () => {
    // Each file is a trap: attributes that would change line ends, an ignore rule for everything,
    // a name with a space and Chinese characters, a folder with its own `.git`, and a file one
    // byte above the limit of 100.
    const { at, put, read, take, restore } = begin({
      ".gitattributes": "* text eol=lf",
      ".gitignore": "*",
      "文 档.txt": "一\r\n",
      "run.sh": "true",
      place: "a file",
      "nested/.git/HEAD": "x",
      "nested/a": "a",
      large: "x".repeat(101),
    });
    chmodSync(at("run.sh"), 0o755);
    const name = await take();
    expect(name.endsWith(".json")).toBe(git !== undefined);
    put("文 档.txt", "二");
    // `place` must go first, because it comes back below as a folder and the restore has to turn
    // it into a file again.
    for (const path of ["run.sh", "place"]) rmSync(at(path));
    for (const path of ["place/inner", "nested/a", "large", "node_modules/kept"]) put(path, "new");

    // `large` was never held, so the restore reports it as skipped and leaves its new text alone.
    expect(await restore(name)).toMatchObject({ incomplete: true, skipped: [{ path: "large" }] });
    expect(["文 档.txt", "place", "nested/a", "large", "node_modules/kept"].map(read)).toEqual([
      "一\r\n",
      "a file",
      "a",
      "new",
      "new",
    ]);
    // Only the owner's right to execute is checked. The file was deleted, so the right must come
    // from the checkpoint.
    expect(statSync(at("run.sh")).mode & 0o100).toBeTruthy();
  });

  test("nothing is written through a link, nor into another folder", async () => {
    const { root, cwd, at, take, restore } = begin({ "docs/a": "old" });
    const name = await take();
    const outside = join(root, "outside");
    mkdirSync(outside);
    rmSync(at("docs"), { recursive: true });
    symlinkSync(outside, at("docs"));
    // `docs` is now a link to `outside`; writing `docs/a` would create a file there.
    expect((await restore(name)).skipped).toContainEqual({
      path: "docs/a",
      kind: "file",
      reason: "恢复路径经过符号链接: docs/a",
    });

    // Two ways to reach the wrong folder: naming it directly, and putting a link to it where the
    // work folder was.
    await expect(restore(name, outside)).rejects.toThrow("另一个文件夹");
    renameSync(cwd, join(root, "moved"));
    symlinkSync(outside, cwd);
    await expect(restore(name)).rejects.toThrow("另一个文件夹");
    // The proof for all three attempts: nothing arrived in `outside`.
    expect(readdirSync(outside)).toEqual([]);
  });

  test("a checkpoint that is not whole deletes nothing", async () => {
    // Two files of 5 bytes make 10, above the total of 7, so the checkpoint cannot hold both.
    const { at, put, take, restore } = begin({ a: "12345", b: "12345" }, { maxFileBytes: 100, maxTotalBytes: 7 });
    const name = await take();
    rmSync(at("a"));
    put("0", "1");
    expect((await restore(name)).incomplete).toBe(true);
    // "0" is new, but a checkpoint with gaps cannot tell a new file from one it left out, so it
    // has to stay.
    expect(["0", "b"].map(at).every(existsSync)).toBe(true);
  });

  test("a folder that looks as before needs no new one, and no process", async () => {
    const { put, read, take, restore } = begin({ a: "1", b: "2" });
    // The first take sees a clock ten seconds ahead, so the files do not look as if they had just
    // been written.
    const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 10_000);
    const first = await take();
    clock.mockRestore();
    // Watched only after the first take, so the list of calls covers the second one alone. Without
    // git there is nothing to watch and the list is empty anyway.
    const run = git && vi.spyOn(git, "run");
    expect(await take(first)).toBe(first);
    expect(run?.mock.calls ?? []).toEqual([]);
    run?.mockRestore();
    // As long as the old text, so the size alone does not reveal the change.
    put("a", "3");
    const second = await take(first);
    expect(second).not.toBe(first);
    put("a", "4");
    const third = await take(second);
    // Restoring the older one first shows that the third take did not overwrite what the second
    // holds.
    await restore(second);
    expect(read("a")).toBe("3");
    await restore(third);
    expect(read("a")).toBe("4");
  });

  test("only the newest bound ones are kept, and still restore", async () => {
    const { sessionDir, put, read, take, restore } = begin({});
    const names: string[] = [];
    // Each take gets the name before it as `newest`; the first gets undefined.
    for (const text of ["0", "1", "2", "3"]) {
      put("a", text);
      names.push(await take(names.at(-1)));
    }
    if (git) expect(await take(names[3])).toBe(names[3]);
    const prune = (bound: string[], maxBytes: number) =>
      pruneCheckpoints(git, sessionDir, { boundOldestFirst: bound, reserved: "turns" }, { maxCount: 2, maxBytes });
    // Three are bound and two may stay, so the oldest goes. The answer lists the newest first, and
    // the fourth, which is not bound, is not in it.
    expect([...(await prune(names.slice(0, 3), Infinity))]).toEqual([names[2], names[1]]);
    await restore(names[1]!);
    expect(read("a")).toBe("1");
    // Even with no bytes allowed, the newest bound one is kept.
    expect([...(await prune(names.slice(0, 3), 0))]).toEqual([names[2]]);
    // With nothing bound, nothing is left in the folder at all.
    await prune([], Infinity);
    expect(readdirSync(sessionDir)).toEqual([]);
  });
});
