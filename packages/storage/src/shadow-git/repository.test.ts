/*
 * Runs the shadow repository against real git and a real temporary folder. A test has setUp build
 * a project with a shell script, opens a repository beside it, changes files from the shell, and
 * compares what capture, look, glance or hold report with what git lists under the head ref. Steps
 * within a test build on each other: a capture sets the state against which the next change is
 * told, so their order matters. Other tests go straight to one part, such as the walk, the
 * journal, the attribution log or the object store, with damaged, oversized or badly timed input.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, renameSync } from "node:fs";
import { rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative, sep } from "node:path";
import { setTimeout } from "node:timers/promises";
import { findProgram } from "@riziro/desktop/processes";
import { expect, onTestFinished, test, vi } from "vitest";
import { inShell } from "../../../../tools/testing/in-shell";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { createGit } from "../git";
import type { WritingCall } from "./writing-calls";
import { openAttributionLog } from "./attribution-log";
import { openCaptureJournal } from "./journal";
import { shadowPathsOf } from "./layout";
import { blobIdOf, openObjectStore } from "./object-store";
import { EMPTY_TREE } from "./trees";
import type { ShadowCaptureRoot, TurnAttribution } from "./records";
import { openShadowRepository, type TurnHeading } from "./repository";
import { DEFAULT_LIMITS, walkShadowRoot, type ShadowWalkLimits } from "./walk";

/**
 * Ends without a line break, while seq and echo write one, so a comparison with their files has to
 * add it.
 */
const lines = (last: number) => Array.from({ length: last }, (_, index) => index + 1).join("\n");
const git = createGit(findProgram("git")!);

/**
 * The project and the shadow data lie side by side in one temporary home, which goes when the test
 * ends. The home's real path is taken first, since a temporary folder may be reached through a
 * link and roots are compared by path. The default script, "true", leaves the project empty.
 */
function setUp(script = "true") {
  const home = realpathSync(mkdtempSync(join(tmpdir(), "riziro-shadow-")));
  onTestFinished(() => removeFolder(home));
  const rootPath = join(home, "project");
  mkdirSync(rootPath);
  const run = (line: string) => inShell(line, { cwd: rootPath });
  run(script);
  const paths = shadowPathsOf(home, "w");
  const roots = [{ rootId: "w", rootPath, kind: "project" as const }];
  // Each call starts with no watches in memory, as a restarted host would. Only what is on disk,
  // such as the manifest, carries over from a repository opened before.
  async function open(limits: Partial<ShadowWalkLimits> = {}) {
    // The home is listed although the project lies inside it: an excluded path counts only within
    // a root, so one that encloses the root must not hide everything.
    const excludedPaths = [join(rootPath, "keys.json"), home];
    const repository = await openShadowRepository(git, { shadowDir: home, workspaceId: "w", limits, excludedPaths });
    return { ...repository, capture: (of: ShadowCaptureRoot[] = roots) => repository.capture("turn-before", of) };
  }
  // Empty output comes back as one empty string, not as an empty list, because of the split.
  const ask = async (...args: string[]) => (await git.run(args, { gitDir: paths.repoDir })).stdout.trim().split("\n");
  // Reads the last commit, not the working folder, so it shows what was really stored.
  const captured = () => ask("ls-tree", "-r", "--name-only", `${paths.headRef}:roots/w`);
  return { rootPath, roots, paths, run, open, ask, captured };
}

test("the keys of a managed workspace's servers are not captured, nor in copies of their file", async () => {
  const { open, ask, paths, roots } = setUp(
    "mkdir sub; touch a mcp.json mcp.json.bak mcp.json.damaged-2026 sub/mcp.json",
  );
  // The same root under another kind. At its top mcp.json and the names that continue it are left
  // out, while the one in "sub" is an ordinary file and stays.
  const managed = roots.map((root) => ({ ...root, kind: "managed" as const }));
  await (await open()).capture(managed);
  expect(await ask("ls-tree", "-r", "--name-only", `${paths.headRef}:roots/w`)).toEqual(["a", "sub/mcp.json"]);
});

