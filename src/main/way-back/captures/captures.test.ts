/** Real git, a real thread and real commands; the test plays the runtime and the person. */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { renameSync, statSync, symlinkSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative, sep } from "node:path";
import { setTimeout } from "node:timers/promises";
import { findProgram } from "@riziro/desktop/processes";
import { createGit } from "@riziro/storage/git";
import { layoutOf } from "@riziro/storage/root";
import { shadowPathsOf } from "@riziro/storage/shadow-git";
import type { AgentWorkspace, RunCompletion } from "@riziro/shared/messages";
import { afterAll, expect, onTestFinished, test, vi } from "vitest";
import { inShell } from "../../../../tools/testing/in-shell";
import { needs } from "../../../../tools/testing/needs";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../../tools/testing/wine";
import type { AccompaniedTurn, TurnHooks } from "../../agents/runs";
import type { SessionFolders } from "../../workplace/sessions";
import { createCaptures, type TurnRestoreResult } from ".";
import { buildShadowThread } from "../../../../tools/testing/shadow-thread";

/**
 * Git quotes or escapes paths that hold a double quote, a line break, a backslash or non-ASCII
 * letters, so this one name tries all four at once. Windows forbids the first three in file names,
 * which leaves it just the last.
 */
const ODD = process.platform === "win32" ? "odd 名" : 'odd "\n\\名';

/**
 * The real path is needed because the temporary folder may itself lie behind a link. Results are
 * compared through `relative(project, path)`, which would yield a chain of ".." if one side were
 * resolved and the other not.
 */
const parent = realpathSync(mkdtempSync(join(tmpdir(), "riziro-captures-")));
/**
 * Built once for all tests, and into `parent`, because the modules that threadAfter writes there
 * import "./shadow-thread.mjs" from beside themselves.
 */
const threadProgram = await buildShadowThread(parent);
afterAll(() => removeFolder(parent));

const text = (...changed: number[]) =>
  Array.from({ length: 20 }, (_, line) => `${line}${changed.includes(line) ? " changed" : ""}\n`).join("");

/** A git whose imports last for as long as `hold` is on, as those of a large project would. */
function slowGit() {
  // What replaces git is a script with a "#!/bin/sh" line, and Windows does not start such a file
  // as a program.
  needs(process.platform !== "win32", "shell that runs in git's place");
  const path = join(parent, `slow-git-${randomUUID()}`);
  const git = findProgram("git")!;
  // $0 is the path of the script itself, so each fake git has its own flag file beside it. The
  // loop looks every 0.05 seconds, so a waiting import goes on shortly after letGo.
  const slowness = 'while [ -e "$0.hold" ]; do sleep 0.05; done';
  // Just a call with "fast-import" among its arguments waits; other git commands pass at once.
  // With exec, git takes the place of the shell and so gets the same input and gives its own exit
  // code.
  const script = `#!/bin/sh\ncase "$*" in *fast-import*) ${slowness};; esac\nexec '${git}' "$@"\n`;
  writeFileSync(path, script, { mode: 0o755 });
  return {
    path,
    hold: () => writeFileSync(`${path}.hold`, ""),
    // Without `force`, rmSync throws if the flag is not there, so letGo must follow a hold and
    // cannot be called twice for one.
    letGo: () => rmSync(`${path}.hold`),
  };
}

/** The shadow's thread, once this code has run in it. */
function threadAfter(code: string): string {
  const path = join(parent, `thread-${randomUUID()}.mjs`);
  // The order matters: the given code runs before the real thread is loaded. Its message listeners
  // are registered first and therefore called first, and what it replaces in Date or fs is already
  // replaced when the thread starts to work.
  writeFileSync(
    path,
    `import { parentPort } from "node:worker_threads";\n${code}\nawait import("./shadow-thread.mjs");`,
  );
  return path;
}

/**
 * The default for `gitPath` applies to undefined, not to an empty string. So `undefined` means the
 * git of this machine, and "" means that there is none.
 */
