/** A project's files and changes, as the file panel asks for them. */
import {
  appendFileSync,
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import iconv from "iconv-lite";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../tools/testing/wine";
import { addSubmodule, commitFiles, gitIn, writeFiles } from "../../../tools/sample-repository";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

/**
 * Tests write `.ssh`, `下载` and `.config/user-dirs.dirs` under this one path and then ask the host
 * about them, so both sides have to agree on which folder is the person's home.
 */
const home = provideHome();

/**
 * Builds a temporary folder with `project` and its sibling `outside`, lets `prepare` fill both,
 * and only then starts the host, so the host finds the finished state on its first look. `prepare`
 * is not awaited and has to do its work synchronously. The result is the host plus shortcuts bound
 * to this project and session.
 */
async function openProject(prepare: (project: string, outside: string) => void) {
  // The temporary folder can itself be reached through a link, as on macOS, while Git reports
  // resolved paths. Resolving it here lets the tests compare paths as plain strings.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "riziro-files-")));
  const [project, outside] = [join(folder, "project"), join(folder, "outside")];
  writeFiles(folder, { "outside/private.txt": "private\n" });
  mkdirSync(project);
  prepare(project, outside);
  const host = await startAgentHost("pi", { project });
  // The host ends before the folder goes, so that nothing is removed from under a running host.
  onTestFinished(async () => {
    await host.end();
    await removeFolder(folder);
  });
  const { sessionId, page } = host;
  // `filePath` counts from `gitRoot`, while `dirPath` stays the project: `lib.txt` with the
  // `vendor` folder as `gitRoot` means `vendor/lib.txt`.
  const fileOf = (filePath: string, gitRoot = project) => ({ dirPath: project, filePath, gitRoot, sessionId });
  return {
    host,
    page,
    folder,
    project,
    outside,
    sessionId,
    fileOf,
    access: { sessionId },
    read: (name: string) => readFileSync(join(project, name), "utf8"),
    // An omitted `gitRoot` arrives in `fileOf` as undefined and so becomes the project through its
    // default.
    revert: (filePath: string, gitRoot?: string) => page.call("git:revert-file", fileOf(filePath, gitRoot)),
    // Flattens tracked and untracked changes into sorted lines such as `vendor:lib.txt modified +1
    // -1` or `project:loose.bin ?`. The prefix is just the last folder name of the repository, and
    // the sorting lets tests compare whole lists whatever order they arrive in.
    async changes() {
      // As the page asks: what Riziro itself keeps there of the session is not a change.
      const own = join(project, ".riziro/sessions", sessionId);
      const found = await page.call("git:get-unstaged-changes", project, undefined, undefined, [own], sessionId);
      // Checked on every call, so that a list cut short by a failed query cannot pass for a
      // complete one.
      expect(found.failures).toBeUndefined();
      return [
        ...found.files.map((f) => `${basename(f.gitRoot)}:${f.filePath} ${f.status} +${f.additions} -${f.deletions}`),
        ...found.untrackedFiles.map((f) => `${basename(f.gitRoot)}:${f.filePath} ?`),
      ].sort();
    },
  };
}

test("changes are listed exactly, with submodule and worktree, and a revert loses no only copy", async () => {
  // Windows allows no `>`, double quote or tab in a name. The other variant has all three, among
  // them the ` => ` with which Git itself writes a rename in its statistics, so a name must not be
  // cut apart there.
  const odd = process.platform === "win32" ? "a = 'b' 中.txt" : 'a => "b"\t中.txt';
  const { page, project, folder, sessionId, changes, revert, read, fileOf } = await openProject((root, outside) => {
    commitFiles(outside, { "lib.txt": "lib\n" });
    commitFiles(root, { [odd]: "\n one \n\n", "gone/a.txt": "a\n", "old.txt": "1\n2\n3\n4\n5\n", plain: "file\n" });
    addSubmodule(root, "vendor", outside);
    commitFiles(root, {});
  });
  // The rename is staged and the file then grows by a sixth line, so it has to show up as one
  // entry, `new.txt` with +1 -0, and not as a deletion beside an addition.
  gitIn(project, "mv", "old.txt", "new.txt");
  rmSync(join(project, "gone"), { recursive: true });
  writeFiles(project, {
    [odd]: " one\n",
    "new.txt": "1\n2\n3\n4\n5\n6\n",
    "added.txt": "mine\n",
    "vendor/lib.txt": "x\n",
  });
  // Staging decides how a new file is listed: `added.txt` counts as modified with +1 -0, while
  // `loose.bin`, written afterwards and never staged, stays untracked.
  gitIn(project, "add", "added.txt");
  writeFiles(project, { "loose.bin": "\0" });
  // What a team shares of the project is offered too.
  expect(await changes()).toContain("project:.riziro/profile.md ?");
  gitIn(project, "add", ".riziro");
  // The path after `--` limits the commit to `.riziro`. Without it the staged rename and
  // `added.txt` would be committed too and vanish from the list below.
  gitIn(project, "commit", "-qm", "project", "--", ".riziro");
  // The odd file had three lines, an empty one, ` one ` and another empty one, and now has only `
  // one`. The lost space at the end makes that a different line, hence +1 -3: whitespace counts.
  expect(await changes()).toEqual([
    `project:${odd} modified +1 -3`,
    "project:added.txt modified +1 -0",
    "project:gone/a.txt deleted +0 -1",
    "project:loose.bin ?",
    "project:new.txt modified +1 -0",
    "vendor:lib.txt modified +1 -1",
  ]);
  const contentsOf = (name: string) => page.call("git:get-diff-contents", fileOf(name));
  expect(await contentsOf(odd)).toEqual({ oldContent: "\n one \n\n", newContent: " one\n" });
  // The old side of a renamed file is what the last commit holds under its former name, `old.txt`.
  expect(await contentsOf("new.txt")).toMatchObject({ oldContent: "1\n2\n3\n4\n5\n" });
  expect(await contentsOf("loose.bin")).toMatchObject({ omitted: "binary" });

  // None of these is a single file with a committed version to go back to: an untracked file, a
  // submodule, a folder and the project itself.
  for (const name of ["loose.bin", "vendor", "gone", "."])
    await expect(revert(name)).rejects.toThrow(/还原失败|不安全/);
  // Git holds `index.lock` while it changes the index, so an empty file of that name looks like
  // another command at work. It has to go again before the reverts below can succeed.
  const lock = join(project, ".git/index.lock");
  writeFileSync(lock, "");
  await expect(revert(odd)).rejects.toThrow("另一个 Git 命令正在运行");
  rmSync(lock);
  for (const name of [odd, "added.txt", "gone/a.txt", "new.txt"]) await revert(name);
  await revert("lib.txt", join(project, "vendor"));
  // Reverting a file that no commit holds takes it out of the index and leaves it on the disk. So
  // `added.txt` is untracked now, and `new.txt` keeps its sixth line beside the restored `old.txt`
  // with five.
  expect(await changes()).toEqual(["project:added.txt ?", "project:loose.bin ?", "project:new.txt ?"]);
  expect(["added.txt", "new.txt", "old.txt"].map(read)).toEqual(["mine\n", "1\n2\n3\n4\n5\n6\n", "1\n2\n3\n4\n5\n"]);

  // Git calls it deleted, and the person goes on writing in it.
  gitIn(project, "rm", "-q", "--cached", "plain");
  writeFiles(project, { plain: "mine\n" });
  expect(await changes()).toContain("project:plain deleted +0 -1");
  // This revert puts back only the index entry. The file Git took for deleted becomes a modified
  // one, `file` against `mine`, and the person's text survives.
  await revert("plain");
  expect(read("plain")).toBe("mine\n");
  expect(await changes()).toContain("project:plain modified +1 -1");

  // A folder now stands where the file `plain` was, and a file where the folder `gone` was.
  // Restoring either committed path would first have to remove the new work, so both reverts are
  // refused.
  for (const name of ["plain", "gone"]) rmSync(join(project, name), { recursive: true });
  writeFiles(project, { "plain/work.txt": "work\n", gone: "work\n" });
  for (const name of ["plain", "gone/a.txt"]) await expect(revert(name)).rejects.toThrow("还原会删除");
  expect(["plain/work.txt", "gone"].map(read)).toEqual(["work\n", "work\n"]);

  // For the project a submodule is one line naming a commit, so a new commit inside it shows as +1
  // -1, however much it changed there.
  commitFiles(join(project, "vendor"), { "lib.txt": "newer\n" });
  expect(await changes()).toContain("project:vendor modified +1 -1");
  // `HEAD~1` is the commit that the project has recorded for `vendor`, and `HEAD` is the one just
  // made in it.
  const [before, now] = ["HEAD~1", "HEAD"].map((commit) => gitIn(join(project, "vendor"), "rev-parse", commit));
  expect(await contentsOf("vendor")).toEqual({
    oldContent: `Subproject commit ${String(before).trim()}\n`,
    newContent: `Subproject commit ${String(now).trim()}\n`,
  });

  const worktree = join(folder, "feature");
  gitIn(project, "worktree", "add", "-b", "feature", worktree);
  commitFiles(worktree, { "feature.txt": "1\n" });
  writeFiles(worktree, { "feature.txt": "1\n2\n" });
  expect(await page.call("git:list-worktrees", project, sessionId)).toMatchObject([
    { path: project, isMain: true },
    { path: worktree, branch: "feature", isMain: false },
  ]);
  // The outer figures cover the whole branch, committed or not, so both lines of the file are new.
  // `uncommitted` compares with the worktree's own last commit and finds only the second line.
  expect((await page.call("git:get-worktree-changes", worktree, undefined, sessionId)).files).toMatchObject([
    { filePath: "feature.txt", status: "untracked", additions: 2, uncommitted: { status: "modified", additions: 1 } },
  ]);
  // The revert goes back to the last commit of the worktree, which has the first line, and not to
  // the main branch, where the file does not exist.
  await page.call("git:revert-file", { dirPath: worktree, filePath: "feature.txt", gitRoot: worktree, sessionId });
  expect(readFileSync(join(worktree, "feature.txt"), "utf8")).toBe("1\n");
  // A value shaped like a Git option gets the answer for a folder without a repository; it does
  // not take effect as an option.
  expect((await page.call("git:get-worktree-changes", worktree, "--output=x", sessionId)).isGitRepo).toBe(false);

  // A repository that lies outside all of it can be looked at once the person has added it, and until they take it off
  // again.
  const elsewhere = join(folder, "elsewhere");
  commitFiles(elsewhere, { "a.txt": "a\n" });
  const repo = { name: "别处", repoPath: elsewhere, worktreesPath: folder };
  const slug = (await page.call("agent:list-workspaces")).find(({ rootPath }) => rootPath === project)!.slug;
  const listed = async () => (await page.call("agent:get-worktree-repos", slug)).map(({ name }) => name);
  // A repository out of reach gives an empty list and no error, so the count is 0 before it is
  // added, 1 for its main worktree afterwards, and 0 again once it is removed.
  const found = async () => (await page.call("git:list-worktrees", elsewhere, sessionId)).length;
  // `folder` has repositories in it but is none itself. The refusal must leave the list empty,
  // which the next check shows.
  await expect(page.call("agent:add-worktree-repo", slug, { ...repo, repoPath: folder })).rejects.toThrow(
    "不是 Git 仓库",
  );
  expect([await listed(), await found()]).toEqual([[], 0]);
  await page.call("agent:add-worktree-repo", slug, repo);
  expect([await listed(), await found()]).toEqual([["别处"], 1]);
  await page.call("agent:remove-worktree-repo", slug, elsewhere);
  expect([await listed(), await found()]).toEqual([[], 0]);
});

test("a file that has only got another case is reverted to its name, also where the disk finds it under both", async () => {
  const { project, page, sessionId, changes, revert } = await openProject((root) =>
    commitFiles(root, { "Readme.md": "1\n2\n3\n" }),
  );
  // Tells Git to treat names that differ only in case as one, as it does on a disk that ignores
  // case. Setting it by hand brings that situation to other disks as well.
  gitIn(project, "config", "core.ignoreCase", "true");
  gitIn(project, "mv", "Readme.md", "README.md");
  writeFiles(project, { "README.md": "1\n2\n3\n4\n" });
  // On other disks a second name stands in for that.
  if (!existsSync(join(project, "Readme.md"))) linkSync(join(project, "README.md"), join(project, "Readme.md"));
  const { files } = await page.call("git:get-unstaged-changes", project, undefined, undefined, [], sessionId);
  // The page says then what a revert does.
  expect(files).toMatchObject([{ filePath: "README.md", hasOnlyNewCase: true }]);
  // Only the new name is taken back. The fourth line exists in no commit, so it stays and shows as
  // +1 -0 under `Readme.md`.
  await revert("README.md");
  expect(await changes()).toContain("project:Readme.md modified +1 -0");
});

test.skipIf(!knowsLinks)("a doctored project starts nothing, and nothing outside it is read or changed", async () => {
  writeFiles(home, { ".ssh/id": "key\n" });
  const { host, page, project, outside, access, changes, revert, read, fileOf } = await openProject((root, out) => {
    commitFiles(out, { "lib.txt": "lib\n" });
    // The attributes bind `*.txt` to a filter and a diff driver, both called `x`, and leave `b.md`
    // alone. That is why the revert of `a.txt` is refused further down and that of `b.md` works.
    commitFiles(root, { "a.txt": "a\n", "b.md": "b\n", ".gitattributes": "*.txt filter=x diff=x\n" });
    addSubmodule(root, "vendor", out);
    commitFiles(root, {});
    // Each hook and setting planted below would run this command, so the absence of `outside/ran`
    // at the end proves that none of them was started.
    const program = `touch ${out}/ran`;
    // A submodule keeps its Git data under `.git/modules`, with its own configuration and hooks,
    // so both places have to be prepared.
    for (const gitDir of [".git", ".git/modules/vendor"]) {
      writeFiles(join(root, gitDir), {
        "hooks/post-checkout": `#!/bin/sh\n${program}\n`,
        "info/attributes": "*.txt filter=x\n",
      });
      chmodSync(join(root, gitDir, "hooks/post-checkout"), 0o755);
      // This has to follow the last commit above. From here on a plain Git command in the project
      // could start these programs itself, and `worktree` would point it at `outside`.
      appendFileSync(
        join(root, gitDir, "config"),
        `[core]\nfsmonitor = ${program}\nworktree = ${out}\n[filter "x"]\nclean = ${program}\nsmudge = ${program}\n` +
          `[diff]\nexternal = ${program}\n[diff "x"]\ntextconv = ${program}\n`,
      );
    }
    symlinkSync(out, join(root, "door"));
    writeFiles(root, {
      "a.txt": "A\n",
      "b.md": "B\n",
      "vendor/lib.txt": "LIB\n",
      "run.desktop": "",
      "run.bat": "",
      "run.command": "",
    });
    // The project claims attachments for itself here. The last path reads as
    // `project/project/a.txt` when shortened as text, but the disk follows `door` to `outside`
    // first and ends at the project's own `a.txt`. None of the entries is accepted on the file's
    // word alone.
    writeFiles(root, {
      ".riziro/config.json": JSON.stringify({
        attachedDirectories: [out, "/gone/elsewhere"],
        attachedFiles: [join(root, "door/new.txt"), `${root}/door/../project/a.txt`],
        note: 1,
      }),
    });
  });
  // Only these two lines are required, because the link and the launcher files are listed too. The
  // counts have to come out right without the configured filters and diff programs.
  expect(await changes()).toEqual(
    expect.arrayContaining(["project:a.txt modified +1 -1", "vendor:lib.txt modified +1 -1"]),
  );
  // Writing `a.txt` back would need its filter, and so a start of that program. The revert is
  // refused instead.
  await expect(revert("a.txt")).rejects.toThrow("过滤程序");
  await revert("b.md");
  expect(read("b.md")).toBe("b\n");

  const through = join(project, "door/private.txt");
  const { slug } = host.workspace;
  // Four ways to leave the project's own files: through the link, with `..`, as an absolute path
  // through the link, and into Git's own data. Each has to fail for the diff as well as for the
  // revert.
  for (const name of ["door/private.txt", "../outside/private.txt", through, ".git/config"]) {
    expect(await page.call("git:get-diff-contents", fileOf(name))).toBeNull();
    await expect(revert(name)).rejects.toThrow("不安全的路径");
  }
  expect(await page.call("agent:get-workspace-directories", slug)).toEqual([]);
  expect(await page.call("agent:get-workspace-attached-files", slug)).toEqual([]);
  // What lies elsewhere can be looked at, and not changed on behalf of this session.
  expect(await page.call("file:resolve-and-read", through, access)).toEqual({ content: "private\n" });
  expect(await page.call("file:write-text", through, "x", access)).toBe(false);
  expect(await page.call("file:write-text", join(project, ".git/config"), "x", access)).toBe(false);
  // The one hit is the submodule's own copy, which came along when `outside` was cloned. Neither
  // `outside` nor `door` adds a hit, although the request names both as further folders.
  expect(
    (await page.call("agent:search-workspace-files", project, "private", 20, [outside, join(project, "door")])).entries,
  ).toMatchObject([{ path: join("vendor", "private.txt") }]);
  // Each of these is a kind of file that its platform would start when opened. `revealed` means
  // that it was shown in its folder, which the record of `opened` confirms below.
  const launcher = { linux: "run.desktop", win32: "run.bat" }[process.platform as string] ?? "run.command";
  expect(await page.call("shell:system-open-file", join(project, launcher), undefined, access)).toBe("revealed");
  expect(await page.call("file:describe-path", "door/private.txt", access)).toMatchObject({ isOutside: true });
  // `allSettled` waits for all the outcomes, so a request that went through shows up as
  // `fulfilled` at its position and does not hide behind the first rejection.
  const refused = await Promise.allSettled([
    page.call("agent:list-directory", join(home, ".ssh"), access),
    page.call("agent:delete-attached-file", through, access),
    page.call("agent:delete-attached-file", project, access),
    page.call("agent:delete-attached-file", join(project, ".git"), access),
    page.call("agent:delete-attached-file", join(project, ".riziro/config.json"), access),
    page.call("agent:move-attached-to-trash", through, access),
    page.call("agent:move-attached-file", join(project, "b.md"), join(project, "door"), access),
    page.call("agent:rename-attached-file", join(project, "b.md"), "../b.md", access),
    page.call("agent:rename-attached-file", join(project, "b.md"), "a.txt", access),
    page.call("shell:system-open-file", join(home, ".ssh/config"), undefined, access),
    page.call("shell:system-open-file", join(project, "b.md"), "/bin/sh", access),
    page.call("agent:attach-directory", { ...access, directoryPath: join(home, ".ssh") }),
  ]);
  expect(refused.map(({ status }) => status)).toEqual(refused.map(() => "rejected"));
  // An exact list: the refused requests to open something must not have reached the system either.
  expect(host.desktop.system.opened).toEqual([{ by: "showInFolder", target: join(project, launcher) }]);

  // Deletes the link and not what it points to; the private file is read afterwards to prove it.
  await page.call("agent:delete-attached-file", join(project, "door"), access);
  expect(readFileSync(join(outside, "private.txt"), "utf8")).toBe("private\n");
  expect(existsSync(join(outside, "ran"))).toBe(false);

  // What the person picks themselves is on, and the rest of the file stays.
  expect(await page.call("agent:attach-workspace-directory", { workspaceSlug: slug, directoryPath: outside })).toEqual([
    outside,
  ]);
  // `outside` stood first in the file's list before. Picked by the person, it is there once and
  // last, not twice.
  expect(JSON.parse(read(".riziro/config.json"))).toEqual({
    attachedDirectories: ["/gone/elsewhere", outside],
    attachedFiles: expect.any(Array),
    note: 1,
  });
  expect(await page.call("file:resolve-and-read", "private.txt", access)).toMatchObject({ content: "private\n" });
  await host.turn("你好");
  expect(host.asked().at(-1)).toContain(outside);
  // The missing folder keeps its entry in the file, but the model is not told of it.
  expect(host.asked().at(-1)).not.toContain("/gone/elsewhere");
});

test("why a file stays as it is", async () => {
  const { host, page, project, access } = await openProject((root) =>
    writeFiles(root, { "a.ts": "", "cancel.ts": "" }),
  );
  const file = join(project, "a.ts");
  await expect(page.call("agent:rename-attached-file", file, "cancel.ts", access)).rejects.toThrow(
    "无法重命名：已有名为“cancel.ts”的文件或文件夹",
  );
  const trash = vi.spyOn(host.desktop.system, "moveToTrash");
  for (const [code, reason] of [
    ["EACCES", "没有权限，无法移到回收站"],
    ["EBUSY", "文件或文件夹正被其他程序占用，请先关闭占用它的程序后重试"],
  ] as const) {
    // The failure holds for the next call only, so each round meets its own code and not one left
    // over from the round before.
    trash.mockRejectedValueOnce(Object.assign(new Error(code), { code }));
    await expect(page.call("agent:move-attached-to-trash", file, access)).rejects.toThrow(reason);
  }
});

test("pages and searches follow what happens on the disk", async () => {
  const { page, project, access } = await openProject((root) =>
    writeFiles(root, { "src/main.ts": "", "node_modules/main.js": "" }),
  );
  // The paths are not sorted here, so the expectations below also fix the order in which the
  // search ranks its hits.
  const found = async (query: string) =>
    (await page.call("agent:search-workspace-files", project, query, 20)).entries.map(({ path }) => path);
  const notices = () => page.received("agent:workspace-files-changed").length;
  expect((await page.call("agent:list-directory", project, access)).map(({ name }) => name)).toEqual([
    "node_modules",
    "src",
  ]);
  // `node_modules` appears in the folder listing above, yet the search leaves out the `main.js`
  // inside it.
  expect(await found("main")).toEqual([join("src", "main.ts")]);

  // Counted before the write, so that even a notice that comes at once is seen as new.
  const before = notices();
  writeFiles(project, { "docs/deep/main.md": "" });
  await until(async () => notices() > before && (await found("main")).length === 2);
  await page.call("agent:rename-attached-file", join(project, "docs"), "文档", access);
  await page.call("agent:move-attached-file", join(project, "src/main.ts"), join(project, "文档"), access);
  // Nothing waits for a notice here: after a rename and a move made through the host, the very
  // next search must already know the new paths.
  expect(await found("main")).toEqual([join("文档", "main.ts"), join("文档", "deep", "main.md")]);

  // The name asks for a folder `elsewhere` that does not exist and uses a backslash on every
  // platform. The file is still found by its last part, `main.md`.
  const request = { ...access, requestId: "1", targetName: "elsewhere\\main.md", mode: "deep" };
  expect((await page.call("file:search-candidate", request)).candidates).toEqual([
    { path: join(project, "文档/deep/main.md") },
  ]);
});

test("a commit in a terminal is news, wherever the repository keeps what it knows", async () => {
  const { page, project, changes } = await openProject((root, out) => {
    commitFiles(join(out, "lib"), { "lib.txt": "lib\n" });
    commitFiles(join(out, "main"), { "a.txt": "a\n" });
    // The project is a linked worktree of `outside/main`, and the Git data of `vendor` goes to
    // `outside/v`. A commit in either therefore writes its history outside the project's folder.
    gitIn(join(out, "main"), "worktree", "add", "-b", "feature", root);
    gitIn(root, "clone", "--quiet", join(out, "lib"), "vendor", `--separate-git-dir=${join(out, "v")}`);
    // A plain clone registers no submodule, so this entry is written by hand to make `vendor` one.
    writeFiles(root, { ".gitmodules": '[submodule "v"]\npath = vendor\n' });
    commitFiles(root, {});
  });
  const notices = () => page.received("agent:workspace-files-changed").length;
  for (const repository of [project, join(project, "vendor")]) {
    writeFiles(repository, { "new.txt": "new\n" });
    gitIn(repository, "add", "new.txt");
    await until(async () => (await changes()).some((change) => change.includes("new.txt modified")));
    // What was written is told by now.
    await setTimeout(500);
    const before = notices();
    // The commit leaves the content of the working files as it was, so the notice has to come from
    // Git's own data.
    gitIn(repository, "commit", "--quiet", "--message", "new");
    await until(() => notices() > before);
    expect((await changes()).filter((change) => change.includes("new.txt"))).toEqual([]);
  }
});

test("a worktree that comes, changes its branch or goes is news, though it lies elsewhere", async () => {
  // The session works in a worktree itself.
  const { page, project, folder, sessionId } = await openProject((root, out) => {
    commitFiles(join(out, "main"), { "a.txt": "a\n" });
    gitIn(join(out, "main"), "worktree", "add", "-b", "here", root);
  });
  const worktree = join(folder, "功能");
  // Leaves out the main worktree. The session's project is itself a linked one, so `here` is
  // always among the rest.
  async function branches(): Promise<string[]> {
    const listed = await page.call("git:list-worktrees", project, sessionId);
    return listed.flatMap(({ branch, isMain }) => (isMain ? [] : branch)).sort();
  }
  expect(await branches()).toEqual(["here"]);
  // The rows build on each other: the first creates the worktree, the second switches its branch,
  // and the third removes it.
  for (const [folderOfGit, words, listed] of [
    [project, ["worktree", "add", "--quiet", "-b", "feature", worktree], ["feature", "here"]],
    [worktree, ["checkout", "--quiet", "-b", "other"], ["here", "other"]],
    [project, ["worktree", "remove", worktree], ["here"]],
  ] as const) {
    // What was done before is told by now.
    await setTimeout(500);
    const before = page.received("agent:workspace-files-changed").length;
    gitIn(folderOfGit, ...words);
    await until(() => page.received("agent:workspace-files-changed").length > before);
    expect(await branches()).toEqual(listed);
  }
});

test.skipIf(process.platform === "win32")("a project that was away is looked at anew when it is back", async () => {
  const { page, project, changes } = await openProject((root) => commitFiles(root, { "a.txt": "a\n" }));
  await changes();
  const notices = () =>
    [page.received("agent-workspaces:changed"), page.received("agent:workspace-files-changed")].map(
      (all) => all.length,
    );
  // Both kinds of notice have to arrive for each move, away and back. The pause lets notices of
  // earlier steps come in before the counting starts.
  const moved = async (from: string, to: string) => {
    await setTimeout(500);
    const [workspaces, files] = notices();
    renameSync(from, to);
    await until(() => notices()[0]! > workspaces! && notices()[1]! > files!);
  };
  await moved(project, `${project} 2`);
  await moved(`${project} 2`, project);
});

test("a text keeps its encoding, rights and links, and a save is refused over another's change", async () => {
  const gbk = (hex: string) => Buffer.from(hex, "hex");
  const { page, project, access } = await openProject((root) => {
    writeFiles(root, { "sub/moved.txt": "moved\n" });
    writeFileSync(join(root, "gbk.txt"), gbk("c4e3bac30a"));
    writeFileSync(join(root, "data.txt"), gbk("00010203"));
  });
  const file = join(project, "gbk.txt");
  const read = (path: string) => page.call("file:resolve-and-read", path, access);
  const otherName = join(project, "the same.txt");
  // A second hard link shows how a save is done: if the file were replaced by a new one, this name
  // would keep the old text.
  linkSync(file, otherName);
  chmodSync(file, 0o666);
  expect(await read(file)).toEqual({ content: "你好\n", isWritable: true });
  // The last argument is the text that the page last read. The save goes through only while the
  // file still holds it.
  expect(await page.call("file:write-text", file, "你好吗\n", access, "你好\n")).toBe(true);
  // The saved bytes begin with the same four as before and gain two for the added character, so
  // the text went back in GBK. In UTF-8 each of these characters would take three.
  expect([readFileSync(otherName), statSync(file).mode & 0o777]).toEqual([gbk("c4e3bac3c2f00a"), 0o666]);
  // The limit is on bytes. These are about 11.5 million characters, which make some 23 MB in GBK
  // and more in UTF-8, so the text is over 20 MB either way.
  await expect(page.call("file:write-text", file, "长".repeat(11 * 2 ** 20), access)).rejects.toThrow("超过 20 MB");
  // The same expected text as in the first save is out of date now, so this one is refused and the
  // file keeps `你好吗`.
  await expect(page.call("file:write-text", file, "别的", access, "你好\n")).rejects.toThrow("别处改过");
  expect(await read(file)).toMatchObject({ content: "你好吗\n" });

  expect(await read(join(project, "data.txt"))).toEqual({ content: "", omitted: "binary" });
  // The page got no text for this file, so saving one would overwrite bytes that it never showed.
  await expect(page.call("file:write-text", join(project, "data.txt"), "x", access)).rejects.toThrow("损坏");
  // Nothing lies at this path, but `sub` has a file of the same name, and that one is offered as
  // the place it moved to.
  const gone = join(project, "moved.txt");
  expect(await page.call("file:describe-path", gone, access)).toMatchObject({
    isMoved: true,
    path: join(project, "sub/moved.txt"),
  });
  // A save to the old path creates a file there and does not follow the hint to `sub/moved.txt`.
  await page.call("file:write-text", gone, "new\n", access);
  expect(await read(gone)).toMatchObject({ content: "new\n" });
  expect(await read(join(project, "sub/moved.txt"))).toMatchObject({ content: "moved\n" });

  writeFiles(home, { ".ssh/config": "key\n" });
  expect(await page.call("file:describe-path", join(home, ".ssh/config"), access)).toEqual({ kind: "denied" });
  expect(await page.call("file:resolve-and-read", join(home, ".ssh/config"), access)).toBeNull();
});

test("who attaches a folder above Riziro's own gets at the work in it, and at nothing else", async () => {
  const { host, page, access } = await openProject(() => {});
  const { settingsPath, attachmentsDir, configDir } = host.layout;
  await page.call("agent:attach-directory", { ...access, directoryPath: dirname(configDir) });
  // This file lies below the same configuration folder as the settings, so the attached folder
  // alone cannot decide about access: notes can be read and written, settings cannot.
  const work = join(configDir, "agent-workspaces/default/workspace-files/notes.md");
  writeFiles(configDir, { "settings.json": "{}", "agent-workspaces/default/workspace-files/notes.md": "old" });
  expect(await page.call("file:resolve-and-read", settingsPath, access)).toBeNull();
  // The refusal also covers a name that does not exist yet, so no new file can be put beside the
  // settings.
  for (const own of [settingsPath, join(configDir, "new.json"), join(attachmentsDir, "a.txt")])
    expect(await page.call("file:write-text", own, "x", access)).toBe(false);
  await expect(page.call("agent:attach-file", { ...access, filePath: settingsPath })).rejects.toThrow("不能附加");
  expect(await page.call("file:write-text", work, "new", access)).toBe(true);
  expect(await page.call("file:resolve-and-read", work, access)).toMatchObject({ content: "new" });
});

test("Chinese text is compared in its own encoding, and Chinese folders are within reach", async () => {
  const { host, page, project, changes, fileOf, access } = await openProject((root) => {
    mkdirSync(root, { recursive: true });
    for (const name of ["a.txt", "b.txt"]) writeFileSync(join(root, name), iconv.encode("改动以前的说明", "gbk"));
    commitFiles(root, {});
  });
  writeFileSync(join(project, "a.txt"), iconv.encode("改动以后的说明", "gbk"));
  // The same words as before, now in UTF-8: the bytes differ and the text does not. The answer
  // below names the encoding as the reason and does not show two equal sides.
  writeFileSync(join(project, "b.txt"), "改动以前的说明");
  expect(await page.call("git:get-diff-contents", fileOf("a.txt"))).toEqual({
    oldContent: "改动以前的说明",
    newContent: "改动以后的说明",
  });
  expect(await page.call("git:get-diff-contents", fileOf("b.txt"))).toMatchObject({ omitted: "encoding" });

  // As git for Windows writes them to the disk.
  commitFiles(project, { "c.txt": "一\n二\n", "d.txt": "一\n二\n", "图.png": "\0" });
  // Both files get Windows line ends, but only `c.txt` also has a changed line.
  writeFiles(project, { "c.txt": "一\r\n三\r\n", "d.txt": "一\r\n二\r\n" });
  expect(await page.call("git:get-diff-contents", fileOf("c.txt"))).toEqual({
    oldContent: "一\n二\n",
    newContent: "一\n三\n",
  });
  // With the line ends made equal nothing is left to show, so the answer gives them as the reason.
  expect(await page.call("git:get-diff-contents", fileOf("d.txt"))).toMatchObject({ omitted: "line-ends" });
  rmSync(join(project, "图.png"));
  expect(await page.call("git:get-diff-contents", fileOf("图.png"))).toMatchObject({ omitted: "binary", isGone: true });
  // Only the second line counts as changed; with the line ends included it would be +2 -2.
  expect(await changes()).toContain("project:c.txt modified +1 -1");

  // Windows translates the names of such folders only on the screen.
  if (process.platform === "win32") return;
  const download = join(home, "下载/表.csv");
  writeFiles(home, { "下载/表.csv": "甲,乙\n" });
  // The spy records the call and still lets it through, so the notice awaited below can arrive.
  const followDisks = vi.spyOn(host.desktop.system, "followDisksOf");
  expect(await page.call("file:describe-path", download, access)).toMatchObject({ isOutside: true });
  // It may lie on a stick, which is to be taken out later.
  expect(followDisks).toHaveBeenCalledWith(expect.arrayContaining([realpathSync(download)]), expect.any(Function));
  const notices = page.received("agent:workspace-files-changed").length;
  writeFiles(home, { "下载/表.csv": "甲,乙,丙\n" });
  await until(() => page.received("agent:workspace-files-changed").length > notices);
  // Where a backup was put, say.
  await page.call("shell:show-item-in-folder", download);
  expect(host.desktop.system.opened.at(-1)).toEqual({ by: "showInFolder", target: download });
  // On the Linux desktop this file says which folder is the download folder. Once it names `下载`,
  // the next request no longer counts the file as outside, without a restart of the host.
  writeFiles(home, { ".config/user-dirs.dirs": 'XDG_DOWNLOAD_DIR="$HOME/下载"\n' });
  expect(await page.call("file:describe-path", download, access)).not.toHaveProperty("isOutside");
});
