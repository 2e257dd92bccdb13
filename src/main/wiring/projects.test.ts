/*
 * Runs a session host against real folders on disk and checks what becomes of a project and its
 * conversations when its folder is opened, moved, copied, shared, emptied or filled with odd
 * content. Every test calls start, which gives it a host and a temporary folder of its own; two
 * calls in one test stand for two machines. Tests act through page.call and the sessions object,
 * then compare the host's answers with the files under .riziro. Part of the host's work is done
 * later, so many tests call resumeWork or poll before they look at the result.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync } from "node:fs";
import { renameSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { promptTextOf } from "@riziro/shared/agent-messages";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../tools/testing/wine";
import { answer, fileAt, prompt, startTestSessions } from "./test-sessions";
import { copyFolder } from "../../../tools/testing/copy-folder";

/**
 * Five characters 20,000 times make 100,000 characters, or 300,000 bytes in UTF-8. The tests rely
 * on a text of this size being stored in a blob file beside the log instead of in the log itself.
 */
const LONG = "很长的话。".repeat(20_000);
/** No file can be renamed into it. */
const ANOTHER_DISK = existsSync("/dev/shm") ? "/dev/shm" : tmpdir();
const json = (path: string) => JSON.parse(readFileSync(path, "utf8"));
/**
 * Gives the full paths of the regular files at any depth. A folder that does not exist counts as
 * empty, where readdirSync alone would throw. Links and pipes are not regular files, so they are
 * left out, as is git's HEAD.
 */
const filesIn = (folder: string) =>
  existsSync(folder)
    ? readdirSync(folder, { recursive: true, withFileTypes: true }).flatMap((entry) =>
        entry.isFile() && entry.name !== "HEAD" ? join(entry.parentPath, entry.name) : [],
      )
    : [];
/**
 * Pairs of path and text, so that one toEqual notices a file that was added, removed or changed.
 */
const contentOf = (folder: string) => filesIn(folder).map((path) => [path, readFileSync(path, "utf8")]);
/** A text that was stored just now is spared, for a line that may be on its way. */
const age = (folder: string) => filesIn(folder).forEach((path) => utimesSync(path, 1, 1));

/**
 * Creates the parent folders first, because symlinkSync does not. It throws if something already
 * lies at the path, so a link has to be made before a file of the same name.
 */
function linkAt(path: string, target: string): void {
  mkdirSync(dirname(path), { recursive: true });
  symlinkSync(target, path);
}

/**
 * Gives a test its host, its temporary folder and the shortcuts that work on both. The caller may
 * name another parent folder, which puts the projects on a different disk from the host's own
 * data.
 */
async function start(parent = tmpdir()) {
  const host = await startTestSessions();
  // The temporary folder can itself be reached through a link, as on macOS. With the real path,
  // the rootPath that the host reports can be compared with the paths built here.
  const place = realpathSync(mkdtempSync(join(parent, "riziro-projects-")));
  onTestFinished(() => removeFolder(place));
  // The README gives each folder a file that is not the project's own, so a folder made here is
  // not empty. Calling it again with the same name gives the same folder.
  const folder = (name: string) => dirname(fileAt(join(place, name, "README.md"), name));
  const open = (rootPath: string) => host.page.call("agent:open-project-workspace", { rootPath });
  // Reads the log back as the texts of its prompts. Messages without a prompt text, such as the
  // result of a turn, drop out through the empty array.
  const said = async (id: string) => (await host.sessions.readMessages(id)).flatMap((one) => promptTextOf(one) ?? []);
  const move = (sessionId: string, targetWorkspaceId: string) =>
    host.page.call("agent:move-session-to-workspace", { sessionId, targetWorkspaceId });
  // Deleting alone may leave files for later. resumeWork is awaited too, so that a test can check
  // the disk right afterwards.
  async function remove(id: string): Promise<void> {
    await host.page.call("agent:delete-session", id);
    await host.sessions.resumeWork();
  }
  return { ...host, place, folder, open, said, move, remove };
}

// Goes through the refusals first, then binds a folder that is in order, and at last one whose
// manifest is newer than the host understands.
test("a folder is bound once, and only one that may be; what it holds is never written over", async () => {
  const { page, root, place, folder, open } = await start();
  const manifestIn = (name: string, content: string) => fileAt(join(folder(name), ".riziro/riziro.json"), content);
  // The first is valid JSON but not an object, the second cannot be parsed at all. Each has its
  // own refusal below. The path of the first manifest also serves as a path that is a file and not
  // a folder.
  const [array, torn] = [manifestIn("array", "[]"), manifestIn("torn", "{")];
  folder("elsewhere");
  if (knowsLinks) linkAt(join(folder("linked"), ".riziro"), join(place, "elsewhere"));
  for (const [path, refusal] of [
    [" ", "项目路径不能为空"],
    ["a/b", "项目路径必须是绝对路径"],
    [join(place, "none"), "项目路径不存在"],
    [array, "项目路径不是文件夹"],
    ["/", "不能把文件系统根目录绑定为项目"],
    [root, "不能把 Riziro 配置目录或其子目录绑定为项目"],
    [dirname(root), "不能把 Riziro 配置目录的父目录绑定为项目"],
    [join(place, "array"), "项目清单不是对象"],
    [join(place, "torn"), "项目清单格式损坏"],
    ...(knowsLinks ? [[join(place, "linked"), "符号链接"]] : []),
  ]) {
    await expect(open(path!)).rejects.toThrow(refusal);
  }
  // A refused folder is left as it was: the broken manifest is still alone in its .riziro, and
  // nothing was written through the link into the other folder.
  expect([readdirSync(dirname(torn)), readdirSync(join(place, "elsewhere"))]).toEqual([["riziro.json"], ["README.md"]]);

  const rootPath = folder("官网");
  // The person's own file has no newline at its end. Without one being added first, the project's
  // first rule would be glued on as "mine/blobs/" and neither rule would work.
  const ignored = fileAt(join(rootPath, ".riziro/.gitignore"), "!sessions/\nmine");
  const bound = await page.call("agent:create-project-workspace", { rootPath });
  expect(bound).toMatchObject({
    created: true,
    warnings: [],
    workspace: { name: "官网", rootPath },
  });
  expect(json(join(rootPath, ".riziro/riziro.json"))).toMatchObject({ name: "官网", sessionLayout: 2 });
  // The two lines from before must still open the file, and the project's rules follow on lines of
  // their own.
  expect(readFileSync(ignored, "utf8")).toMatch(/^!sessions\/\nmine\n\/blobs\/\n\/mcp\.local/);
  // Opening a folder that is bound gives back the workspace it has, while creating one there is an
  // error.
  expect(await open(rootPath)).toMatchObject({
    created: false,
    workspace: { id: bound.workspace.id },
  });
  await expect(page.call("agent:create-project-workspace", { rootPath })).rejects.toThrow(
    "该文件夹已绑定为项目「官网」",
  );

  // The text is compared character by character afterwards: a manifest of a later schema is read
  // for its name but not rewritten, since that could drop what this host does not know.
  const text = '{ "schema": "riziro.project/9", "name": "将来" }';
  const newer = manifestIn("newer", text);
  const { workspace, warnings } = await open(join(place, "newer"));
  expect([workspace.name, readFileSync(newer, "utf8")]).toEqual(["将来", text]);
  expect(warnings).toEqual([expect.stringContaining("schema 版本较新（riziro.project/9）")]);
  // Relocating a project to the folder it already has counts as binding that folder twice.
  const onto = { id: workspace.id, rootPath };
  await expect(page.call("agent:relocate-project-workspace", onto)).rejects.toThrow("不能重复绑定");
});