function setUp(files: Record<string, string>, gitPath = findProgram("git"), program = threadProgram) {
  const home = mkdtempSync(join(parent, "home-"));
  const project = join(home, "project");
  // The note written below creates the first folder. Nothing creates the second, so the captures
  // of nearly all tests also have to do with an attached folder that is not there.
  const attached = [join(home, "attached"), join(home, "unplugged")];
  const attachedFiles: string[] = [];
  // Paths count from the project, so "../x" reaches the folder beside it. Missing folders are made
  // on the way, which is also what first creates the project itself.
  const write = (path: string, content: string) => {
    mkdirSync(dirname(join(project, path)), { recursive: true });
    writeFileSync(join(project, path), content);
  };
  for (const [path, content] of Object.entries({ ...files, "../attached/note": "note" })) write(path, content);
  const layout = layoutOf(join(home, "root"));
  const workspace = { id: "w", slug: "w" } as AgentWorkspace;
  const workDir = join(project, ".riziro/sessions/s");
  // storageOf spreads this object anew at each call. A test that sets `bound.rootPath` thereby
  // moves the project under captures that are already running.
  const bound = { rootPath: project };
  const folders = { workspace, cwd: project, workDir } as SessionFolders;

  // Filled by begin, so that each session answers with its own workspace. A session that has not
  // begun a turn gets the common `folders`.
  const foldersOf = new Map<string, SessionFolders>();

  // Can be called again for the same bench. The layout stays the same, so later captures find on
  // disk what earlier ones have left there.
  function start() {
    const started = createCaptures({
      layout,
      threadProgram: program,
      git: () => Promise.resolve(gitPath ? createGit(gitPath) : undefined),
      sessions: {
        foldersOf: (sessionId) => foldersOf.get(sessionId) ?? folders,
        // Any id is known here, though listWorkspaces names just "w". This lets a test begin a
        // session in workspace "v" that works in the very same project.
        getWorkspace: (id) => ({ ...workspace, id }),
        listWorkspaces: () => [workspace],
      },
      storageOf: () => ({ mode: "project", ...bound, configDir: project, runtimeDir: layout.configDir }),
      followFiles() {},
      // The arrays themselves are handed out, not copies, so a test can attach or detach something
      // between turns by changing them in place.
      attachedTo: () => ({ directories: attached, files: attachedFiles }),
      stagedIn: async () => [],
      stashesIn: async () => [],
      committedFile: async () => ({}),
      writtenByHost: () => [],
    });
    // Each started instance is closed when its test ends. One that restartKilled or lend has
    // closed already is closed a second time, so close has to bear that, and it is passed without
    // its object, so it must not need `this`.
    onTestFinished(started.close);
    return started;
  }
  // restartKilled and lend put another instance here. Whoever keeps the old value would speak to a
  // closed one, hence the functions below read the variable at each call.
  let captures = start();
  // Just the turns of session "s", in the order they began; takeBack undoes all of them together.
  const turnIds: string[] = [];
  const told: string[] = [];
  const tellPerson = (notice: string) => void told.push(notice);
  /** Resolves when all that was asked for until now has been looked at. */
  const settled = () => captures.attributionsOf("s").catch(() => []);

  // Plays the runtime: it announces a turn to the companion and returns what an agent can do in
  // it. Sessions share the project folder and differ in id and, if asked, in workspace.
  async function begin(sessionId = "s", workspaceId = workspace.id) {
    const request = { uuid: randomUUID() };
    if (sessionId === "s") turnIds.push(request.uuid);
    // Copied when the turn begins, so a test that changes `folders.cwd` must do it before.
    const own = { ...folders, workspace: { ...workspace, id: workspaceId } };
    foldersOf.set(sessionId, own);
    // Read through the closure each time endOfTask is asked, so its answer changes while the turn
    // runs. It is undefined unless a command of `start` is under way.
    let taskEnd: Promise<void> | undefined;
    const endOfTask: AccompaniedTurn["endOfTask"] = () => taskEnd;
    let written: ReturnType<AccompaniedTurn["bytesWritten"]>;
    const bytesWritten: AccompaniedTurn["bytesWritten"] = () => written;
    const turn = {
      request,
      session: { id: sessionId },
      runtime: "pi",
      folders: own,
      endOfTask,
      bytesWritten,
      tellPerson,
    } as AccompaniedTurn;
    // The hooks are optional in their type; the cast says that these captures are expected to give
    // all that is used below.
    const hooks = (await captures.companion.begin(turn)) as Required<TurnHooks>;
    // One tool call as a runtime makes it. The id joins the two hooks, and the result of afterTool
    // goes back to the test. If the work throws, afterTool is not called.
    async function call(name: string, input: Record<string, unknown>, work: () => unknown) {
      const toolUseId = randomUUID();
      // Must be awaited before the work starts, for this is the last moment at which the files are
      // still as they were before the call.
      await hooks.beforeTool(name, input, toolUseId);
      await work();
      return hooks.afterTool(toolUseId, false);
    }
    return {
      // `meanwhile` runs after the file is written but before afterTool, so whatever it does falls
      // within the call, as the deeds of a person or another session would.
      write: (path: string, content: string, meanwhile?: () => unknown) =>
        call("Write", { file_path: path }, () => (write(path, content), meanwhile?.())),
      // inShell returns when the command has finished, and `meanwhile` comes after it. For the
      // captures the call is still open then, so both kinds of change lie between the same two
      // hooks.
      run: (command: string, meanwhile?: () => unknown) =>
        call("Bash", { command }, () => (inShell(command, { cwd: project }), meanwhile?.())),
      /** The system tells that its commands write nothing. */
      writesNothing: () => void (written = { all: 0, toDisk: 0 }),
      /** Resolves with the way to end it. */
      async start(command: string) {
        const { promise, resolve } = Promise.withResolvers<void>();
        // The comma expression yields undefined on purpose. `call` awaits what the work returns,
        // and were that the promise, it would wait for an end that the test can bring about only
        // after `start` has returned.
        await call("Bash", { command }, () => ((taskEnd = promise), undefined));
        // Cleared once the call's hooks are through, so that a later call of the same turn is not
        // taken for one with a task still running.
        taskEnd = undefined;
        // The end is told by resolving the promise. Waiting for `settled` after it gives the
        // captures the time to look at what the task has written until then.
        return () => (resolve(), promise.then(settled));
      },
      overtake: hooks.overtaken,
      // The hook's own result is not awaited; what is returned is `settled`, so a test that awaits
      // `end` goes on when the captures have dealt with the turn.
      end: (how: Partial<RunCompletion> = {}) => (hooks.end(how as RunCompletion), settled()),
    };
  }

  // Turns a result into lines that are easy to compare: path from the project with "/" on every
  // system, then action and reason. A choice is added, as in "skip unconfirmed-change or restore".
  // A failed result gives its error instead.
  const outcomesOf = (result: TurnRestoreResult) =>
    result.ok
      ? Object.fromEntries(
          result.entries.map(({ path, action, reason, choice }) => [
            relative(project, path).replaceAll(sep, "/"),
            `${action} ${reason}${choice ? ` or ${choice.otherwise.action}` : ""}`,
          ]),
        )
      : result.error;

  return {
    project,
    turnIds,
    bound,
    folders,
    layout,
    attached,
    attachedFiles,
    write,
    begin,
    // A missing file gives undefined and an empty one "", so expectations can tell them apart. A
    // link that leads nowhere counts as missing, because existsSync follows links.
    read: (path: string) => (existsSync(join(project, path)) ? readFileSync(join(project, path), "utf8") : undefined),
    captures: () => captures,
    told,
    outcomesOf,
    async turn(work: (agent: Awaited<ReturnType<typeof begin>>) => Promise<unknown>) {
      const agent = await begin();
      await work(agent);
      await agent.end();
    },
    // The open turn gets no end hook, so the next instance finds on disk a turn that has begun and
    // not ended.
    async restartKilled() {
      await captures.close();
      captures = start();
    },
    /** Resolves when what this file holds now is safe. */
    async hasSaved(path: string) {
      // Git names an object by a hash of its content and keeps it under objects/, in a folder
      // named by the first two digits. The bytes are therefore stored as soon as the file of that
      // name exists. The id is computed before the first wait, so from what the file holds at the
      // call.
      const id = inShell(`git hash-object '${path}'`, { cwd: project }).trim();
      const { repoDir } = shadowPathsOf(layout.shadowGitDir, workspace.id);
      await vi.waitUntil(() => existsSync(join(repoDir, "objects", id.slice(0, 2), id.slice(2))));
    },
    /** Another host has the data meanwhile, and does not survive it. */
    async lend(work: () => Promise<unknown>) {
      const owner = captures;
      // What the owner still holds in memory must be on disk before the other instance starts from
      // there.
      await owner.flush();
      captures = start();
      await work();
      await captures.close();
      // The former owner comes back without a restart, so whatever it remembers is older than what
      // the other instance has written meanwhile.
      captures = owner;
    },
    /** Of all turns. It must come as it was previewed. */
    async takeBack(...included: string[]) {
      // `included` names files that the person chooses although they are in doubt. The ids are
      // those of all turns of "s" so far, so a second takeBack asks for the same turns again.
      const request = { sessionId: "s", turnIds, including: included.map((path) => join(project, path)) };
      // The preview must come first, since the restore changes the very files it judges. Comparing
      // both in one place makes every test that takes something back check that the preview has
      // kept its word.
      const preview = await captures.previewTurns(request);
      expect(await captures.restoreTurns(request)).toMatchObject(preview);
      return outcomesOf(preview);
    },
  };
}

test("what the person has done since is never overwritten, and a second time changes nothing", async () => {
  // The NUL in `binary` marks its content as not being text, so its two versions cannot be merged
  // line by line. Each of the other files stands for one more way in which a person can get in
  // between.
  const bench = setUp({ clash: text(), binary: "\0a", gone: "old", again: "old", [ODD]: "old", "d/x": "old" });
  await bench.turn(async (agent) => {
    const written = { clash: text(3), binary: "\0b", gone: "new", made: "new", [ODD]: "new", "d/x": "new" };
    for (const [path, content] of Object.entries(written)) await agent.write(path, content);
    await agent.run("rm again");
  });
  const mine = { clash: text(3, 4), binary: "\0c", again: "mine", made: "mine", "../outside/x": "new" };
  for (const [path, content] of Object.entries(mine)) bench.write(path, content);
  // Where links can be made, `d` now leads out of the project. Restoring "d/x" by its path alone
  // would overwrite "../outside/x".
  inShell(`rm -r gone; ${knowsLinks ? "rm -r d; ln -s ../outside d" : ""}`, { cwd: bench.project });

  const outcomes = {
    clash: "keep-current conflict-kept-current",
    binary: "keep-current merge-unavailable",
    gone: "keep-current deleted-after-turn",
    again: "keep-current recreated-after-turn",
    made: "keep-current edited-after-turn",
    ...(knowsLinks && { "d/x": "skip unsafe-path" }),
  };
  expect(await bench.takeBack()).toMatchObject({ ...outcomes, [ODD]: "restore restored-verbatim" });
  // The second time differs in one entry: the file that did come back is now reported as already
  // restored. The reasons for keeping the others still hold.
  expect(await bench.takeBack()).toMatchObject({ ...outcomes, [ODD]: "skip already-restored" });
  expect(Object.keys(mine).map(bench.read)).toEqual(Object.values(mine));
});

test("what is said to be safe comes back, and nothing else is said to be", async () => {
  // Each of these is left out of captures for its own reason: a dependency folder, a Python
  // environment known by its pyvenv.cfg, a repository within the project, and a file that is too
  // large.
  const made = { "node_modules/x": "x", "env/pyvenv.cfg": "", "env/lib/x.py": "x", "inner/.git/HEAD": "x", large: "" };
  const bench = setUp({ "记录.md": "old", "d/x": "old", ...made });
  // Extends the empty file to 51 MiB without writing that much data. A file of 46 MiB does come
  // back in a later test, so the limit lies between the two.
  truncateSync(join(bench.project, "large"), 51 * 1024 ** 2);
  await bench.turn(async (agent) => {
    // Written by the person after the turn began but before the agent touches anything. It is this
    // version, not "old", that has to come back after the deletion.
    bench.write("记录.md", "new");
    const isSafe = (...paths: string[]) =>
      bench.captures().canBringBack(
        "s",
        paths.map((path) => join(bench.project, path)),
      );
    // Nobody waits long for the first capture.
    await expect.poll(() => isSafe("记录.md", "d/x")).toBe(true);
    for (const path of [...Object.keys(made), "../outside", "never"]) expect.soft(await isSafe(path), path).toBe(false);
    // One answer covers the whole list, so a single file that cannot be brought back makes it
    // false, even beside one that can.
    expect(await isSafe("d/x", "large")).toBe(false);
    await agent.run("rm -r 记录.md d");
  });
  await bench.takeBack();
  expect([bench.read("记录.md"), bench.read("d/x")]).toEqual(["new", "old"]);
});