test("files are captured, of links where they lead, and no pipe, repository or cache is; what has not changed makes no commit", async () => {
  // Windows does without both, which is why the expected counts differ by one: the link adds a
  // captured file, the pipe a skipped one.
  const linkAndPipe = process.platform === "win32" ? "" : "ln -s /etc/passwd link; mkfifo pipe";
  const { open, run, ask, captured, paths, rootPath } = setUp(`
    mkdir -p sub node_modules/x target bare/objects bare/refs; echo a > a; echo b > sub/b; echo 0123456789 > large
    touch sub/.git node_modules/x/y target/CACHEDIR.TAG bare/HEAD keys.json; ${linkAndPipe}`);
  // "large" is ten digits and a line break, 11 bytes, so it is just one byte over this limit.
  let repository = await open({ maxFileBytes: 10 });
  const { result } = await repository.capture();
  expect(result).toMatchObject({
    ok: true,
    roots: [{ fileCount: linkAndPipe ? 3 : 2, skippedCount: linkAndPipe ? 4 : 3, partial: true }],
  });
  expect(await captured()).toEqual(["a", ...(linkAndPipe ? ["link"] : []), "sub/b"]);

  // Three ways to find nothing new: with the watches still in memory, in a fresh repository that
  // reads the manifest, and in one whose manifest is gone and which has to read the files again.
  // None may add to the single commit.
  await repository.capture();
  repository.saveManifest();
  await (await open({ maxFileBytes: 10 })).capture();
  rmSync(paths.manifestPath);
  await (await open({ maxFileBytes: 10 })).capture();
  expect(await ask("rev-list", "--count", paths.headRef)).toEqual(["1"]);

  // A folder becomes a file and a file becomes a folder under the same names, so the old entries
  // have to go before the new ones fit into the tree.
  run("rm -rf sub a link; mkdir a; echo c > a/c; echo file > sub");
  repository = await open({ maxFileBytes: 10 });
  await repository.capture();
  expect(await captured()).toEqual(["a/c", "sub"]);
  // A root that is there but holds nothing to capture is a valid result with no files, unlike the
  // missing root below, which is refused.
  run("rm -r a sub");
  expect((await repository.capture()).result).toMatchObject({ ok: true, roots: [{ fileCount: 0 }] });

  rmSync(rootPath, { recursive: true });
  expect((await repository.capture()).result).toMatchObject({
    error: `根目录不可用，拒绝生成可能误导的快照：${rootPath}(missing)`,
  });
  // One commit each for the first state, the swapped one and the empty one. The refused capture
  // has added none.
  expect(await ask("rev-list", "--count", paths.headRef)).toEqual(["3"]);
  expect((await git.run(["fsck", "--strict"], { gitDir: paths.repoDir })).ok).toBe(true);
});

test("of a project that holds too much, the largest files are left out, unless one is asked for by name", async () => {
  // seq 99 writes 9 × 2 + 90 × 3 = 288 bytes, seq 98 writes 285, and z has 3. Together that is
  // 864; without films/a and films/c it is 288, which fits into 400, while with either of them it
  // would be 576.
  const { open, run, captured, roots, rootPath } = setUp(
    "mkdir films; seq 99 > films/a; seq 99 > films/c; seq 98 > films/b; echo me > z",
  );
  const [a, c] = ["a", "c"].map((name) => join(rootPath, "films", name)) as [string, string];
  const repository = await open({ maxTotalBytes: 400 });
  expect((await repository.capture()).result).toMatchObject({ ok: true, roots: [{ partial: true }] });
  expect(await captured()).toEqual(["films/b", "z"]);
  // Asking by name stores both files despite the limit, one through look and one through hold.
  // Without this the later changes could not name a content as "before".
  await repository.look(roots, a);
  expect(await repository.hold(roots, [c])).toMatchObject({ areHeld: true });
  run("seq 100 > films/a; rm films/c");
  const { changes } = await repository.look(roots);
  const before = { sha: blobIdOf(Buffer.from(`${lines(99)}\n`)) };
  expect(changes).toMatchObject([
    { path: "films/c", before, after: null },
    { path: "films/a", before, after: { sha: blobIdOf(Buffer.from(`${lines(100)}\n`)) } },
  ]);
});