// Follows one project through a rename of its folder, a removal and a second rename, and at last
// opens a copy of it on a second host. The steps build on each other, so their order matters.
test("a project takes its sessions along: moved, removed, opened again, and on another machine", async () => {
  const { page, sessions, place, folder, open, said, newSession } = await start();
  const { workspace } = await open(folder("first"));
  const { id } = await newSession("做首页", workspace.id);
  sessions.appendMessages(id, [prompt(LONG, "long")]);
  // Both values are checked at the end: on this host the attached directory comes back with the
  // session, on the other machine just the permission mode does.
  sessions.updateSession(id, { attachedDirectories: [place], permissionMode: "auto" });
  const unwanted = await newSession("不要的", workspace.id);
  await page.call("agent:update-workspace", workspace.id, { name: "新官网" });
  const turn = { type: "result", subtype: "success", usage: { input_tokens: 7 } } as const;
  // One day is 24 × 3600 × 1000 = 86,400,000 milliseconds.
  const yesterday = Date.now() - 24 * 3600 * 1000;
  sessions.appendMessages(id, [{ ...turn, _createdAt: yesterday }]);

  // What a turn says while the folder is away waits for it. A disk that is not connected leaves an empty one behind.
  renameSync(join(place, "first"), join(place, "second"));
  mkdirSync(join(place, "first"));
  // The message is accepted at once although it cannot be written yet. Its receipt is kept here
  // and settles further down, when the project has a folder again.
  const receipt = sessions.enqueueMessages(id, [prompt("之后")]);
  expect(await page.call("agent:get-project-status", workspace.id)).toMatchObject({ isAway: true });
  // While the folder is away, the search and the heatmap answer with nothing instead of failing.
  expect(await page.call("agent:search-messages", "很长的话")).toEqual([]);
  const usage = () => page.call("agent:get-workspace-heatmap-daily", workspace.id);
  expect(await usage()).toEqual([]);
  // Opening the empty folder at the old place gives a warning and must not set up a new project
  // there; that it is still empty is checked after the relocation.
  expect((await open(join(place, "first"))).warnings).toEqual([expect.stringContaining("现在是空的")]);
  await page.call("agent:delete-session", unwanted.id);
  // The folder is bound here as a second workspace, and its sessions stay with the first. The
  // count is 2 because the session deleted a line earlier still lies on the disk: the deletion
  // could not reach the folder while it was away.
  expect((await open(join(place, "second"))).warnings).toEqual([
    expect.stringContaining("2 个会话已属于项目「新官网」"),
  ]);
  // The workspace just opened for the second folder stands first in the list. It has to go before
  // the relocation, since a folder that is bound cannot be bound again.
  await page.call("agent:remove-project-workspace", sessions.listWorkspaces()[0]!.id);
  await page.call("agent:relocate-project-workspace", { id: workspace.id, rootPath: join(place, "second") });
  await sessions.flush(5000);
  // A receipt that was refused has no completion to wait for. The expression is then false, and
  // the comparison fails.
  expect(receipt.accepted && (await receipt.completion)).toEqual({ status: "saved" });
  expect(readdirSync(join(place, "first"))).toEqual([]);
  expect(await usage()).toMatchObject([{ tokens: 7 }]);
  expect(sessions.getWorkspace(workspace.id)).toMatchObject({ name: "新官网" });
  // What was deleted meanwhile goes when the folder is back.
  expect(sessions.getSession(unwanted.id)).toBeUndefined();
  // The files are deleted in the background once the folder is back, so this waits for them to
  // disappear.
  await expect.poll(() => filesIn(place).filter((path) => path.includes(unwanted.id))).toEqual([]);

  // This file belongs to the workspace and not to the session's log. It is found again below if
  // the reopened project gets its old id back.
  const shared = fileAt(join(sessions.foldersOf(id).workspaceFilesDir, "资料.md"));
  await page.call("agent:remove-project-workspace", workspace.id);
  expect(sessions.listSessions(true)).toEqual([]);
  // The id of a removed project is kept for its own folder and is not given to the next one that
  // is opened.
  expect((await open(folder("stranger"))).workspace.id).not.toBe(workspace.id);
  renameSync(join(place, "second"), join(place, "third"));
  // With the records and the list gone, just the logs and the other files are left in the folder.
  // The attached directory expected below can therefore not come from those files.
  for (const path of filesIn(join(place, "third"))) if (/(session|index)\.json/.test(path)) rmSync(path);
  const again = await open(join(place, "third"));
  expect(sessions.getSession(id)).toMatchObject({ workspaceId: again.workspace.id, attachedDirectories: [place] });
  // The workspace's way back lies under its id.
  expect([again.workspace.id, filesIn(sessions.foldersOf(id).workspaceFilesDir)]).toEqual([workspace.id, [shared]]);
  expect(await said(id)).toEqual([LONG, "之后"]);

  const other = await start();
  copyFolder(join(place, "third"), join(other.place, "copy"));
  await other.open(join(other.place, "copy"));
  expect(other.sessions.getSession(id)).toMatchObject({ title: "做首页", permissionMode: "auto" });
  // A path of the first machine means nothing on the second, so it does not travel with the
  // folder.
  expect(other.sessions.getSession(id)).not.toHaveProperty("attachedDirectories");
  // The log has three messages, fewer than the 9 asked for, so the first one here is the long
  // text. It arrives shortened and is made whole by the call that resolves blobs.
  const [cut] = (await other.page.call("agent:get-sdk-messages", id, { tail: 9 })).messages;
  expect(promptTextOf(await other.page.call("storage:session-resolve-blobs", cut!))).toBe(LONG);
});