test("what a call makes is its own, also when the look before another one finds it first", async () => {
  const git = slowGit();
  const bench = setUp({ file: "old" }, git.path);
  await bench.turn(async (agent) => {
    await agent.run("true; sh -c true");
    let other: Promise<unknown> | undefined;
    // The callback runs while "made" is written and its own afterTool has not been called. The
    // command started in it looks at the files before it runs, and so meets "made" first. Half a
    // second leaves that look time to get under way.
    await agent.write("made", "made", () => {
      git.hold();
      // So many files need a process, and it takes its time.
      for (const name of "abcdefghi") bench.write(name, name);
      other = agent.run("sh -c true");
      return setTimeout(500);
    });
    // The slow imports have to be released before the command is awaited, otherwise it could wait
    // for a git that waits for the flag to go.
    git.letGo();
    await other;
  });
  // "made" belongs to the call that names it. The file `a` was written by the test in the person's
  // role while calls were open, so nobody can say that it is the agent's.
  expect(await bench.takeBack()).toMatchObject({ made: "delete restored-verbatim", a: "skip unconfirmed-change" });
});

test("several turns are undone one over the other, around the person's lines, in every root", async () => {
  const bench = setUp({ story: text(), "was-folder/inner": "inner" });
  await bench.turn(async (agent) => {
    await agent.write("story", text(1));
    bench.write("story", text(1, 6));
    await agent.write("story", text(1, 6, 11));
    await agent.write("new/deep/file", "one");
    await agent.write("../attached/note", "changed");
    await agent.write("../elsewhere", "out of reach");
    await agent.write("node_modules/x", "not captured");
  });
  bench.write("story", text(1, 6, 11, 15));
  // The folder is detached after the first turn, and its note must come back all the same, because
  // that turn had changed it there.
  bench.attached.length = 0;
  await bench.turn(async (agent) => {
    await agent.write("story", text(1, 6, 11, 15, 19));
    await agent.write("new/deep/file", "two");
    // A folder becomes a file of the same name. To undo this, the file has to go before the folder
    // and its content can return.
    await agent.run("rm -r was-folder && echo file > was-folder");
  });

  expect(await bench.takeBack()).toEqual({
    story: "restore clean-merge",
    "new/deep/file": "delete restored-verbatim",
    "was-folder": "delete restored-verbatim",
    "was-folder/inner": "restore restored-verbatim",
    "../attached/note": "restore restored-verbatim",
    "../elsewhere": "skip outside-roots",
    "node_modules/x": "skip capture-skipped",
  });
  expect(["story", "../attached/note", "was-folder/inner"].map(bench.read)).toEqual([text(6, 15), "note", "inner"]);
  const journal = readFileSync(join(bench.layout.shadowGitDir, "w/capture-journal.json"), "utf8");
  const { entries } = JSON.parse(journal) as { entries: { reason: string; roots: { kind: string }[] }[] };
  // Six captures in all: one on each side of the two turns, the very first being called "initial",
  // and one on each side of the rewind.
  expect(entries.map(({ reason }) => reason).join()).toBe(
    "initial,turn-after,turn-before,turn-after,rewind-before,rewind-after",
  );
  // The fifth entry is the capture before the rewind. It covers the attached folder, no longer
  // listed by then, since the rewind is about to write there.
  expect(entries[4]!.roots.map(({ kind }) => kind)).toEqual(["project", "attached"]);
});

test("what an agent makes of an attached file comes back, and nothing else of its folder is looked at", async () => {
  const bench = setUp({ story: "", "../papers/合同.md": "一", "../papers/其他.md": "二" });
  const [contract, other] = ["../papers/合同.md", "../papers/其他.md"] as const;
  // Attaches one file, not its folder. The neighbour is changed in the same way, and it must be
  // reported as lying outside and be left as the agent made it.
  bench.attachedFiles.push(join(bench.project, contract));
  await bench.turn(async (agent) => {
    await agent.write(contract, "改过");
    await agent.write(other, "也改过");
  });
  expect(await bench.takeBack()).toEqual({ [contract]: "restore restored-verbatim", [other]: "skip outside-roots" });
  expect([contract, other].map(bench.read)).toEqual(["一", "也改过"]);
});

test.runIf(knowsLinks)("an agent that works behind a link hears of its changes there", async () => {
  const { project, folders, turn } = setUp({ file: "" });
  // The agent's working folder is a link to the project whose name also has spaces in it. It is
  // set before the turn begins, because begin copies the folders.
  folders.cwd = `${project} on D`;
  symlinkSync(project, folders.cwd, "junction");
  const changes = [{ path: join(folders.cwd, "made"), source: "bash" }];
  // `run` returns what afterTool gives to the runtime. The path in it must go through the link, as
  // the agent sees it, and not through the real folder.
  await turn(async ({ run }) => expect(await run("echo 1 > made")).toEqual({ riziroFileChanges: changes }));
});

test("the only copy of a moved file is never removed", async () => {
  const bench = setUp({ "../final": "newer", draft: "older", "../thesis": "years of work", one: "1", two: "2" });
  // Waits until the file outside is more than 100 ms old, so that it has clearly existed before
  // the turn that moves it in.
  const isOld = () => Date.now() - statSync(join(bench.project, "../thesis")).birthtimeMs > 100;
  await expect.poll(isOld).toBe(true);
  // The first two files come from outside the project, where nothing is put back, so their new
  // places hold the only copy. `first` and `second` come from inside, where the original can
  // return.
  await bench.turn((agent) => agent.run("mv ../thesis .; mv ../final draft; mv one first; mv two second"));
  // The person takes the old name of `second`. As `two` cannot come back over this, `second` is
  // the last to hold "2" and has to stay, while `first` can go because `one` returns.
  bench.write("two", "mine");
  bench.write("../letter", "only here");
  await bench.turn((agent) => agent.run("cp ../letter . && rm ../letter"));
  expect(await bench.takeBack()).toEqual({
    letter: "keep-current preexisting-file",
    thesis: "keep-current preexisting-file",
    draft: "keep-current preexisting-file",
    first: "delete restored-verbatim",
    one: "restore restored-verbatim",
    second: "keep-current preexisting-file",
    two: "keep-current recreated-after-turn",
  });
});

test.runIf(process.platform === "linux")(
  "names of any encoding come back, and of a repository that cannot it is said",
  async () => {
    const bench = setUp({ "docs/a": "a", "docs/lib/b": "b" });
    const name = "$(printf '\\316\\304\\261\\276')";
    inShell(`mkdir docs/${name}; echo x > docs/${name}/${name}.txt; git init -q docs/lib`, { cwd: bench.project });
    // Prints the names byte by byte, so two different names that would decode to the same
    // replacement characters still differ in the comparison.
    const list = () => inShell("find . | sort | od -c", { cwd: bench.project });
    const before = list();
    await bench.turn((agent) => agent.run("rm -r docs && mkdir new && cd new && git init -q --bare"));
    expect(await bench.takeBack()).toMatchObject({
      "docs/a": "restore restored-verbatim",
      "docs/lib/b": "restore restored-verbatim",
      "docs/\udcce\udcc4\udcb1\udcbe/\udcce\udcc4\udcb1\udcbe.txt": "restore restored-verbatim",
      "docs/lib/.git": "skip capture-skipped",
      new: "skip capture-skipped",
    });
    // Does by hand the two things that the results have just declined: removing the new bare
    // repository and making the deleted .git again. After that the tree must be the same to the
    // byte of every name.
    inShell("rm -r new; git init -q docs/lib", { cwd: bench.project });
    expect(list()).toBe(before);
  },
);