test("a folder that OneDrive or iCloud keeps is not fetched, only the file that is about to be written", async () => {
  // Such a file has a size and takes no room, as one without any content does here.
  const { open, run, captured, roots, rootPath } = setUp("echo here > a; truncate -s 9000 b c d");
  const ownSystem = process.platform;
  // Registered before the platform is changed, so that the real value returns even when the test
  // fails halfway.
  onTestFinished(() => void Object.defineProperty(process, "platform", { value: ownSystem }));
  Object.defineProperty(process, "platform", { value: "darwin" });
  const repository = await open();
  await repository.capture();
  expect(await captured()).toEqual(["a"]);

  // Fetches and stores the 9000 zero bytes of b before it is overwritten. d gets no such look, so
  // of its old content only the listing is known.
  await repository.look(roots, join(rootPath, "b"));
  // "date" merely carries c's time across the write. c ends with real bytes but the same size and
  // time, as a file that has just been downloaded, and so it is no change, though the capture now
  // holds it.
  run("echo new > b; touch -r c date; head -c 9000 /dev/zero > c; touch -r date c; rm date; echo new > d");
  const { changes } = await repository.capture();
  expect(changes).toMatchObject([
    { path: "b", before: { sha: blobIdOf(Buffer.alloc(9000)) } },
    { path: "d", before: { skipped: "only-listed" } },
  ]);
  expect(await captured()).toEqual(["a", "b", "c", "d"]);

  // The system makes room.
  run("touch -r c date; truncate -s 0 c; truncate -s 9000 c; touch -r date c; rm date");
  // c has lost its bytes again at the same size and time. That is neither a change nor a reason to
  // drop the content already captured.
  expect((await repository.capture()).changes).toEqual([]);
  expect(await captured()).toEqual(["a", "b", "c", "d"]);
});

test("what a limit has hidden is neither new when it appears nor gone when it disappears", async () => {
  const { open, run, roots, rootPath } = setUp("mkdir z; echo 1 > a; echo 2 > z/old");
  // "a" and "z" use up the two entries, so z/old is not reached.
  const repository = await open({ maxEntries: 2 });
  await repository.capture();
  // Looked at before it exists, so its absence is known and the next look can say that it is new,
  // with null as "before". For z/old nobody has checked, and it must not be called new.
  await repository.look(roots, join(rootPath, "z/new"));
  run("echo 3 > z/new");
  expect((await repository.look(roots, join(rootPath, "z/new"))).changes).toMatchObject([{ before: null }]);
  expect((await repository.capture()).changes).toEqual([]);
  // With two entries gone the walk gets as far as z/old. It is reported as "not-reached" before,
  // not as null, which would mean that it had been created.
  run("rm a z/new");
  expect((await repository.capture()).changes).toMatchObject([
    { path: "a", after: null },
    { path: "z/new", after: null },
    { path: "z/old", before: { skipped: "not-reached" } },
  ]);
});

test("a disk that is unplugged while it is looked through counts as not seen", async () => {
  const { rootPath } = setUp("mkdir sub; touch a sub/b");
  const options = { limits: DEFAULT_LIMITS, isExcluded: () => false, isAsKnown: () => false };
  // The root is moved away in the middle of the walk. It has to come back as blind, since an empty
  // listing would read as the deletion of everything in it.
  const { blind } = await walkShadowRoot(rootPath, options, () => renameSync(rootPath, `${rootPath}-away`));
  expect(blind).toEqual([""]);
});