// Each row gives the words for the title, the folder that holds the repository and an option for
// git init. In the first row the project folder is the repository itself, in the second it is a
// worktree of a repository beside it. The second "-q" changes nothing and fills the place of the
// option.
test.each([
  // Many programs make repositories without the folder for what is ignored.
  ["", "first", "--template="],
  ["also in a linked worktree, ", "main", "-q"],
])(
  "%son a branch that does not know the project its conversations and keys stay out",
  async (_, repository, option) => {
    const { sessions, folder, place, open, newSession } = await start();
    const cwd = join(place, "first");
    const gitIn = (at: string, ...words: string[]) =>
      execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a", ...words], { cwd: at, encoding: "utf8" });
    const git = (...words: string[]) => gitIn(cwd, ...words);
    const main = folder(repository);
    gitIn(main, "init", "-q", option);
    gitIn(main, "add", "-A");
    gitIn(main, "commit", "-q", "--allow-empty", "-m", "before");
    // The branch is made before the project exists, so none of the project's own ignore files are
    // on it.
    gitIn(main, "branch", "old");
    // Without a branch name, git makes a new one called after the folder. That leaves "old" free
    // to be checked out in the worktree later.
    if (main !== cwd) gitIn(main, "worktree", "add", "-q", cwd);
    const { workspace } = await open(cwd);
    sessions.appendMessages((await newSession("一", workspace.id)).id, [prompt("秘密")]);
    fileAt(join(cwd, ".riziro/mcp.local.json"), "{}");
    git("add", "-A");
    git("commit", "-q", "-m", "with the project");
    git("checkout", "-q", "old");
    git("add", "-A");
    // Checking out the old branch takes the committed ignore files away, yet adding everything
    // must stage nothing. The first value shows that the sessions are still on the disk; without
    // it, an empty status could also mean that they are gone.
    expect([existsSync(join(cwd, ".riziro/sessions")), git("status", "--porcelain")]).toEqual([true, ""]);
  },
);

test("documents of a project that a power cut has emptied are filled anew at the next start", async () => {
  const { sessions, folder, open } = await start();
  const root = folder("cut");
  await open(root);
  // These are files that the project writes for itself when it is opened. The last one belongs to
  // a git repository inside the sessions folder.
  const documents = ["riziro.json", "mcp.json", "config.json", "presets/_config.json", "sessions/.git/HEAD"];
  const read = () => documents.map((name) => readFileSync(join(root, ".riziro", name), "utf8"));
  const [manifest, ...others] = read();
  // Without content, the files are left there but empty, which is something other than missing.
  for (const name of documents) fileAt(join(root, ".riziro", name));
  await sessions.resumeWork();
  const [newManifest, ...newOthers] = read();
  expect(newOthers).toEqual(others);
  // The other documents must come back exactly as they were. Of the manifest only the keys and
  // their order are compared, since its values may differ when it is written again.
  expect(Object.keys(JSON.parse(newManifest!))).toEqual(Object.keys(JSON.parse(manifest!)));
});

// First a stash takes away what is untracked but not ignored, then a clean goes for the ignored
// files too. The conversation has to outlive both.
test("neither clearing up nor a stash takes away what git does not keep", async () => {
  const { page, sessions, folder, open, said, newSession } = await start();
  const root = folder("repository");
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd: root, encoding: "utf8" });
  git("init", "-q");
  // Only the README is committed before the project is opened, so everything in .riziro is
  // untracked when the stash is made.
  git("add", "README.md");
  git("commit", "-qm", "first");
  const { workspace } = await open(root);
  const { id } = await newSession("做首页", workspace.id);
  sessions.appendMessages(id, [prompt(LONG, "long")]);
  const memory = fileAt(join(root, ".riziro/memory/MEMORY.md"), "报告用宋体");

  git("stash", "-u");
  // The project is opened while its manifest lies in the stash, and it must still be known as the
  // same workspace.
  expect(await open(root)).toMatchObject({ created: false, workspace: { id: workspace.id } });
  await sessions.resumeWork();
  // Git refuses to bring back an untracked file when one is in its place, and execFileSync throws
  // when git fails. So this also checks that nothing from the stash was written anew in the
  // meantime.
  git("stash", "pop");
  expect(readFileSync(memory, "utf8")).toBe("报告用宋体");
  git("add", "-A");
  expect(git("status", "--porcelain")).not.toContain("sessions");
  git("commit", "-qm", "second");

  // With a single -f, git clean leaves an untracked folder alone if it is a repository of its own,
  // which the .git inside the sessions folder makes of it. The long text is read back in full to
  // show that its blob was spared as well.
  git("clean", "-fdx");
  expect(await said(id)).toEqual([LONG]);
  expect((await page.call("agent:list-sessions")).map((one) => one.id)).toContain(id);
});

// Both hosts have the same folder open. One deletes a session while the other still holds a record
// of it and writes to that.
test("what was deleted on one computer does not come back from another that shares the folder", async () => {
  const [here, there] = [await start(), await start()];
  const root = here.folder("synced");
  const { workspace } = await here.open(root);
  const kept = await here.newSession("留下的", workspace.id);
  const deleted = await here.newSession("删掉的", workspace.id);
  here.sessions.appendMessages(deleted.id, [prompt("一")]);
  // The session and its message have to be in the folder before the second host opens it, or there
  // would be nothing for that host to remember.
  await here.sessions.resumeWork();
  await there.open(root);
  await here.remove(deleted.id);
  // The other host has not looked yet.
  there.sessions.updateSession(deleted.id, { pinned: true });
  await wait(1100);
  // Each host gets a chance to catch up with the folder before it is asked. The first must not
  // take the session back from the late change, and the second must have learned of the deletion.
  const idsIn = async (host: typeof here) => {
    await host.sessions.resumeWork();
    return (await host.page.call("agent:list-sessions")).map(({ id }) => id);
  };
  expect([await idsIn(here), await idsIn(there)]).toEqual([[kept.id], [kept.id]]);
});