test("a file comes back where a folder was put, unless the person has something in it", async () => {
  const bench = setUp({ tool: "tool", used: "used", "d/x": "x", one: "1" });
  await bench.turn(async (agent) => {
    // Both files become folders with something in them. The empty folder inside `tool` must not
    // prevent the file from coming back, for there is nothing of the person's in it.
    await agent.run("rm tool used; mkdir -p tool/empty used; echo new > tool/main; echo new > used/main");
    await agent.run("mv d/x moved; rm -r d; echo file > d; mv one renamed");
  });
  await bench.turn((agent) => agent.write("renamed", "1 and more"));
  // The person puts a file into `used`, writes over `d` and creates `one` anew. Each of these bars
  // an original from its place, so `moved` and `renamed`, which hold what cannot return, have to
  // stay too.
  for (const path of ["used/mine", "d", "one"]) bench.write(path, "mine");
  expect(await bench.takeBack()).toEqual({
    tool: "restore restored-verbatim",
    "tool/main": "delete restored-verbatim",
    used: "keep-current current-unreadable",
    "used/main": "delete restored-verbatim",
    d: "keep-current edited-after-turn",
    "d/x": "keep-current current-unreadable",
    moved: "keep-current preexisting-file",
    renamed: "keep-current preexisting-file",
    one: "keep-current recreated-after-turn",
  });
  expect(["tool", "used/mine", "moved"].map(bench.read)).toEqual(["tool", "mine", "x"]);
});

test("a turn follows a project that was moved, and leaves alone the folder that was left for a copy", async () => {
  const bench = setUp({ file: "old" });
  await bench.turn((agent) => agent.write("file", "new"));
  inShell("cp -r . ../copy", { cwd: bench.project });
  bench.bound.rootPath = join(bench.project, "../copy");
  // The project is now said to be the copy, but the old folder still exists. Whether it was moved
  // or copied is then open, so neither place is written to.
  expect([await bench.takeBack(), bench.read("file")]).toEqual([{ file: "skip missing-root" }, "new"]);
  // Once the old folder is gone, the copy is the only place left, and the same turn now applies
  // there.
  rmSync(bench.project, { recursive: true });
  expect(await bench.takeBack()).toEqual({ "../copy/file": "restore restored-verbatim" });
  expect(bench.read("../copy/file")).toBe("old");
});

test("what a command changes goes back, though it names none of it, and around what the person writes later", async () => {
  const bench = setUp({ lock: text(), from: "only copy", late: "old", idle: "old" });
  await bench.turn(async (agent) => {
    await agent.write("made", "ugly");
    // The names come from a variable, a nested shell and a redirection, so reading the command
    // does not tell reliably which files it changes. The files themselves have to be compared.
    await agent.run("for f in from; do sh -c 'sed -i s/^1$/x/ lock; echo pretty > made; echo 1 > out'; mv $f to; done");
    const end = await agent.start("make");
    // Written while the background task still runs, hence counted as its work. The same kind of
    // write to `idle`, after the end, stays in doubt.
    bench.write("late", "new");
    await end();
    bench.write("idle", "mine");
  });
  bench.write("lock", `${bench.read("lock")}mine\n`);
  expect(await bench.takeBack()).toEqual({
    lock: "restore clean-merge",
    from: "restore restored-verbatim",
    late: "restore restored-verbatim",
    out: "delete restored-verbatim",
    made: "delete restored-verbatim",
    to: "delete restored-verbatim",
    idle: "skip unconfirmed-change",
  });
  expect(readdirSync(bench.project).sort()).toEqual(["from", "idle", "late", "lock"]);
  expect(bench.read("lock")).toBe(`${text()}mine\n`);
});

test("what another session's command may have changed as well stays, unless all of it is chosen", async () => {
  const bench = setUp({ a: "old", b: "old" });
  const other = await bench.begin("other");
  // The second session runs its command inside the first one's call. Both commands cover the
  // moment at which the three files change, so neither can be given the work for certain.
  await bench.turn((agent) => agent.run("sh -c true", () => other.run("sh -c 'echo 1 > a; echo 1 > b; echo 1 > c'")));
  const doubtful = "skip unconfirmed-change or restore";
  expect(await bench.takeBack()).toEqual({ a: doubtful, b: doubtful, c: "skip unconfirmed-change or delete" });
  // Only `a` is named, yet `b` and `c` go back with it: they changed in the same doubtful moment.
  await bench.takeBack("a");
  expect(["a", "b", "c"].map(bench.read)).toEqual(["old", "old", undefined]);
});

test("a copy of the person's text stays when the original has gone, and goes when that is still there", async () => {
  const outside = { "../合同": "合同", "../照片": "照片", "../下载/图": "图", "../下载/表": "表" };
  const bench = setUp({ "稿/一": "我写的一", "稿/二": "我写的二", 三: "三", 四: "四", 五: "五", ...outside });
  await bench.turn(async (agent) => {
    // Copies both texts into a backup and also writes the first one over an existing file, so the
    // person's words then exist in several places, some of which are the agent's.
    await agent.run('mkdir 备份; for f in 稿/*; do cp "$f" 备份/; done; cat 稿/一 > 三');
    await agent.write("made", "1");
    await agent.run("cp made made2");
    await agent.run("echo more >> 备份/一; echo built > out1");
    await agent.run("echo built > out2; echo 改过 > 四; cat ../合同 > 五");
    await agent.run("cp 四 四2; cp 五 五2");
    // Now the originals lie outside the project, where they are not put back. Whether a copy may
    // go depends on whether its original is still there.
    await agent.run("cp ../合同 ../照片 .; cp -r ../下载/* 备份/");
    await agent.run("rm ../合同");
  });
  bench.write("五", "我的五");
  // Two originals disappear after the turn by the person's own hand, so their copies in the backup
  // folder become the last ones and are kept. The copies of what still exists are deleted.
  for (const path of ["稿/一", "../下载/图"]) rmSync(join(bench.project, path));
  // 合同 can go although the agent has removed its original, because 五2 still holds the same text
  // and is kept for it. 五 itself no longer does, since the person has rewritten it.
  expect(await bench.takeBack()).toEqual({
    "备份/一": "keep-current preexisting-file",
    "备份/二": "delete restored-verbatim",
    三: "restore restored-verbatim",
    四: "restore restored-verbatim",
    四2: "delete restored-verbatim",
    五: "keep-current conflict-kept-current",
    五2: "keep-current preexisting-file",
    合同: "delete restored-verbatim",
    照片: "delete restored-verbatim",
    "备份/图": "keep-current preexisting-file",
    "备份/表": "delete restored-verbatim",
    made: "delete restored-verbatim",
    made2: "delete restored-verbatim",
    out1: "delete restored-verbatim",
    out2: "delete restored-verbatim",
  });
});

/**
 * Changes the first of the two lines in `x`, in place. Followed by a copy it gives a file of which
 * one line is the person's and one the agent's.
 */
const edit = "sed -i s/一/1/";
test.for([
  ["two copies", ["cp x a", "cp x b"]],
  ["a backup of a changed file", [`${edit} x; sed -i.bak s/二/2/ x`, `cp y y.bak; ${edit} y`]],
  ["a copy of a text that was written anew since", ["echo t > t; cp t y; echo u > t"]],
  ["copies over copies", ["mkdir bk; cp x y bk; cp x y", "mv bk/* .; mkdir -p 空/内"]],
  ["a text that has moved away under a copy", ["mv x old; echo t > t", "cp t x; echo u > t"]],
  ...(knowsLinks
    ? ([["links", ["ln -s x 链接; mkdir d; mv y d; ln -s d/y y", "rm x; ln -s /etc x; mv y 链接"]]] as const)
    : []),
  ["joined texts, sorted", ["cat y x > 合并; for f in *; do sort -r $f -o $f; done", "rm x; mv 合并 x"]],
] as const)("where nobody else has done anything, %s go back without a trace", async ([, lines]) => {
  const files = { x: "一\n二\n", y: "三\n四\n" };
  const bench = setUp(files);
  // Each string is a turn of its own, so a case with two strings also tests that what the second
  // turn does to the first one's files is undone in order.
  for (const line of lines) await bench.turn((agent) => agent.run(line));
  await bench.takeBack();
  // Compares the whole listing and not just the two files, so any copy or backup left behind makes
  // the test fail.
  expect(Object.fromEntries(readdirSync(bench.project).map((name) => [name, bench.read(name)]))).toEqual(files);
});

