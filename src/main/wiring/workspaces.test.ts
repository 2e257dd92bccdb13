/*
 * Tests the list of workspaces through the page's calls: creating, renaming, ordering and
 * deleting, then what is left after the list on disk is old, torn, missing or out of date. Several
 * tests start the host twice on one root, spoiling the index files in between, and let recovery
 * rebuild the list from folders, sessions and the remains of the file. The last test counts tokens
 * by day under a fake clock.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../tools/testing/wine";
import { fileAt, prompt, startTestSessions } from "./test-sessions";

test("workspaces are created, renamed, put away and ordered", async () => {
  const { page, layout, defaultWorkspace } = await startTestSessions();
  // A folder that is in no list but already holds somebody's file. It differs from "notes" in case
  // alone, and file systems that ignore case would take them for one.
  fileAt(join(layout.agentWorkspacesDir, "Notes", "somebody's.txt"));
  const created = [];
  for (const name of ["论文", "报告", "../My App", "default", "CON", "notes"]) {
    created.push(await page.call("agent:create-workspace", name));
  }
  // A slug is made from the Latin letters of a name, in lower case. Names without any become
  // "workspace" with a number, and so does CON, which Windows reserves. Taken slugs get a number
  // too: "default" gives default-2, and "notes" avoids the folder made above.
  expect(created.map(({ slug }) => slug)).toEqual([
    "workspace",
    "workspace-2",
    "my-app",
    "default-2",
    "workspace-3",
    "notes-2",
  ]);
  const [paper, report] = created.map(({ id }) => id) as [string, string];
  const update = (id: string, updates: object) => page.call("agent:update-workspace", id, updates);

  // The slug and root path sent along must be ignored, since they would point the workspace at
  // other folders. The next update shows both unchanged in effect.
  const { archivedAt } = await update(paper, { archived: true, slug: "..", rootPath: "/" });
  // Archiving again keeps the first time. Sending its own name back is no conflict with itself.
  expect(await update(paper, { name: "论文", archived: true })).toMatchObject({
    archivedAt,
    slug: "workspace",
    storageMode: "managed",
  });
  await expect(page.call("agent:create-workspace", "论文")).rejects.toThrow("工作区名称「论文」已存在");
  await expect(update(report, { name: "论文" })).rejects.toThrow("已存在");
  await expect(update((await defaultWorkspace()).id, { archived: true })).rejects.toThrow("默认工作区不能收纳");
  // The field is taken out, not set to an empty value.
  expect(await update(paper, { archived: false })).not.toHaveProperty("archivedAt");

  await page.call("agent:reorder-workspaces", [paper, "unknown", report]);
  const names = (await page.call("agent:list-workspaces")).map(({ name }) => name);
  // The ids given come first in their order and the unknown one is skipped. The rest keep their
  // earlier order, newest first, with the default workspace last.
  expect(names).toEqual(["论文", "报告", "notes", "CON", "default", "../My App", "默认工作区"]);
});

test("a workspace goes with its sessions, and takes nothing along that happened meanwhile", async () => {
  const { page, sessions, onRelease, newSession, defaultWorkspace } = await startTestSessions();
  const { id } = await page.call("agent:create-workspace", "旧");
  // The second session is in the default workspace and has to outlive the deletion.
  const [own, other] = [await newSession("内", id), await newSession("外")];
  const { workspaceRoot } = sessions.foldersOf(own.id);
  let late: Promise<unknown> | undefined;
  // Runs in the middle of the deletion, when the sessions are made to end. A workspace created now
  // must survive, and a session that still wants into the old one must be refused.
  onRelease(async () => {
    await page.call("agent:create-workspace", "新");
    // The refusal is turned into text at once, so that it is no unhandled rejection and can be
    // compared after the deletion.
    late = newSession("迟", id).catch(String);
  });
  await page.call("agent:delete-workspace", id);
  expect(await late).toContain("Agent 工作区不存在");
  expect(existsSync(workspaceRoot)).toBe(false);
  expect(await page.call("agent:list-sessions")).toMatchObject([{ id: other.id }]);
  expect(await page.call("agent:list-workspaces")).toMatchObject([{ name: "新" }, { name: "默认工作区" }]);
  await expect(page.call("agent:delete-workspace", (await defaultWorkspace()).id)).rejects.toThrow("默认项目不能删除");
});

test.runIf(knowsLinks)("a workspace whose folder is a link is not deleted, nor are its sessions", async () => {
  const { root, page, sessions, newSession } = await startTestSessions();
  const { id } = await page.call("agent:create-workspace", "链接");
  const { workspaceRoot } = sessions.foldersOf((await newSession("内", id)).id);
  // The real folder is moved away and a link put in its place. Deleting through it would reach
  // files elsewhere, so the refusal has to come before any session is removed.
  renameSync(workspaceRoot, join(root, "elsewhere"));
  symlinkSync(join(root, "elsewhere"), workspaceRoot);
  await expect(page.call("agent:delete-workspace", id)).rejects.toThrow("工作区目录不安全");
  expect(await page.call("agent:list-sessions")).toHaveLength(1);
});

test("a list of the first version is brought up to date, and deleting a project leaves its folder", async () => {
  const { root, page, layout, sessions, newSession } = await startTestSessions();
  const skill = (folder: string) => join(layout.agentWorkspacesDir, "old", folder, "skill-creator", "SKILL.md");
  // The skill starts in the folder for inactive ones; the end of the test expects it under skills.
  fileAt(skill("skills-inactive"));
  const work = fileAt(join(root, "project", "work.txt"));
  // These entries carry no version and few fields. The first has no root path and becomes managed,
  // the second is a project because it has one, and the third names a folder that does not exist.
  const entries = [
    { slug: "old" },
    { slug: "project", rootPath: join(root, "project") },
    { slug: "lost", storageMode: "project", rootPath: "x" },
  ];
  fileAt(layout.agentWorkspacesIndexPath, {
    workspaces: entries.map((entry) => ({ id: entry.slug, name: entry.slug, ...entry })),
  });
  expect(await page.call("agent:list-workspaces")).toMatchObject([
    { type: "personal", storageMode: "managed" },
    { storageMode: "project" },
    { storageMode: "project", degradedFromProject: true },
    { slug: "default" },
  ]);
  // Listing is enough to write the new form back to disk.
  expect(JSON.parse(readFileSync(layout.agentWorkspacesIndexPath, "utf8"))).toMatchObject({ version: 4 });
  const move = { sessionId: (await newSession()).id, targetWorkspaceId: "lost" };
  await expect(page.call("agent:move-session-to-workspace", move)).rejects.toThrow("项目文件夹不存在");
  const gone: string[] = [];
  // Both ways of taking a project off the list must tell those who listen, in the order of the
  // calls.
  sessions.onWorkspaceDeleted(async ({ id }) => gone.push(id));
  await page.call("agent:delete-workspace", "project");
  await page.call("agent:remove-project-workspace", "lost");
  expect(gone).toEqual(["project", "lost"]);
  // The project's own file is still there, and the skill has reached the active folder.
  expect([skill("skills"), work].map(existsSync)).toEqual([true, true]);
});

// The three cases are JSON that breaks off, JSON of the wrong shape, and no file at all.
test.each(["{ torn", '{"workspaces":{}}', undefined])(
  "a lost list (%s) is never taken for an empty one, and is rebuilt with the ids that sessions know",
  async (content) => {
    const first = await startTestSessions();
    const { id } = await first.page.call("agent:create-workspace", "paper");
    await first.newSession("内", id);
    const path = first.layout.agentWorkspacesIndexPath;
    // The backup goes too, or the list could simply be restored from it.
    for (const file of [path, `${path}.bak`]) rmSync(file);
    if (content) fileAt(path, content);

    const { root, page, desktop, sessions } = await startTestSessions(first.root);
    // Until recovery has run, a change is refused. Writing a list with just the new workspace
    // would bury what could still be read of the old one.
    await expect(page.call("agent:create-workspace", "新")).rejects.toThrow("已阻止覆盖");
    // The refused call has left the file exactly as it was, or still missing.
    expect(existsSync(path) ? readFileSync(path, "utf8") : undefined).toBe(content);
    // The answer has to be waiting before recover puts its question.
    desktop.dialogs.answerNext("showMessage", 0);
    await sessions.recover();
    // The folder gives the slug. The id must be the old one, because the session refers to it.
    expect(await page.call("agent:list-workspaces")).toMatchObject([{ slug: "default" }, { slug: "paper", id }]);
    // The unreadable file is kept under another name. Where there was none, nothing is set aside.
    expect(readdirSync(root).some((name) => name.includes(".damaged-"))).toBe(Boolean(content));
  },
);

test("a list of an earlier version that is cut off still tells names, order and projects", async () => {
  const { root, layout } = await startTestSessions();
  const project = join(root, "官网");
  // Only "site" gets a root path, and its folder is never made. It must come back as a project
  // from the text alone.
  const workspaces = ["market", "site", "lost"].map((slug) => ({
    id: `id-${slug}`,
    name: `${slug} 的名字`,
    slug,
    ...(slug === "site" && { rootPath: project }),
  }));
  // Each slug has a folder, so "lost" can be found even though its entry is cut.
  for (const { slug } of workspaces) fileAt(join(layout.agentWorkspacesDir, slug, "CLAUDE.md"));
  const path = layout.agentWorkspacesIndexPath;
  rmSync(`${path}.bak`, { force: true });
  const text = JSON.stringify({ workspaces });
  // The cut falls inside the third entry, after its id and just before its name. The first two are
  // whole, but the text no longer parses as JSON.
  writeFileSync(path, text.slice(0, text.indexOf("lost 的")));

  const { page, desktop, sessions } = await startTestSessions(root);
  desktop.dialogs.answerNext("showMessage", 0);
  await sessions.recover();
  const [market, site, ...others] = await page.call("agent:list-workspaces");
  expect(market).toMatchObject({ id: "id-market", name: "market 的名字" });
  expect(site).toMatchObject({ id: "id-site", storageMode: "project", rootPath: project });
  // These two are known by their slug here; their order is not part of the test.
  expect(others.map(({ slug }) => slug).sort()).toEqual(["default", "lost"]);
});

test("workspaces that an older list lacks are listed again, but for those that were deleted or removed", async () => {
  const { root, layout, page, newSession } = await startTestSessions();
  await page.call("agent:create-workspace", "旧的");
  // At this moment the list holds the default workspace and 旧的. What follows is unknown to it.
  const older = readFileSync(layout.agentWorkspacesIndexPath);
  const { id } = await page.call("agent:create-workspace", "论文");
  // The later name must win after recovery, so it cannot come from the first creation alone.
  await page.call("agent:update-workspace", id, { name: "毕业论文" });
  await newSession("内", id);
  const open = async (name: string) => {
    // The project lies outside the root, in a parent folder of its own, so its name can be chosen
    // freely. That parent is what gets removed at the end.
    const rootPath = join(mkdtempSync(join(tmpdir(), "riziro-project-")), name);
    mkdirSync(rootPath);
    onTestFinished(() => removeFolder(dirname(rootPath)));
    return (await page.call("agent:open-project-workspace", { rootPath })).workspace;
  };
  const [project, removed] = [await open("官网"), await open("旧官网")];
  await page.call("agent:remove-project-workspace", removed.id);
  await page.call("agent:delete-workspace", (await page.call("agent:create-workspace", "不要了")).id);
  // List and backup both go back to the older state; a newer backup would give the answer away.
  for (const ending of ["", ".bak"]) writeFileSync(layout.agentWorkspacesIndexPath + ending, older);

  const next = await startTestSessions(root);
  await next.sessions.recover();
  const listed = await next.page.call("agent:list-workspaces");
  // Keyed by name and compared as a whole, so an extra entry fails the test. The removed 旧官网 and
  // the deleted 不要了 must therefore stay away, whatever the order of the others.
  expect(Object.fromEntries(listed.map(({ name, ...workspace }) => [name, workspace]))).toEqual({
    默认工作区: expect.anything(),
    旧的: expect.anything(),
    毕业论文: expect.objectContaining({ id }),
    官网: expect.objectContaining({ id: project.id, rootPath: project.rootPath }),
  });
});

test("sessions of a lost list find their workspace again", async () => {
  const first = await startTestSessions();
  const { id: workspaceId } = await first.page.call("agent:create-workspace", "paper");
  const { id } = await first.newSession("内", workspaceId);
  // The message is in the session's log, not in the index that is spoiled next.
  first.sessions.appendMessages(id, [prompt("写论文")]);
  for (const ending of ["", ".bak"]) fileAt(first.layout.agentSessionsIndexPath + ending, "{ torn");

  const { page, desktop, sessions } = await startTestSessions(first.root);
  desktop.dialogs.answerNext("showMessage", 0);
  await sessions.recover();
  // The id and the workspace are back. The title 内 was lost with the index, and the text of the
  // first message takes its place.
  expect(await page.call("agent:list-sessions")).toMatchObject([{ id, workspaceId, title: "写论文" }]);
});

test("the tokens of each day that is over are counted once", async () => {
  const { page, sessions, newSession, defaultWorkspace } = await startTestSessions();
  // Only the date is faked; timers stay real, so waiting calls still finish. Months count from 0,
  // which makes this noon on 1 March 2020.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2020, 2, 1, 12) });
  onTestFinished(() => void vi.useRealTimers());
  // A time without a zone is read as local time. At 23:30 a count by UTC days would put it on the
  // next day in zones west of UTC. Each turn has 3 + 4 = 7 tokens.
  const turnOn = (day: string) =>
    ({
      type: "result",
      subtype: "success",
      _createdAt: Date.parse(`${day}T23:30`),
      usage: { input_tokens: 3, output_tokens: 4 },
    }) as const;
  const [one, other] = [await newSession(), await newSession()];
  sessions.appendMessages(one.id, ["2019-01-01", "2020-02-29"].map(turnOn));
  sessions.appendMessages(other.id, ["2020-02-29", "2020-03-01"].map(turnOn));
  const usage = async () => page.call("agent:get-workspace-heatmap-daily", (await defaultWorkspace()).id);
  // Both sessions have a turn on 29 February: 7 + 7 = 14. The turn of January 2019, fourteen
  // months back, is left out, and 1 March is not over yet.
  expect(await usage()).toEqual([{ date: "2020-02-29", tokens: 14 }]);

  // Half of the 14 came from this session. A day once counted must keep its sum when the log
  // behind it is gone.
  await page.call("agent:delete-session", one.id);
  vi.setSystemTime(new Date(2020, 2, 2));
  // With midnight 1 March is over and adds the 7 of the remaining session, while the day before is
  // not counted again.
  expect(await usage()).toEqual([
    { date: "2020-02-29", tokens: 14 },
    { date: "2020-03-01", tokens: 7 },
  ]);
});