test("a file that is deleted and written anew is new, though Windows gives it the old one's time of birth", async () => {
  const { open, run } = setUp("echo 1 > a; echo older > ../b");
  // Puts a clear distance between the birth of ../b and the first capture.
  await setTimeout(50);
  const repository = await open();
  await repository.capture();
  run("rm a");
  await repository.capture();
  // Writing into the moved file keeps its birth, which is older than the capture that found "a"
  // gone. What that capture saw has to outweigh the time, or the new file would pass for the old
  // one.
  run("mv ../b a; echo 2 > a");
  expect((await repository.capture()).changes).toMatchObject([{ path: "a", before: null }]);

  run("rm a");
  await repository.capture();
  // As archives do.
  run("echo 3 > a; touch -d 2020-01-01 a");
  expect((await repository.capture()).changes).toMatchObject([{ path: "a", before: null }]);
});

test("the journal drops what is invalid, and gives up what has been pending for a day", () => {
  const path = join(setUp().rootPath, "journal.json");
  const pending = {
    schemaVersion: 1,
    workspaceId: "w",
    captureId: "c",
    reason: "initial",
    status: "pending",
    roots: [],
  };
  // One entry is an hour past the day and one an hour short of it, so only the first is given up.
  // The third, added below, claims to be completed but has no completedAt or result, and is
  // dropped.
  const entries = [25, 23].map((hours) => ({ ...pending, startedAt: Date.now() - hours * 3_600_000 }));
  writeFileSync(
    path,
    JSON.stringify({ schemaVersion: 1, entries: [...entries, { ...entries[1], status: "completed" }] }),
  );
  expect(
    openCaptureJournal(path, "w")
      .list()
      .map(({ status }) => status),
  ).toEqual(["failed", "pending"]);
});

test("a full log keeps the newest turns of each session, and a fork's first turn says where it came from", () => {
  // The log already ends in a torn line without a line break, as after a write that was cut off.
  // Records appended later must still be readable.
  const { paths } = setUp("mkdir ../w; printf '{\"torn' > ../w/attributions.jsonl");
  // A record here has about 100 bytes, so the thirty turns below pass 2000 and the log has to drop
  // some.
  const log = openAttributionLog(paths, { maxBytes: 2000, keepPerSession: 2 });
  log.appendFork({ schemaVersion: 1, workspaceId: "w", sourceSessionId: "busy", newSessionId: "fork", at: 1 });
  const lists = { roots: [], changes: [], unchangedEvidence: [] };
  const append = (sessionId: string, turnId: string) =>
    log.appendAttribution({ schemaVersion: 1, sessionId, turnId, ...lists } as unknown as TurnAttribution);
  // The oldest turn in the log, but the only one of its session. Counting per session is what
  // keeps it while "busy" is cut down.
  append("fork", "only");
  for (let turn = 0; turn < 30; turn++) append("busy", String(turn));
  // Reads the file anew, so the checks concern what is on disk and not what the first log has in
  // memory.
  const reopened = openAttributionLog(paths);
  expect(reopened.attributionsOf("fork")).toMatchObject([{ forkOf: { sourceSessionId: "busy" } }]);
  expect(reopened.attributionsOf("busy").at(-1)?.turnId).toBe("29");
  expect(reopened.attributionsOf("busy").length).toBeLessThan(20);
});

test.for([
  "rm -r repo.git",
  "rm -r repo.git/refs; : > repo.git/HEAD; echo [[ > repo.git/config",
  "for file in repo.git/objects/??/*; do rm -f $file; : > $file; done",
  "for file in repo.git/objects/??/*; do rm -f $file; head -c 99 /dev/zero > $file; done",
])("a repository is mended while it is in use, after: %s", async (damage) => {
  const { open, run, ask, paths } = setUp("echo a > a");
  const repository = await open();
  await repository.capture();
  inShell(damage, { cwd: paths.baseDir });
  run("echo b > b");
  // The first capture runs into the damage and fails. That failure makes the next one check the
  // store and, if needed, forget manifest and watches, so that "a", unchanged all the while, is
  // read and stored again.
  expect((await repository.capture()).result.ok).toBe(false);
  expect((await repository.capture()).result.ok).toBe(true);
  expect(await ask("show", `${paths.headRef}:roots/w/a`, `${paths.headRef}:roots/w/b`)).toEqual(["a", "b"]);
});