// Each case gives the agent's commands, one turn for each, then what the person does afterwards,
// and last what must remain besides `y`. A copy counts as needed while even one of its lines is
// found nowhere else; if all are, it can go.
test.for([
  ["the person has deleted what the agent copied", ["cp x a; cp x b"], "rm x", { a: "一\n二\n" }],
  ["and changed before", [`${edit} x; cp x x.bak`], "rm x", { "x.bak": "1\n二\n" }],
  ["and moved", [`mv x z; ${edit} z`], "echo 我的 > x", { x: "我的\n", z: "1\n二\n" }],
  ["and joined", ["cat y x > 合并"], "rm x y", { 合并: "三\n四\n一\n二\n" }],
  ["and packed", ["tar czf a.tgz x y"], "rm x", { "a.tgz": expect.any(String) as string }],
  ["of which one line is in another file", ["cp x a"], "rm x; echo '  一' >> y", { a: "一\n二\n" }],
  ["of which every line is in another file", ["cp x a"], "cat x >> y; rm x", {}],
] as const)("a file that is the last to hold somebody's words stays: %s", async ([, lines, since, left]) => {
  const bench = setUp({ x: "一\n二\n", y: "三\n四\n" });
  for (const line of lines) await bench.turn((agent) => agent.run(line));
  inShell(since, { cwd: bench.project });
  // Read after the person's commands and before the rewind, because some cases append to `y` or
  // delete it. What it holds at this point is what it must still hold at the end.
  const y = bench.read("y");
  await bench.takeBack();
  const files = readdirSync(bench.project).map((name) => [name, bench.read(name)]);
  expect(Object.fromEntries(files)).toEqual({ ...(y !== undefined && { y }), ...left });
});

test.for([1, 2, 3])("whatever an agent does alone goes back without a trace (seed %i)", async (seed) => {
  const files = { x: "一\n二\n", y: "三\n四\n", "文档/甲": "五\n六\n", "文档/深/乙": "七\n" };
  const bench = setUp(files);
  let state = seed;
  // A small multiplicative generator, so that a seed gives the same commands at every run.
  // Products stay below 2^53 and are exact. The low eight bits are dropped: seed 1 first gives
  // 48271, then 188, and 188 % 8 picks "new" from the eight names.
  const pick = (items: readonly string[]) => items[((state = (state * 48271) % 0x7fffffff) >> 8) % items.length]!;
  const names = [...Object.keys(files), "new", "new.bak", "备份/x", "资料/甲"];
  const lines = () => {
    const [f, g] = [pick(names), pick(names)];
    // All ten commands are put together from the same two names, and then one is picked. `f` and
    // `g` may be equal or not exist, which makes some commands fail.
    return pick([
      `cp ${f} ${g}`,
      `mv ${f} ${g}`,
      `cp ${f} ${f}.bak; echo ${state} >> ${f}`,
      `sed -i.bak 1d ${f}`,
      `cat ${f} ${g} > new`,
      `rm ${f}; ln -s ${g} ${f}`,
      "mkdir -p 备份; cp -r x y 文档 备份",
      "mv 文档 资料",
      "rm -rf 备份 文档/深",
      "mv x t; mv y x; mv t y",
    ]);
  };
  // Files are listed with a checksum, everything else by name. An empty folder or a link that
  // stays behind is therefore noticed as well, not just a changed text.
  const tree = () =>
    inShell("find . -path ./.riziro -prune -o -type f -exec sha1sum {} + -o -print | sort", { cwd: bench.project });
  const before = tree();
  for (let turn = 0; turn < 4; turn++)
    await bench.turn((agent) =>
      agent.run([lines(), lines(), lines()].map((line) => `(${line}) 2>&- || true`).join("\n")),
    );
  await bench.takeBack();
  expect(tree()).toBe(before);
});

test("of two commands that each fill a new file of their own, none is cut in half", async () => {
  const bench = setUp({ story: "" });
  // Writes one more line every 250 ms: twelve lines last about three seconds and eight about two.
  // The two commands thus overlap, and the agent's ends while the other file is still growing.
  const fill = (name: string, count: number) => async () => {
    for (let line = 1; line <= count; line++) {
      bench.write(name, `${bench.read(name) ?? ""}${name} ${line}\n`);
      // followFiles does nothing on this bench, so the test itself has to report that a file has
      // changed.
      bench.captures().noteChange(join(bench.project, name));
      await setTimeout(250);
    }
  };
  const other = await bench.begin("other");
  const theirs = other.run("sh -c true", fill("b.log", 12));
  await bench.turn((agent) => agent.run("sh -c true", fill("a.log", 8)));
  await theirs;
  await other.end();
  await bench.takeBack("a.log");
  // Twelve lines that each end in a line break split into 13 parts. A smaller number would mean
  // that part of the other session's file had gone.
  expect([bench.read("a.log"), bench.read("b.log")?.split("\n").length]).toEqual([undefined, 13]);
});

test("what a command that goes on writes is its work too while the next turn takes its first look", async () => {
  const bench = setUp({ built: "old" });
  const first = await bench.begin();
  const end = await first.start("make");
  // The turn ends while its command goes on, and says so. Without this the later write would
  // belong to no turn that is still known to be working.
  await first.end({ backgroundTasksPending: true });
  // Deliberately not awaited: the file is written and the task ends while the new turn is still
  // taking its first look, so the change could be mistaken for the state before both.
  const next = bench.begin();
  bench.write("built", "new");
  await end();
  await (await next).end();
  expect(await bench.takeBack()).toEqual({ built: "restore restored-verbatim" });
});

test("a document that is open in its program stays, unless the command has converted another one into it", async () => {
  // Office programs put such a file beside an open document. Word replaces the first two letters
  // of a longer name, so "long name.docx" has "~$ng name.docx"; LibreOffice wraps the whole name
  // in ".~lock." and "#".
  const open = { "long name.docx": "old", "~$ng name.docx": "", "b.odt": "old", ".~lock.b.odt#": "" };
  const shut = { "shut.xlsx": "old", "~$shut.xlsx": "", "list.csv": "1", "list.xlsx": "old", "~$list.xlsx": "" };
  const bench = setUp({ ...open, ...shut, "a.docx": "old" });
  // This command stands for the converter, which not every machine has.
  await bench.turn((agent) =>
    agent.run("sh -c : list.csv", () => {
      // All five documents change during the command. `a.docx` has no lock file and counts as the
      // command's work. `list.xlsx` has one, but the command names `list.csv`, from which it can
      // have been converted.
      for (const path of ["long name.docx", "b.odt", "a.docx", "shut.xlsx", "list.xlsx"]) bench.write(path, "x");
      // The lock was there when the command began and is gone when it ends, as when a person saves
      // and closes. The document must stay in doubt even so.
      rmSync(join(bench.project, "~$shut.xlsx"));
    }),
  );
  const doubtful = "skip unconfirmed-change or restore";
  expect(await bench.takeBack()).toEqual({
    "long name.docx": doubtful,
    "b.odt": doubtful,
    "shut.xlsx": doubtful,
    "~$shut.xlsx": "skip unconfirmed-change",
    "a.docx": "restore restored-verbatim",
    "list.xlsx": "restore restored-verbatim",
  });
});

/**
 * Commits need a name and an address, which a test machine may not have set. Git also refuses to
 * clone a submodule from a local path unless the file protocol is allowed.
 */