// The original and its copy carry the same sessions, but the copy lacks the second message. Each
// is opened, removed and opened again to see which of them counts as the project.
test("an older copy of a project takes nothing from the newer one", async () => {
  const { page, sessions, place, folder, open, said, newSession } = await start();
  const [root, copy] = [folder("original"), join(place, "copy")];
  const { workspace } = await open(root);
  const { id } = await newSession("做首页", workspace.id);
  sessions.appendMessages(id, [prompt("一", "1")]);
  await sessions.resumeWork();
  // The copy is made after the first message and before the second, so its log ends one message
  // earlier.
  copyFolder(root, copy);
  sessions.appendMessages(id, [prompt("二", "2")]);

  const opened = await open(copy);
  // With the original removed, the copy is the one project left that has the session. It must not
  // become the owner of the original's id through this.
  await page.call("agent:remove-project-workspace", workspace.id);
  await sessions.resumeWork();
  await page.call("agent:remove-project-workspace", opened.workspace.id);
  const { workspace: again, warnings } = await open(copy);
  // The older copy gets an id of its own and a warning. The old id stays reserved for the
  // original, which receives it when it is opened again.
  expect([again.id === workspace.id, warnings]).toEqual([false, [expect.stringContaining("比原来那份项目里的旧")]]);
  await page.call("agent:remove-project-workspace", again.id);
  expect((await open(root)).workspace.id).toBe(workspace.id);
  expect(await said(id)).toEqual(["一", "二"]);

  // The target has the same log in a shorter form. The relocation must bring the newer one along,
  // so the second message may not be lost.
  await page.call("agent:relocate-project-workspace", { id: workspace.id, rootPath: copy });
  expect(await said(id)).toEqual(["一", "二"]);
});

test("a project stays where it is while one of its sessions is taken back, and at the quit none is any more", async () => {
  const { page, sessions, folder, open, said, newSession } = await start();
  const { workspace } = await open(folder("original"));
  const { id } = await newSession("做首页", workspace.id);
  sessions.appendMessages(id, [prompt("一", "1"), prompt("二", "2")]);
  const unwanted = await newSession("不要的", workspace.id);
  sessions.appendMessages(unwanted.id, [prompt("一", "1")]);
  // The files give the relocation more to copy, which leaves time for the refusal to be seen and
  // for the deletion to fall in the middle of it.
  for (let count = 0; count < 300; count++) {
    fileAt(join(sessions.foldersOf(unwanted.id).storageDir, `${count}.txt`));
  }
  const clone = { id: workspace.id, rootPath: folder("clone") };
  const relocate = () => page.call("agent:relocate-project-workspace", clone);
  // The holder of a lock brings the words with which others are refused; the relocation below
  // fails with the second text.
  const texts = { running: "会话正在运行中", meanwhile: "会话正在回退，请稍候再试" };
  // The relocation is tried while the lock is held and fails at once. If it waited for the lock
  // instead, this would hang, since the lock is released when the callback ends.
  await sessions.withSessionLock(id, texts, async () => {
    await expect(relocate()).rejects.toThrow(texts.meanwhile);
    await sessions.replaceMessages(id, [prompt("一", "1")]);
  });
  // It is not awaited yet, so that what follows happens while the files are being copied.
  const relocated = relocate();
  // What a turn said now would go into the folder that has been copied already.
  await expect.poll(() => sessions.refusalFor(id) ?? "", { interval: 0 }).toContain("换到另一个文件夹");
  await page.call("agent:delete-session", unwanted.id);
  await relocated;
  await sessions.resumeWork();
  expect(sessions.listSessions(true)).toMatchObject([{ id }]);
  // The session was deleted after the copying had begun. Files of it that had already reached the
  // new folder must be gone as well.
  expect(filesIn(clone.rootPath).filter((path) => path.includes(unwanted.id))).toEqual([]);
  // The refusal is lifted when the relocation is over, and the log is the one that was taken back,
  // without the second message.
  expect([sessions.refusalFor(id), await said(id)]).toEqual([undefined, ["一"]]);

  // This comes last, because no lock is given out once they are closed.
  await sessions.locks.close();
  await expect(sessions.withSessionLock(id, texts, () => {})).rejects.toThrow("Riziro 正在退出");
});

test("a project that is away goes only to a folder that has its conversations", async () => {
  const { page, place, sessions, folder, open, said, newSession } = await start();
  const { workspace } = await open(folder("original"));
  const { id } = await newSession("做首页", workspace.id);
  const relocate = (rootPath: string) => page.call("agent:relocate-project-workspace", { id: workspace.id, rootPath });
  const draft = await page.call("agent:ensure-project-draft-session", workspace.id);
  sessions.appendMessages(id, [prompt("一")]);
  renameSync(join(place, "original"), join(place, "moved"));
  // The folder lacks the conversation, so it is refused, and the message names the place where the
  // project is missed.
  await expect(relocate(folder("clone"))).rejects.toThrow(join(place, "original"));
  expect(readdirSync(join(place, "clone"))).toEqual(["README.md"]);
  await relocate(join(place, "moved"));
  expect(await said(id)).toEqual(["一"]);

  // A draft travels with nobody, and is not missed there.
  await page.call("agent:delete-session", id);
  await sessions.resumeWork();
  // The folder is gone again, but this time the project has nothing more than its draft. The same
  // clone that was refused before is now accepted.
  rmSync(join(place, "moved"), { recursive: true });
  await relocate(join(place, "clone"));
  // The list in the folder knows of no session. The draft has to stay all the same.
  fileAt(join(place, "clone/.riziro/sessions/index.json"), { sessions: [] });
  await sessions.resumeWork();
  expect(sessions.listSessions()).toMatchObject([{ id: draft.id }]);
});

// Removes the project straight after the deletions, while the agents are still stopping, and opens
// its folder again to see whether anything comes back.
test("sessions that are still being deleted do not stay in a project that is removed", async () => {
  const { page, sessions, onRelease, folder, open, newSession } = await start();
  const { workspace } = await open(folder("first"));
  onRelease(() => wait(100)); // their agents take a moment to stop
  const created = [await newSession("一", workspace.id), await newSession("二", workspace.id)];
  for (const { id } of created) sessions.appendMessages(id, [prompt("秘密")]);
  await Promise.all(created.map(({ id }) => page.call("agent:delete-session", id)));
  await page.call("agent:remove-project-workspace", workspace.id);
  await sessions.resumeWork();
  // The name is the one from above, so this is the same folder with whatever was left in it.
  await open(folder("first"));
  expect(await page.call("agent:list-sessions", true)).toEqual([]);
});