test.each([3, 30])("a commit finds all of %i contents that a look in between has taken along", async (count) => {
  const { paths, ask } = setUp();
  const store = await openObjectStore(git, paths);
  const contents = Array.from({ length: count }, (_, place) => Buffer.from(`${place}`));
  for (const bytes of contents) await store.addBlob(blobIdOf(bytes), bytes);
  const files = new Map(contents.map((bytes) => [`file${String(bytes)}`, { sha: blobIdOf(bytes), mode: 0o644 }]));
  const commit = () => store.commit("all", [{ rootId: "w", treeSha: EMPTY_TREE, files }]);
  // Both start before either has ended, so the flush may already have taken the waiting contents
  // when the commit asks for them. The commit has to name them all the same.
  await Promise.all([store.flush(), commit()]);
  expect(await ask("ls-tree", "-r", "--name-only", paths.headRef)).toHaveLength(count);
});

test("what could not be written for a moment is in the next commit all the same", async () => {
  const { paths } = setUp();
  const store = await openObjectStore(git, paths);
  let treeSha = EMPTY_TREE;
  // Git keeps a loose object in a folder named after the first two digits of its id.
  const folderOf = (text: string) => join(paths.repoDir, "objects", blobIdOf(Buffer.from(text)).slice(0, 2));
  // The second round builds on the tree of the first, so a content lost in either would show in
  // the final fsck.
  for (const round of [1, 2]) {
    // A commit's own id, which the clock decides, may have brought the folder already.
    const text = Array.from({ length: 9 }, (_, place) => `${round}.${place}`).find(
      (each) => !existsSync(folderOf(each)),
    )!;
    const bytes = Buffer.from(text);
    const file = { sha: blobIdOf(bytes), mode: 0o644 };
    await store.addBlob(file.sha, bytes);
    // An empty file where the folder belongs makes the write fail until it is removed.
    const inTheWay = folderOf(text);
    writeFileSync(inTheWay, "");
    await expect(store.flush()).rejects.toThrow();
    rmSync(inTheWay);
    // The content is not added again after the failed flush, so the store must have kept the bytes
    // itself.
    treeSha = (await store.commit(text, [{ rootId: "w", treeSha, files: new Map([[text, file]]) }])).trees[0]!;
  }
  expect((await git.run(["fsck", "--strict"], { gitDir: paths.repoDir })).ok).toBe(true);
});

test("a few changes are committed without git, and make the very trees that git would", async () => {
  // Git sorts a folder as if its name ended in a slash, so the order is a-b, a.b, a/. Once "a" is
  // a file it comes before both. The names outside ASCII test the order by bytes.
  const { open, run, ask, paths } = setUp("mkdir -p a/b 名; echo 1 > a/b/c; echo 2 > a.b; echo 3 > a-b; echo > 名/字");
  let repository = await open();
  await repository.capture();
  // Watches the git object that the repository was opened with, from after the first capture, so
  // only the four small commits are counted.
  const running = vi.spyOn(git, "run");
  const treeAfter = async (change: string) => {
    run(change);
    const { result } = await repository.capture();
    return result.ok && result.treeSha;
  };
  // In turn: a file deep in a folder, a folder replaced by an executable file, a folder that loses
  // its last file and so its place in the tree, and a plain new file.
  const changes = [
    "echo 4 > a/b/d",
    "rm -r a; echo 5 > a; chmod +x a",
    "rm a 名/字; mkdir a; echo 6 > a/名",
    "echo 7 > b",
  ];
  const trees: unknown[] = [];
  for (const change of changes) trees.push(await treeAfter(change));
  // The first one asks for the tree that git has made.
  expect(running.mock.calls.map(([[command]]) => command)).toEqual(["ls-tree"]);
  running.mockRestore();
  expect((await git.run(["fsck", "--strict"], { gitDir: paths.repoDir })).ok).toBe(true);
  expect(await ask("rev-list", "--count", paths.headRef)).toEqual(["5"]);

  // With the history gone, the same files are captured from nothing. Equal ids show that the trees
  // changed step by step are those of a full capture.
  await removeFolder(paths.baseDir);
  repository = await open();
  expect(await treeAfter("true")).toBe(trees.at(-1));
});