const GIT = "git -c user.name=a -c user.email=a@b -c protocol.file.allow=always";
const other = `git init -q ../other; ${GIT} -C ../other commit -q --allow-empty -m 0`;
test.each([
  ["repository", "git init -q ../project", "."],
  ["linked worktree", `${other}; git -C ../other worktree add -q ../project`, "."],
  ["submodule", `${other}; git init -q ../project; ${GIT} -C ../project submodule -q add "$PWD/../other" in`, "in"],
])("documents that come with another branch of a %s are not a command's work", async (_, preparation, folder) => {
  // Without files the project folder does not exist yet, so the preparation can create it as a
  // repository or worktree of its own. It runs in the attached folder, from which "../project" and
  // "../other" are neighbours.
  const bench = setUp({});
  inShell(preparation, { cwd: bench.attached[0]! });
  const git = (line: string) => inShell(`${GIT} ${line}`, { cwd: join(bench.project, folder) });
  bench.write(`${folder}/a.docx`, "one branch");
  for (const line of ["add a.docx", "commit -qm 1", "checkout -qb third"]) git(line);
  bench.write(`${folder}/a.docx`, "another branch");
  git("commit -qam 2");
  // While the command writes `b.md`, somebody switches back to the first branch, which replaces
  // `a.docx`. Only the first of these changes is the command's.
  await bench.turn((agent) => agent.run(`sh -c "echo b > '${folder}/b.md'"`, () => git("checkout -q -")));
  const [record] = await bench.captures().attributionsOf("s");
  const [theirs, own] = ["a.docx", "b.md"].map((name) => join(folder, name).replaceAll(sep, "/"));
  expect(record!.changes).toMatchObject([
    { path: theirs, doubtfulSeq: [1] },
    { path: own, attribution: "confirmed" },
  ]);
});

test.each(["w", "v"])("what a session of workspace %s writes during a command is not this one's", async (id) => {
  const bench = setUp({ theirs: "old", "theirs.docx": "old" });
  const other = await bench.begin("other", id);
  // The other session writes through its own tool calls, which name both files, so its ownership
  // is known. No choice to restore them is offered here, unlike for changes that either command
  // may have made.
  await bench.turn((agent) =>
    agent.run("sh -c true", async () => {
      await other.write("theirs", "new");
      await other.write("theirs.docx", "new");
    }),
  );
  const theirs = "skip unconfirmed-change";
  expect(await bench.takeBack()).toEqual({ theirs, "theirs.docx": theirs });
});

test.each([
  ["w", {}],
  ["v", { theirs: "skip unconfirmed-change" }],
])("what a session of workspace %s takes back during a command is not this one's work", async (id, told) => {
  const bench = setUp({ theirs: "old" });
  const other = await bench.begin("other", id);
  await other.write("theirs", "new");
  await other.end();
  const [{ turnId } = { turnId: "" }] = await bench.captures().attributionsOf("other");
  // Wrapped in a function, because the rewind has to start within the command's call and not
  // before it.
  const rewind = () => bench.captures().restoreTurns({ sessionId: "other", turnIds: [turnId] });
  await bench.turn((agent) => agent.run("sh -c true", rewind));
  expect([bench.read("theirs"), await bench.takeBack()]).toEqual(["old", told]);
});

test("what a command writes while another session's rewind goes on is its work", async () => {
  // This listener hears the request for the capture after the rewind before the thread itself
  // does. It writes `built` at that point, so the file changes between the rewind's last write and
  // the capture that records its result.
  const writing = `
    import { writeFileSync } from "node:fs";
    parentPort.on("message", ({ args: [reason, roots] }) => {
      if (reason === "rewind-after") writeFileSync(roots[0].rootPath + "/built", "built");
    });`;
  const bench = setUp({ theirs: "old", built: "old" }, undefined, threadAfter(writing));
  const other = await bench.begin("other");
  await other.write("theirs", "new");
  await other.end();
  const [{ turnId } = { turnId: "" }] = await bench.captures().attributionsOf("other");
  const rewind = () => bench.captures().restoreTurns({ sessionId: "other", turnIds: [turnId] });
  await bench.turn((agent) => agent.run("make || true", rewind));
  // The rewind's own change of `theirs` must not appear, while the write that fell into the same
  // span must not be taken for part of the rewind.
  expect(await bench.takeBack()).toEqual({ built: "restore restored-verbatim" });
});

test("turns that begin and end together share their captures, and each is taken back alone", async () => {
  const bench = setUp({ own: "old", theirs: "old" });
  // Three sessions begin at once and later end at once. The journal must then hold two captures
  // and not six, which is what counting "captureId" shows.
  const [agent, ...others] = await Promise.all(["s", "b", "c"].map((id) => bench.begin(id)));
  // What comes before a turn's first capture is not of that turn.
  await bench.captures().attributionsOf("s");
  await agent!.write("own", "new");
  await others[0]!.write("theirs", "new");
  await Promise.all([agent!, ...others].map(({ end }) => end()));
  const { journalPath } = shadowPathsOf(bench.layout.shadowGitDir, "w");
  expect(readFileSync(journalPath, "utf8").match(/"captureId"/g)).toHaveLength(2);
  expect(await bench.takeBack()).toEqual({ own: "restore restored-verbatim", theirs: "skip unconfirmed-change" });
  expect(bench.read("theirs")).toBe("new");
});

test("a turn that has waited for a rewind begins with what that has left, also when the thread dies of it", async () => {
  // The thread exits when asked for the capture after the rewind. The files are back by then, but
  // that state has not been recorded.
  const dying = 'parentPort.on("message", ({ args }) => args[0] === "rewind-after" && process.exit());';
  const bench = setUp({ file: "old" }, undefined, threadAfter(dying));
  bench.attached.length = 0;
  await bench.turn((agent) => agent.write("file", "new"));
  const turnIds = (await bench.captures().attributionsOf("s")).map(({ turnId }) => turnId);
  const rewind = bench.captures().restoreTurns({ sessionId: "s", turnIds });
  // The rewind is already under way when this turn begins, and the turn does nothing but wait for
  // it.
  await bench.turn(() => rewind);
  expect(bench.read("file")).toBe("old");
  const last = (await bench.captures().attributionsOf("s")).at(-1);
  // Equal trees mean that the turn has seen no change. Had it begun with the state before the
  // rewind, the return from "new" to "old" would count as its own work.
  expect(last!.beforeTreeSha).toBe(last!.afterTreeSha);
});

test("a rewind whose thread dies on its way says what has come back, and the next one finishes it", async () => {
  // The replaced renameSync ends the thread at the moment when `second` would get its old content.
  // The mark is removed first, so that the thread started next does not die at the same place.
  const dying = `
    import fs from "node:fs";
    import { syncBuiltinESMExports } from "node:module";
    const { renameSync, rmSync } = fs;
    const mark = import.meta.filename + ".dies";
    fs.renameSync = (from, to) => {
      if (!String(to).endsWith("second") || !fs.existsSync(mark)) return renameSync(from, to);
      rmSync(mark);
      process.exit();
    };
    syncBuiltinESMExports();`;
  const program = threadAfter(dying);
  const bench = setUp({ first: "1\n", second: "old", third: "old" }, undefined, program);
  // `first` is changed by two turns, so its way back goes from "3" past "2" to "1", and it is
  // finished before `second` is reached.
  await bench.turn((agent) => agent.write("first", "2\n"));
  await bench.turn(async (agent) => {
    await agent.write("first", "3\n");
    for (const path of ["second", "third", "made"]) await agent.write(path, "new");
  });
  const turnIds = (await bench.captures().attributionsOf("s")).map(({ turnId }) => turnId);
  // Written only now, since the thread would otherwise be ready to die before the rewind is asked
  // for.
  writeFileSync(`${program}.dies`, "");
  const cut = await bench.captures().restoreTurns({ sessionId: "s", turnIds });
  expect(["first", "second", "third", "made"].map(bench.read)).toEqual(["1\n", "new", "new", "new"]);
  // Four names are the four files of the test; a fifth would be a half-finished file that the
  // dying thread has left.
  expect(readdirSync(bench.project)).toHaveLength(4);
  const unwritten = "keep-current write-failed";
  const outcomes = { first: "restore restored-verbatim", second: unwritten, third: unwritten, made: unwritten };
  expect(bench.outcomesOf(cut)).toEqual(outcomes);
  expect(await bench.takeBack()).toEqual({
    first: "skip already-restored",
    second: "restore restored-verbatim",
    third: "restore restored-verbatim",
    made: "delete restored-verbatim",
  });
});