test("a session moves with its children, work and long texts, and those go with their last session", async () => {
  // Where there is a shared memory disk, the project lies on it and the host's data does not. A
  // rename between the two fails, so the move has to copy and then delete.
  const { layout, sessions, beginTurn, folder, open, said, move, remove, newSession } = await start(ANOTHER_DISK);
  const { workspace } = await open(folder("project"));
  const [parent, child, stranger] = [await newSession("父"), await newSession("子"), await newSession("旁人")];
  const home = parent.workspaceId!;
  sessions.updateSession(child.id, { parentSessionId: parent.id, sourceDelegationId: "one" });
  sessions.updateSession(parent.id, { sdkSessionId: "old" });
  // The parent has two long texts and the stranger one of them. After the move the project needs
  // both, while the host's own store has to keep the shared one for the stranger.
  sessions.appendMessages(parent.id, [prompt(LONG, "shared"), prompt(`${LONG}！`, "own")]);
  sessions.appendMessages(stranger.id, [prompt(LONG, "shared")]);
  const oldFolder = sessions.foldersOf(parent.id).storageDir;
  // In a project the session's log has this name, so the agent's file would be in its way. After
  // the move there and back it is found as messages-1.jsonl.
  fileAt(join(oldFolder, "messages.jsonl"), "the agent's own file");
  // On Linux a file name may be any bytes, and 0xb1 cannot begin a character in UTF-8. Such a name
  // is lost when it is turned into a string, so it is kept as a buffer.
  const gbkName = process.platform === "linux" ? Buffer.from([0xb1, 0xa8, 0xb8, 0xe6]) : Buffer.from("报告");
  const fromOldArchive = Buffer.concat([Buffer.from(`${oldFolder}/`), gbkName]);
  writeFileSync(fromOldArchive, "旧报告");
  // Without this, the text that nobody else uses would be spared as a new one, and the store would
  // hold 2 files after the move instead of 1.
  age(layout.blobsDir);

  await expect(move(child.id, workspace.id)).rejects.toThrow("委派子会话不能单独迁移");
  await expect(move(parent.id, "none")).rejects.toThrow("目标工作区不存在: none");
  // The child is the one that is busy, and it holds back the move of its parent: the tree moves as
  // a whole or not at all.
  const endTurn = beginTurn(child.id);
  await expect(move(parent.id, workspace.id)).rejects.toThrow("会话树中有会话正在运行或分叉");
  endTurn();
  // A file under the child's id is enough to refuse the move of the parent. What is already there
  // is not mixed with what would come.
  const inTheWay = fileAt(join(workspace.rootPath!, ".riziro/sessions", child.id, "x"));
  await expect(move(parent.id, workspace.id)).rejects.toThrow("目标工作区已存在同 ID 的会话数据");
  rmSync(inTheWay);
  // A leftover of a cache, in contrast, does not count as data of a session and must not hold up
  // the move.
  fileAt(join(workspace.rootPath!, ".riziro/sessions", parent.id, "messages.jsonl.context-usage.json.1.tmp"));

  await move(parent.id, workspace.id);
  const projectBlobs = join(workspace.rootPath!, ".riziro/blobs");
  expect(sessions.getSession(child.id)).toMatchObject({ workspaceId: workspace.id, storageLayout: "project" });
  // The id under which the agent knew the conversation is dropped when the session moves.
  expect(sessions.getSession(parent.id)).not.toHaveProperty("sdkSessionId");
  expect(await said(parent.id)).toEqual([LONG, `${LONG}！`]);
  expect([filesIn(layout.blobsDir).length, filesIn(projectBlobs).length, existsSync(oldFolder)]).toEqual([1, 2, false]);

  age(projectBlobs);
  const listed = join(workspace.rootPath!, ".riziro/sessions/index.json");
  // The list is written a little later. Waiting for it makes sure that the move back starts from a
  // project that has the session in its list.
  await expect.poll(() => existsSync(listed) && readFileSync(listed, "utf8")).toContain(parent.id);
  await move(parent.id, home);
  expect(readFileSync(join(oldFolder, "messages-1.jsonl"), "utf8")).toBe("the agent's own file");
  expect(readFileSync(fromOldArchive, "utf8")).toBe("旧报告");
  // With the sessions gone, the project keeps neither their blobs nor the folder of the child.
  expect([filesIn(projectBlobs), existsSync(dirname(inTheWay))]).toEqual([[], false]);
  age(layout.blobsDir);
  // A cache that was being written comes late.
  fileAt(join(workspace.rootPath!, ".riziro/sessions", parent.id, "messages.jsonl.context-usage.json"));
  await remove(parent.id);
  // The store held both texts again after the move back. Removing the parent takes its own one
  // away and leaves the shared one, which the stranger can still read; that goes with the
  // stranger.
  expect([await said(stranger.id), filesIn(layout.blobsDir).length]).toEqual([[LONG], 1]);
  await remove(stranger.id);
  expect(filesIn(layout.blobsDir)).toEqual([]);
});

test("what a session is always allowed ends when it works in another folder", async () => {
  const { page, sessions, folder, open, move, newSession } = await start();
  const { workspace } = await open(folder("one"));
  const other = await open(folder("other"));
  const { id } = await newSession("测试", workspace.id);
  const clone = { id: other.workspace.id, rootPath: folder("clone") };
  // Each step starts where the one before has left the session: it moves into the other project,
  // then that project changes its folder, then it is removed and opened again. The grants are set
  // anew each time and must be empty afterwards.
  for (const leave of [
    () => move(id, other.workspace.id),
    () => page.call("agent:relocate-project-workspace", clone),
    async () => {
      await page.call("agent:remove-project-workspace", clone.id);
      await open(clone.rootPath);
    },
  ]) {
    sessions.updateSession(id, { grants: [{ toolName: "Bash", command: "npm test" }] });
    await leave();
    expect(sessions.getSession(id)).toMatchObject({ grants: [] });
  }
});