test.each([0, 30])(
  "what stood in a file's or folder's place for a moment removes neither, with %i others",
  async (count) => {
    const { open, run, captured, roots, rootPath } = setUp(
      "echo 1 > file; mkdir folder; echo 2 > folder/in; echo 3 > b",
    );
    const repository = await open();
    await repository.capture();
    const look = async () => {
      // Neither path is one that must survive: the first lies below a name captured as a file, the
      // second is a name captured as a folder. Their disappearance must not take "file" or
      // "folder/in" along.
      for (const path of ["file/in", "folder"]) await repository.look(roots, join(rootPath, path));
    };
    run("mv file folder ..; mkdir file; echo 4 > file/in; echo 5 > folder");
    await look();
    run("rm -r file folder; mv ../file ../folder .");
    await look();
    run(`for name in $(seq ${count}); do echo > b$name; done`);
    await repository.capture();
    expect((await captured()).filter((path) => !/b\d/.test(path))).toEqual(["b", "file", "folder/in"]);
  },
);

test("whatever comes, goes and changes places between two captures, each holds just what is there", async () => {
  const { open, ask, roots, rootPath, paths } = setUp();
  const repository = await open();
  let state = 2;
  // A fixed start makes each run the same, so a failure can be repeated. The product stays below
  // 2^53 and is therefore exact. The first value is 2 × 48271 = 96542, which modulo 16 is 14, so
  // the first capture follows 15 changes.
  const upTo = (count: number) => (state = (state * 48271) % 2147483647) % count;
  // One or two of four letters, such as "c" or "c/a". So few names make files and folders collide
  // often.
  const pathOf = () => Array.from({ length: 1 + upTo(2) }, () => "abcd"[upTo(4)]).join("/");
  const at = (path: string) => join(rootPath, path);
  const remove = (path: string) => rmSync(at(path), { recursive: true, force: true });
  // Clears whatever is in the way first: a file where the parent folder must be, then a file or
  // folder at the path itself.
  function write(path: string): void {
    if (path.length > 1 && statSync(at(path[0]!), { throwIfNoEntry: false })?.isFile()) remove(path[0]!);
    remove(path);
    mkdirSync(dirname(at(path)), { recursive: true });
    writeFileSync(at(path), String(upTo(9)));
  }
  // Needs something at the path. It is moved out of the root and back, so it keeps its content and
  // times, while the looks in between see something else in its place or beside it.
  async function standInFor(path: string): Promise<void> {
    const aside = join(paths.baseDir, "aside");
    renameSync(at(path), aside);
    write(upTo(2) ? path : `${path[0]}/a`);
    for (const each of [path, `${path[0]}/a`]) await repository.look(roots, at(each));
    remove(path[0] === path ? path : `${path[0]}/a`);
    mkdirSync(dirname(at(path)), { recursive: true });
    renameSync(aside, at(path));
  }
  for (let capture = 0; capture < 12; capture++) {
    for (let change = upTo(16); change >= 0; change--) {
      const path = pathOf();
      if (upTo(3) > 0) write(path);
      else if (existsSync(at(path))) await (upTo(2) ? standInFor(path) : remove(path));
    }
    const { result } = await repository.capture();
    const held = await ask(
      "ls-tree",
      "-r",
      "--format=%(path) %(objectname)",
      result.ok ? result.roots[0]!.treeSha : "",
    );
    // The expectation is read from the disk itself, so the random steps need no model of their own
    // that could be wrong.
    const files = readdirSync(rootPath, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
    const there = files.map(({ parentPath, name }) => join(parentPath, name));
    const expected = there.map(
      (path) => `${relative(rootPath, path).replaceAll(sep, "/")} ${blobIdOf(readFileSync(path))}`,
    );
    // An empty project gives one empty string, which the filter removes.
    expect(held.filter(Boolean)).toEqual(expected.sort());
  }
});

test("every version that a text had between two looks is a step of its own, also when it was seen again meanwhile", async () => {
  const { rootPath, roots, open } = setUp("echo old > text");
  const [repository, text] = [await open(), join(rootPath, "text")];
  await repository.capture();
  const versions = ["the person's", "the command's", "the last"];
  for (const version of versions) {
    // Gives each version a time of its own, so that it can be told from the one before.
    await setTimeout(30);
    writeFileSync(text, version);
    // The second glance finds the same version again and must not add a step.
    for (let look = 0; look < 2; look++) await repository.glance(roots, [text]);
  }
  const { changes } = await repository.look(roots);
  const shas = ["old\n", ...versions].map((version) => blobIdOf(Buffer.from(version)));
  // Three changes from four contents, each beginning where the last one ended: "old" to the
  // person's, that to the command's, that to the last.
  expect(changes.map(({ before, after }) => [before, after])).toMatchObject(
    versions.map((_, place) => [{ sha: shas[place] }, { sha: shas[place + 1] }]),
  );
});

test("a repository that has grown keeps its last capture and what the newest turns need, and nothing else", async () => {
  // The 201 files that split makes hold the numbers 100 to 300, so none shares its content with
  // the versions 0 to 4.
  const { open, run, ask, roots, paths } = setUp("echo 0 > file; seq 100 300 | split -l 1");
  const repository = await open();
  const versions = ["0", "1", "2", "3", "4"].map((text) => ({ sha: blobIdOf(Buffer.from(`${text}\n`)), mode: 0o644 }));
  await repository.capture();
  for (const version of [1, 2, 3, 4]) {
    run(`echo ${version} > file`);
    const { changes } = await repository.capture();
    const file = { absolutePath: join(roots[0]!.rootPath, "file"), place: { ...changes[0]!, isCovered: true } };
    const calls = [{ seq: 1, toolName: "Write", source: "write", file, startedAt: 0 } as WritingCall];
    const sightings = [{ changes, during: calls, elsewhere: [] }];
    const evidence = { roots, calls, sightings, inHand: [], workDir: paths.tempDir, ofHost: [] };
    // Only the turns from 0 to 1 and from 1 to 2 are recorded. Version 3 is in no record, and
    // version 4 is held by the last capture alone.
    if (version < 3) repository.recordTurn({ schemaVersion: 1, sessionId: "s", roots } as TurnHeading, evidence);
  }
  const held = async () => {
    const all = await ask("cat-file", "--batch-all-objects", "--batch-check=%(objectname)");
    return versions.flatMap(({ sha }, version) => (all.includes(sha) ? [version] : []));
  };
  // With the usual thresholds a repository this small is not due, so nothing goes.
  await repository.thinOutIfDue();
  expect(await held()).toEqual([0, 1, 2, 3, 4]);
  // Each version has two bytes, so four leave room for the newest recorded turn, which needs 1 and
  // 2. Version 4 stays as the last capture; 0 and 3 go.
  await repository.thinOutIfDue({ growthBytes: 0, keptBytes: 4 });
  expect(await held()).toEqual([1, 2, 4]);
  // Brings back a content that was just removed. Had the repository still believed it stored, the
  // new commit would name a missing object. The count of two is the one commit that thinning left
  // and this one.
  run("echo 0 > file");
  await repository.capture();
  expect([await held(), await ask("rev-list", "--count", paths.headRef)]).toEqual([[0, 1, 2, 4], ["2"]]);
});