test("of a file to which several append, only the agent's own lines go", async () => {
  const bench = setUp({ notes: "开始\n", log: "" });
  const append = (path: string, line: string) => bench.write(path, `${bench.read(path)}${line}\n`);
  const other = await bench.begin("other");
  await bench.turn(async (agent) => {
    // Both commands append to the same file within one call, so it has changes of two sessions in
    // it. The result is a merge that drops the agent's line, with a full restore as the other
    // choice.
    await agent.run("echo '甲 说' >> notes", () => other.run("echo 乙说 >> notes"));
    await agent.run("date >> log", () => other.run("date >> log"));
  });
  append("notes", "后来写的");
  expect(await bench.takeBack()).toEqual({
    notes: "restore clean-merge or restore",
    log: "restore clean-merge or restore",
  });
  expect(bench.read("notes")).toBe("开始\n乙说\n后来写的\n");
});

test.for([
  [60_000, 60_000],
  [-60_000, -60_000],
  [0, -60_000],
  [0, 60_000],
])("a clock that is %i ms ahead of the disk's, and then %i, takes no change from the agent", async ([first, then]) => {
  // The offset lies in a file because the main code and the thread each have a Date of their own,
  // and a change in the middle of a command has to reach both at once.
  const clock = join(parent, randomUUID());
  const set = (ms: number) => writeFileSync(clock, String(ms));
  set(first!);
  // Taken before the spy is set; otherwise the mock would call itself without end.
  const now = Date.now.bind(Date);
  vi.spyOn(Date, "now").mockImplementation(() => now() + Number(readFileSync(clock, "utf8")));
  onTestFinished(() => void vi.restoreAllMocks());
  const inThread = `import { readFileSync } from "node:fs"; const now = Date.now;
    Date.now = () => now() + Number(readFileSync(${JSON.stringify(clock)}, "utf8"));`;
  const git = slowGit();
  // Held from the start, so the first write of `early` happens while the first capture cannot yet
  // be finished.
  git.hold();
  const bench = setUp({ plan: "old\n", table: "old", early: "old" }, git.path, threadAfter(inThread));
  await bench.turn(async (agent) => {
    await agent.write("early", "new");
    git.letGo();
    // The clock jumps after the command has written and before its end is reported, so the times
    // noted at its two ends do not fit together. Those on the disk are not shifted at all.
    await agent.run("git --version; echo more >> plan; sh -c 'echo new > table'", () => set(then!));
    await agent.write("made", "new");
  });
  expect(await bench.takeBack()).toEqual({
    early: "restore restored-verbatim",
    made: "delete restored-verbatim",
    plan: "restore restored-verbatim",
    table: "restore restored-verbatim",
  });
});

test("a renamed folder leaves nothing behind under its new name, which is known", async () => {
  const bench = setUp({ "docs/deep/a": "a" });
  await setTimeout(50);
  await bench.turn(async (agent) => {
    for (const line of ["echo b >> docs/deep/a", "mv docs new", "mv new 文档", "echo c >> 文档/deep/a"])
      await agent.run(line);
  });
  const preview = await bench.captures().previewTurns({ sessionId: "s", turnIds: bench.turnIds });
  // The folder gets two new names in a row. The entry must stay under the first path and name the
  // last one, not "new", which is gone by then.
  const renamed = { relativePath: "docs/deep/a", renamedTo: join(bench.project, "文档/deep/a") };
  expect(preview).toMatchObject({ entries: expect.arrayContaining([expect.objectContaining(renamed)]) as unknown });
  await bench.takeBack();
  expect(readdirSync(bench.project)).toEqual(["docs"]);
});

test("a renamed file leaves nothing behind where another session has just changed one that held the same", async () => {
  const bench = setUp({ mine: "1\n2\n", twin: "1\n2\n" });
  const other = await bench.begin("other");
  // `twin` held the same text as `mine` until the other session changed it during the same
  // command. The disappearance of that text from `twin` must not make `renamed` look like its new
  // place.
  await bench.turn((agent) => agent.run("mv mine renamed", () => other.run("sed -i s/1/3/ twin")));
  await bench.takeBack();
  expect([readdirSync(bench.project), bench.read("twin")]).toEqual([["mine", "twin"], "3\n2\n"]);
});

test("files that one turn has renamed, another changed and a third moved leave nothing behind", async () => {
  const bench = setUp({ a: "1\n2\n", b: "3\n4\n" });
  // Three turns in which the content, the names and the folder change one after the other. The sed
  // alters `new-a` alone, because the other file has no 2 in it.
  for (const line of ["for f in a b; do mv $f new-$f; done", "sed -i s/2/5/ new-*", "mkdir new; mv new-* new/"])
    await bench.turn((agent) => agent.run(line));
  await bench.takeBack();
  expect(readdirSync(bench.project)).toEqual(["a", "b"]);
});

test("a turn that its host did not survive can be taken back, also with manifest and journal in ruins", async () => {
  const bench = setUp({ file: "old" });
  // This turn is never ended, so there is no capture after it to compare with.
  await (await bench.begin()).write("file", "new");
  await bench.restartKilled();
  // A lone "{" is not valid JSON, and the existence of a .lock file makes git refuse to update the
  // ref beside it. The way back must be found without any of the three.
  for (const name of ["manifest.json", "capture-journal.json", "repo.git/refs/workspaces/w.lock"]) {
    writeFileSync(join(bench.layout.shadowGitDir, "w", name), "{");
  }
  expect(await bench.takeBack()).toEqual({ file: "restore restored-verbatim" });
  await bench.captures().removeWorkspace("w");
  expect(readdirSync(bench.layout.shadowGitDir)).toEqual([]);
});

test("a turn that was cut off while a Core had the data can be taken back by the desktop that had it before", async () => {
  const bench = setUp({ file: "old" });
  await bench.turn((agent) => agent.write("file", "new"));
  // The cut-off turn began and wrote under the other instance, but its id is in the same list. The
  // first owner must now undo both turns, from "newer" past "new" to "old".
  await bench.lend(async () => (await bench.begin()).write("file", "newer"));
  expect(await bench.takeBack()).toEqual({ file: "restore restored-verbatim" });
});

test("without a capture nothing is written, and no file is said to be safe", async () => {
  const bench = setUp({ file: "old" });
  await bench.turn((agent) => agent.write("file", "new"));
  const [{ turnId }] = (await bench.captures().attributionsOf("s")) as unknown as [{ turnId: string }];
  // With a folder in place of the journal file, the journal can be neither read nor written, so
  // the capture that must precede each rewind cannot be recorded.
  inShell("rm capture-journal.json; mkdir capture-journal.json", { cwd: join(bench.layout.shadowGitDir, "w") });
  // Called directly, as takeBack would first ask for a preview. The refusal comes as a result with
  // an error text, not as an exception, and the file stays as it is.
  const result = await bench.captures().restoreTurns({ sessionId: "s", turnIds: [turnId] });
  expect(result).toEqual({ ok: false, error: expect.stringMatching(/^保护快照失败，拒绝写盘：/) as string });
  expect(bench.read("file")).toBe("new");
  await bench.turn(async () => {
    expect(await bench.captures().canBringBack("s", [join(bench.project, "file")])).toBe(false);
  });
});

test("what a call names is safe before it runs, however long the first capture takes", async () => {
  const git = slowGit();
  git.hold();
  const bench = setUp({ letter: "old", "docs/a": "a", film1: "", film2: "", film3: "" }, git.path);
  // Three large files of which `film3` ends in text, so that its return can be checked by its last
  // bytes. At 46 MiB and a few bytes it is still below the limit.
  inShell("truncate -s 45M film1 film2; truncate -s 46M film3; echo old >> film3", { cwd: bench.project });
  await bench.turn(async (agent) => {
    await agent.write("letter", "new");
    await agent.write("letter", "newer");
    await agent.write("made", "made");
    // `film3` is named as an extra argument and `docs` by the rm, so both can be stored before the
    // command runs, without the capture that is still held up.
    const command = agent.run("rm -r docs; sh -c 'echo new > film3' film3");
    await bench.hasSaved("film3");
    // Called only when the old `film3` is in the store; with the git still held, the command would
    // otherwise go on waiting. The person is told once that not everything may come back.
    agent.overtake();
    await command;
    git.letGo();
  });
  expect(bench.told).toEqual([expect.stringContaining("可能无法回退到改动之前")]);
  expect(await bench.takeBack()).toEqual({
    letter: "restore restored-verbatim",
    made: "delete restored-verbatim",
    "docs/a": "restore restored-verbatim",
    film3: "restore restored-verbatim",
  });
  expect(["letter", "docs/a"].map(bench.read)).toEqual(["old", "a"]);
  expect(bench.read("film3")).toMatch(/\0old\n$/);
});