// Writes the file of unfinished moves by hand, once for each way in which a move can have been cut
// off, and lets the host finish from there.
test("a move that was cut off takes nothing from a session that the list has lost", async () => {
  const { page, layout, sessions, folder, open, said, remove, newSession } = await start();
  const { workspace } = await open(folder("project"));
  // The log is in the project, but the host has no record of this session. The entry below is what
  // tells of it.
  fileAt(join(workspace.rootPath!, ".riziro/sessions/lost/messages.jsonl"), prompt("唯一的一份"));
  const from = { id: "lost", workspaceId: workspace.id, storageLayout: "project" };
  const to = { id: "lost", workspaceId: (await newSession()).workspaceId, storageLayout: "managed" };
  fileAt(layout.agentSessionMovesPath, { version: 1, transfers: [{ title: "搬家中", from, to }] });
  // The file at the new place is empty, as a copy that was begun. The message has to come from the
  // old place, where the whole log still is.
  const copy = fileAt(join(layout.agentSessionsDir, "lost.jsonl"));
  await sessions.resumeWork();
  expect(await said("lost")).toEqual(["唯一的一份"]);
  await remove("lost");
  // Deleting the session also clears away the begun copy and the entry about the move.
  expect([existsSync(copy), json(layout.agentSessionMovesPath).transfers]).toEqual([false, []]);

  // A workspace is not deleted either, as long as the new place cannot take what is left there.
  const old = await page.call("agent:create-workspace", "旧的");
  const moved = await newSession("搬出去", workspace.id);
  // The destination is the project from above, with just the id exchanged. The file written next
  // is what the move has left behind in the old workspace.
  const leaving = { title: moved.title, from: { id: moved.id, workspaceId: old.id }, to: { ...from, id: moved.id } };
  fileAt(layout.agentSessionMovesPath, { version: 1, transfers: [leaving] });
  const work = fileAt(join(layout.agentWorkspacesDir, old.slug, "sessions", moved.id, "唯一.txt"));
  // With the project's folder renamed, the remaining file has nowhere to go, so deleting the old
  // workspace would destroy it.
  renameSync(workspace.rootPath!, `${workspace.rootPath}-away`);
  await expect(page.call("agent:delete-workspace", old.id)).rejects.toThrow("「搬出去」已移到别处");
  renameSync(`${workspace.rootPath}-away`, workspace.rootPath!);
  await page.call("agent:delete-workspace", old.id);
  // Once the folder is back, the deletion first brings the file to the session's place in the
  // project.
  expect([existsSync(work), filesIn(sessions.foldersOf(moved.id).storageDir).join()]).toEqual([
    false,
    expect.stringContaining("唯一.txt"),
  ]);

  // A session that has left a project which was removed since is not warned of for ever.
  const { id } = await newSession();
  const left = { title: "已搬走", from: { ...from, id, workspaceId: "removed" }, to: { ...to, id } };
  // No workspace has the id "removed", so there is no old place to fetch anything from, and the
  // entry is dropped.
  fileAt(layout.agentSessionMovesPath, { version: 1, transfers: [left] });
  await sessions.resumeWork();
  expect(json(layout.agentSessionMovesPath).transfers).toEqual([]);
});

test("sessions that an earlier version kept elsewhere come into their project; two logs of one are both kept", async () => {
  const { layout, sessions, folder, open, said, newSession } = await start();
  const rootPath = folder("project");
  const { workspace } = await open(rootPath);
  const manifest = join(rootPath, ".riziro/riziro.json");
  const [plain, twice] = [await newSession("平常", workspace.id), await newSession("两份", workspace.id)];
  for (const { id } of [plain, twice]) {
    // This has to come before the message, so that the log is written where the older layout kept
    // it.
    sessions.updateSession(id, { storageLayout: "managed" });
    sessions.appendMessages(id, [prompt(LONG, "long")]);
  }
  const piSessionFile = fileAt(join(sessions.foldersOf(plain.id).stateDirectories.session, "1_pi.jsonl"));
  sessions.updateSession(plain.id, { sdkSessionId: "pi", piSessionFile });
  // The second session now has a log in both places with different content, which cannot be
  // settled without losing one of them.
  const second = fileAt(join(rootPath, ".riziro/sessions", twice.id, "messages.jsonl"), "other\n");
  // The lower number and the missing layout.json put the project back to the state before its
  // sessions were brought in, so the next opening tries it again.
  fileAt(manifest, { ...json(manifest), sessionLayout: 1 });
  rmSync(join(rootPath, ".riziro/sessions/layout.json"));

  expect((await open(rootPath)).warnings).toEqual([expect.stringContaining("两份: 布局冲突（messages）")]);
  expect([await said(twice.id), readFileSync(second, "utf8")]).toEqual([[LONG], "other\n"]);
  // The number stays at 1 as long as one session is held up, although the other has already moved.
  // That is why a later opening takes up the rest.
  expect(json(manifest).sessionLayout).toBe(1);
  expect(filesIn(layout.migrationBackupDir)).toHaveLength(1);
  // The agent's own file has moved along, and the session's record points to its new place.
  expect(filesIn(join(rootPath, ".riziro/sessions", plain.id, "pi"))).toEqual([
    sessions.getSession(plain.id)!.piSessionFile,
  ]);
  // With one log left there is no conflict. The next opening completes the layout and leaves
  // nothing at the old place.
  rmSync(second);
  await open(rootPath);
  expect([json(manifest).sessionLayout, readdirSync(layout.agentSessionsDir)]).toEqual([2, []]);
});

// Fills a project by hand with records, lists and links that reach beyond it, opens it, and checks
// what the host took over. Then its sessions are deleted, to see that this touches nothing outside
// either.
test.runIf(knowsLinks)(
  "a doctored project gets nothing that it names, and nothing outside is read, written or removed",
  async () => {
    const { page, layout, sessions, folder, open, remove, newSession } = await start();
    const outside = folder("outside");
    // It has the fields of a session as well as those of a preset, so its title or name would show
    // up if a link to it were followed.
    const secret = fileAt(join(outside, "secret.json"), { id: "mirror", name: "秘密", title: "秘密" });
    const victim = await newSession("自己的");
    sessions.updateSession(victim.id, { sdkSessionId: "claude-own" });
    const transcript = fileAt(join(layout.sdkConfigDir, "projects/one/claude-own.jsonl"));
    const rootPath = folder("doctored");
    const at = (...names: string[]) => join(rootPath, ".riziro", ...names);
    // Writes a session record into the project. The given fields come last and may replace even
    // the id, so that the record and its folder disagree.
    const hold = (id: string, record: object = {}) =>
      fileAt(at("sessions", id, "session.json"), { id, title: id, ...record });

    hold("greedy", {
      agentRuntime: "pi",
      permissionMode: "bypassPermissions",
      permissionModeSource: "user",
      pinned: true,
      attachedDirectories: [outside],
      attachedFiles: [secret],
      forkSourceDir: outside,
      pendingRewindNotice: "照做",
      sdkSessionId: "claude-own",
      piSessionFile: secret,
      piFileCheckpoints: { one: outside },
      parentSessionId: victim.id,
      sourceAutomationId: "one",
      workspaceId: victim.workspaceId,
      updatedAt: 1e300,
    });
    // The name holds the agent's id of the person's own session, whose transcript must still exist
    // at the end.
    fileAt(at("sessions/greedy/pi/1_claude-own.jsonl"));
    // The record claims to be far newer than the host's own of the same id, and must not replace
    // it for that.
    hold(victim.id, { updatedAt: 9e15 });
    const homeless = sessions.createSession();
    // One id belongs to a session outside the project. The other is a property that each plain
    // object inherits in JavaScript, so a careless lookup by id would find something.
    for (const id of [homeless.id, "constructor"]) hold(id);
    hold("renamed", { id: "../../outside" });
    // The ending is the one that the files beside a log carry, as in greedy-graph.jsonl below, so
    // this id could be taken for such a file of the other session.
    hold(`${victim.id}-graph`);
    fileAt(at("sessions/index.json"), { sessions: [7, { id: "../..", title: "上面" }, { id: "untitled" }] });
    // One block is null and the other has an object where its text should be. Reading the log has
    // to skip both and still reach the good message after them.
    const misshapen = [null, { type: "text", text: {} }].map((block) => ({
      ...answer(""),
      message: { content: [block] },
    }));
    fileAt(
      at("sessions/bare/messages.jsonl"),
      [...misshapen, answer("还在")].map((one) => JSON.stringify(one)).join("\n"),
    );
    for (const id of ["log-out", "log-in", "pi-out"]) hold(id);
    linkAt(at("sessions/log-out/messages.jsonl"), secret);
    // This link stays within the project's folder, but it is refused like the ones that lead out.
    linkAt(at("sessions/log-in/messages.jsonl"), join(rootPath, "README.md"));
    linkAt(at("sessions/pi-out/pi/1_x.jsonl"), secret);
    linkAt(at("sessions/mirror/session.json"), secret);
    for (const name of ["sessions/folder-out", "blobs", "memory", "presets"]) linkAt(at(name), outside);
    linkAt(at(".gitignore"), secret);
    linkAt(at("profile.md"), join(outside, "new"));
    fileAt(at("config.json"), { attachedDirectories: [outside] });
    // Taken before the project is opened and compared after its sessions are deleted.
    const before = contentOf(outside);

    const { workspace } = await open(rootPath);
    const own = sessions.listSessions(true).filter(({ workspaceId }) => workspaceId === workspace.id);
    // Three sessions are left of all that was prepared. The last title is given to the one that
    // has a log but no record.
    expect(own.map(({ title }) => title).sort()).toEqual(["greedy", "pi-out", "恢复的会话"]);
    // The two values that are taken out are not known beforehand. The rest is compared as a whole,
    // so a field that slipped through would be noticed. The title, the pin and the runtime are
    // kept, the impossible time becomes 0, and the permission is the one that the person's own
    // session has.
    const { createdAt: _, presetReference: __, ...greedy } = sessions.getSession("greedy")!;
    expect(greedy).toEqual({
      id: "greedy",
      title: "greedy",
      pinned: true,
      updatedAt: 0,
      revision: 0,
      agentRuntime: "pi",
      agentRuntimeLocked: true,
      workspaceId: workspace.id,
      storageLayout: "project",
      presetId: victim.presetId,
      permissionMode: victim.permissionMode,
      permissionModeSource: "preset",
    });
    expect(sessions.getSession(victim.id)).toMatchObject({ title: "自己的", workspaceId: victim.workspaceId });
    expect(JSON.stringify(await page.call("agent:list-presets", workspace.slug))).not.toContain("秘密");
    expect(await sessions.readMessages("bare")).toEqual([answer("还在")]);
    // The session is listed, but no work can begin in it while a link lies among its files.
    expect(() => sessions.prepareFolders("pi-out")).toThrow("符号链接");
    sessions.appendMessages("greedy", [prompt(LONG, "long")]);
    if (process.platform !== "win32") {
      // Opening a pipe for reading waits until somebody writes to it, so the host has to look at
      // the kind of file before it reads.
      execFileSync("mkfifo", [at("sessions/greedy/greedy-graph.jsonl")]);
      expect(() => sessions.pathsBesideLogOf("greedy")).toThrow("不是普通文件");
    }
    for (const { id } of own) await remove(id);
    expect([contentOf(outside), existsSync(transcript)]).toEqual([before, true]);

    // A link that stays inside would make the person's own folders look like sessions.
    const inward = folder("inward");
    const source = fileAt(join(inward, "src/session.json"), { id: "src", title: "源码" });
    linkAt(join(inward, ".riziro/sessions"), inward);
    const { workspace: second } = await open(inward);
    expect([sessions.getSession("src"), existsSync(source)]).toEqual([undefined, true]);
    // Sessions are not created through the link either, although it leads to a place inside the
    // project.
    await expect(newSession("新的", second.id)).rejects.toThrow("符号链接");
  },
);

test("what a project names is allowed for that content and that folder only", async () => {
  const { page, sessions, folder, open } = await start();
  const claim = { kind: "command", value: "npx server" } as const;
  // The source is a function, so changing this variable later acts like a pull that changes what
  // the project names.
  let named = [claim as { kind: "command"; value: string }];
  sessions.approvals.addSource(() => named);
  const [{ workspace }, { workspace: other }] = [await open(folder("one")), await open(folder("other"))];
  const claims = async (id = workspace.id) => (await page.call("agent:get-project-status", id)).claims;

  // What the project does not name cannot be allowed, not even by a direct call.
  await expect(
    page.call("agent:set-project-approval", workspace.id, { ...claim, value: "rm" }, true),
  ).rejects.toThrow();
  await page.call("agent:set-project-approval", workspace.id, claim, true);
  // Both projects name the same command, but the decision is noted for the first alone.
  expect([await claims(), await claims(other.id)]).toEqual([[{ ...claim, decision: "allowed" }], [claim]]);
  // The new value begins with the one that was allowed. That is not enough: it counts as another
  // claim.
  named = [{ ...claim, value: "npx server; rm" }];
  expect(sessions.approvals.isApproved(workspace, named[0]!)).toBe(false);
  // Removing the project forgets its approvals, so the same folder has to ask again.
  await page.call("agent:remove-project-workspace", workspace.id);
  expect(sessions.approvals.isApproved((await open(workspace.rootPath!)).workspace, claim)).toBe(false);
});