test.for([undefined, ""])(
  "versions that the disk has damaged are named, and the others come back (git: %o)",
  async (gitPath) => {
    const bench = setUp({ good: "good\n".repeat(99), bad: "bad\n".repeat(99), worse: "dead\n".repeat(99) }, gitPath);
    // The ids are taken while the files still hold their first versions, since it is the stored
    // objects of those that are to be damaged.
    const ids = inShell("git hash-object bad worse", { cwd: bench.project }).trim().split("\n");
    await bench.turn((agent) => agent.run("sed -i s/d/t/ good bad worse"));
    const { repoDir } = shadowPathsOf(bench.layout.shadowGitDir, "w");
    for (const [place, id] of ids.entries()) {
      const object = join(repoDir, "objects", id.slice(0, 2), id.slice(2));
      const bytes = readFileSync(object);
      // Git stores objects as read-only files, so they are removed and written anew rather than
      // overwritten.
      rmSync(object);
      // The two are damaged differently. The first loses the last four bytes, where zlib keeps its
      // checksum, so the content still unpacks and just the check fails. The other becomes zeros
      // throughout and cannot be unpacked.
      writeFileSync(object, place === 0 ? bytes.fill(0, bytes.length - 4) : bytes.fill(0));
    }
    const named = "skip boundary-unreadable";
    expect(await bench.takeBack()).toEqual({ good: "restore restored-verbatim", bad: named, worse: named });
    expect(["good", "bad"].map((name) => bench.read(name)?.slice(0, 4))).toEqual(["good", "bat\n"]);
  },
);

// Elsewhere no system tells how much a command has written.
test.runIf(process.platform === "linux")(
  "what a sync program brings while a command writes nothing stays, though it has the times of another machine",
  async () => {
    const names = Array.from({ length: 12 }, (_, index) => `方案${index}`);
    const bench = setUp(Object.fromEntries(names.map((name) => [name, "old"])));
    const bring = (name: string) => {
      // Written under another name, given a time far in the past and then renamed into place. The
      // modification time therefore does not show that the file arrived during the command.
      bench.write(".coming", `theirs ${name}`);
      utimesSync(join(bench.project, ".coming"), 1e9, 1e9);
      renameSync(join(bench.project, ".coming"), join(bench.project, name));
    };
    // The first round brings one known and one new file, the second all twelve known ones, so the
    // number of files must not change the answer.
    for (const brought of [["方案0", "new"], names]) {
      await bench.turn(async (agent) => {
        // What tells the changes from the command's own is that zero bytes were written by it; the
        // pauses put the arrival clearly inside its run.
        agent.writesNothing();
        await agent.run("true", async () => {
          await setTimeout(500);
          brought.forEach(bring);
          await setTimeout(500);
        });
      });
      await bench.takeBack();
      expect(brought.map(bench.read)).toEqual(brought.map((name) => `theirs ${name}`));
    }
  },
);

test("a session tells what its agent has made of files, and nothing that is again as it was", async () => {
  const bench = setUp({ plan: "old", table: "old", back: "old", mine: "old" });
  const changes = async () =>
    (await bench.captures().changesOf("s"))?.map(({ path, kind, isByCommand }) =>
      [relative(bench.project, path).replaceAll(sep, "/"), kind, ...(isByCommand ? ["by command"] : [])].join(" "),
    );
  await bench.turn(async (agent) => {
    await agent.write("plan", "new");
    await agent.write("gone", "new");
    await agent.write("back", "new");
    await agent.write("../letter", "new");
    // `table` is changed and `gone` deleted by the command. As `gone` was also created in this
    // turn, nothing of it is left to tell.
    await agent.run("sh -c 'echo 1 > table; rm gone'");
  });
  // The person puts `back` as it was, so it drops out of the list, while the person's own change
  // of `mine` never enters it.
  bench.write("back", "old");
  bench.write("mine", "new");
  const agent = await bench.begin();
  await agent.run("sh -c 'echo 1 > out'");
  await agent.write("plan", "newer");
  const told = ["plan edited", "table edited by command", "../letter created", "out created by command"];
  // Asked while the second turn is still open and again after its end, with the same answer. The
  // sort changes `told` in place, which is why the second comparison can use it as it is.
  expect((await changes())?.sort()).toEqual(told.sort());
  await agent.end();
  expect((await changes())?.sort()).toEqual(told);
});

test("old versions go when all take too much or a person wants the room, but not under a turn, and later ones are kept", async () => {
  const bench = setUp({ kept: "first", later: "old" });
  await bench.turn((agent) => agent.write("kept", "new"));
  const captures = bench.captures();
  expect(await captures.keepHistoriesWithin(0)).toEqual({ bytes: 0, count: 0 }); // there is no other one
  expect(await captures.unusedHistories(1)).toEqual({ bytes: 0, count: 0 });
  const agent = await bench.begin();
  // Even with an age limit of zero nothing goes while a turn is open. The same call removes the
  // history once the turn has ended.
  expect(await captures.removeUnusedHistories(0)).toEqual({ bytes: 0, count: 0 });
  await agent.end();
  expect(await captures.removeUnusedHistories(0)).toMatchObject({ count: 1 });

  await bench.turn((next) => next.write("later", "new"));
  // The later turn has its own versions and comes back. The first turn is still known, but its old
  // content is gone, so `kept` is named as unreadable and stays "new".
  expect(await bench.takeBack()).toEqual({ later: "restore restored-verbatim", kept: "skip boundary-unreadable" });
  expect([bench.read("kept"), bench.read("later")]).toEqual(["new", "old"]);
});

test("without git there is the same way back, and a git that is installed later goes on with it", async () => {
  const many = Object.fromEntries(Array.from({ length: 20 }, (_, index) => [`草稿/${index}`, `${index}`]));
  const bench = setUp({ ...many, story: text() }, "");
  await bench.turn(async (agent) => {
    await agent.write("story", text(1));
    await agent.run("rm -r 草稿; echo 新 > made");
  });
  await bench.turn((agent) => agent.write("story", text(1, 6)));
  const { repoDir } = shadowPathsOf(bench.layout.shadowGitDir, "w");
  // The store was written without git here, and git itself is asked to check it strictly, so each
  // object must be in the form that git expects.
  inShell(`git --git-dir=${repoDir} fsck --strict`, { cwd: bench.project });
  expect(await bench.takeBack()).toMatchObject({
    story: "restore restored-verbatim",
    made: "delete restored-verbatim",
  });
  expect([bench.read("story"), bench.read("草稿/19")]).toEqual([text(), "19"]);
});

test("who goes on writing in a file that a command renames and changes keeps every word, under the old name", async () => {
  const bench = setUp({ a: "一\n二\n", b: "一\n二\n", c: "一\n" });
  await bench.turn(async (agent) => {
    await agent.run("mv a new; sed -i s/二/贰/ b; git --version", () => {
      // As an editor does that still has the file open: `a` appears again under its old name with
      // one more line, after the command has moved the original to `new`.
      bench.write("a", "一\n二\n我写的\n");
      bench.write("b", `${bench.read("b")}我写的\n`);
    });
    for (const name of ["a", "b"]) bench.write(name, `${bench.read(name)}又写的\n`);
    // The agent changes the first line after the person has added two at the end. Undoing it has
    // to turn that line back and leave the added ones, also in `a`, which the person has created
    // anew.
    await agent.run("sed -i s/一/壹/ a b c");
  });
  await bench.takeBack();
  const words = "一\n二\n我写的\n又写的\n";
  expect(["a", "b", "c", "new"].map(bench.read)).toEqual([words, words, "一\n", undefined]);
});