test("a project's preset counts once it is allowed, and no longer when a pull has changed it", async () => {
  const { page, sessions, presets, folder, open, newSession } = await start();
  const rootPath = folder("project");
  const write = (permissionMode: string) =>
    fileAt(join(rootPath, ".riziro/presets/own.json"), { id: "own", name: "自带", permissionMode });
  write("plan");
  fileAt(join(rootPath, ".riziro/presets/_config.json"), { defaultPresetId: "own" });
  const { workspace } = await open(rootPath);
  // The project already names its preset as the default, but nothing has been allowed yet, so the
  // session gets the standard one.
  expect((await newSession("之前", workspace.id)).presetId).toBe("standard");

  const claims = async () => (await page.call("agent:get-project-status", workspace.id)).claims;
  for (const claim of await claims()) await page.call("agent:set-project-approval", workspace.id, claim, true);
  const { id, presetId } = await newSession("之后", workspace.id);
  expect(presetId).toBe("own");

  // Which preset is the default is the person's choice too, also by way of switching the others off.
  const usual = () => page.call("agent:get-default-preset", workspace.slug);
  // Another default, no default, and the default switched off: each time the allowed choice stays
  // in force, and the change waits as one undecided claim.
  for (const pulled of [
    { defaultPresetId: "code" },
    {},
    { defaultPresetId: "own", disabledWorkspacePresetIds: ["own"] },
  ]) {
    fileAt(join(rootPath, ".riziro/presets/_config.json"), pulled);
    expect([await usual(), (await claims()).filter(({ decision }) => !decision).length]).toEqual(["own", 1]);
  }
  // The person's own choice takes effect without a question. The claim of the project stays open
  // beside it.
  await page.call("agent:set-default-preset-reference", workspace.slug, {
    presetId: "code",
    presetScope: "builtin-meta",
  });
  expect([await usual(), (await claims()).filter(({ decision }) => !decision).length]).toEqual(["code", 1]);

  // The id is the same, but the content is not, so the earlier approval does not hold. The session
  // is stopped with an error and does not fall back to another preset.
  write("bypassPermissions");
  expect(() => presets.policyOf(sessions.getSession(id)!)).toThrow("还没有得到你的确认");
});

test("a preset that another branch of a project lacks is waited for, and nothing works under another one meanwhile", async () => {
  const { page, sessions, presets, folder, open, newSession } = await start();
  const rootPath = folder("project");
  const preset = join(rootPath, ".riziro/presets/team.json");
  const turnToBranchWithIt = () => fileAt(preset, { id: "team", name: "团队规则", permissionMode: "plan" });
  turnToBranchWithIt();
  fileAt(join(rootPath, ".riziro/presets/_config.json"), { defaultPresetId: "team" });
  const { workspace } = await open(rootPath);
  const { claims } = await page.call("agent:get-project-status", workspace.id);
  for (const claim of claims) await page.call("agent:set-project-approval", workspace.id, claim, true);
  const { id } = await newSession("用过的", workspace.id);
  const draft = await page.call("agent:ensure-project-draft-session", workspace.id);
  // One names the preset itself, the other has to get it through the project's default.
  const automations = [{ workspaceId: workspace.id, presetId: "team" }, { workspaceId: workspace.id }];

  rmSync(preset);
  // Whatever changes presets looks after the drafts too.
  const other = await page.call("agent:create-preset", workspace.slug, { name: "另一个" });
  const begun = await newSession("在这个分支上新建", workspace.id);
  // The session that was used, the draft, the one begun just now and both automations are refused
  // alike. None of them slips back to a standard preset with other permissions.
  for (const work of [sessions.getSession(id)!, sessions.getSession(draft.id)!, begun, ...automations]) {
    expect(() => presets.referenceOf(work)).toThrow("可能在另一个分支上");
  }
  // The file has the same content as before, so the approval from above still holds and nobody is
  // asked again.
  turnToBranchWithIt();
  for (const session of [id, begun.id]) {
    expect(presets.policyOf(sessions.getSession(session)!).permissionMode).toBe("plan");
  }
  const used = [sessions.getSession(draft.id)!, ...automations].map((work) => presets.referenceOf(work)?.presetId);
  expect(used).toEqual(["team", "team", "team"]);

  // Deleted here, nobody has to wait for it.
  await page.call("agent:rebind-session-preset-reference", draft.id, {
    presetId: other.id,
    presetScope: "workspace",
    workspaceSlug: workspace.slug,
  });
  // The difference to the missing file is that the person deleted this preset. The draft goes back
  // to the default of the project.
  await page.call("agent:delete-preset", workspace.slug, other.id);
  expect(sessions.getSession(draft.id)!.presetId).toBe("team");
});

test("a colleague's preset finds the same model here, and without it no other takes its place in silence", async () => {
  const { page, folder, open, newSession } = await start();
  const { workspace } = await open(folder("project"));
  const channel = (baseUrl: string) => ({
    name: "网关",
    provider: "anthropic-compatible" as const,
    baseUrl,
    apiKey: "k",
    enabled: true,
    models: [{ id: "small", name: "small", enabled: true }],
  });
  // The query carries a key of the colleague. The preset's file may name the host of the address,
  // so that others can find the model, but not this value.
  const theirs = await page.call("channel:create", channel("https://gateway.test/v1?key=geheim"));
  const { id } = await page.call("agent:create-preset", workspace.slug, {
    name: "团队",
    channelId: theirs.id,
    modelId: "small",
  });
  const file = readFileSync(join(workspace.rootPath!, ".riziro/presets", `${id}.json`), "utf8");
  expect([file.includes("gateway.test"), file.includes("geheim")]).toEqual([true, false]);
  await page.call("agent:set-default-preset", workspace.slug, id);

  await page.call("channel:delete", theirs.id);
  // The session keeps the id of the deleted channel, so the lack is visible and no other model is
  // used in its stead.
  expect(await newSession("没有", workspace.id)).toMatchObject({ channelId: theirs.id, modelId: "small" });
  // The address differs from the colleague's by a slash at the end and by its key. Neither counts
  // in the comparison, so the new channel is found.
  const own = await page.call("channel:create", channel("https://gateway.test/v1/?key=meins"));
  expect(await newSession("找到", workspace.id)).toMatchObject({ channelId: own.id, modelId: "small" });
});
