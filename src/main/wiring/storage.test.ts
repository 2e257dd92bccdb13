/*
 * Tests the housekeeping of stored files against real folders on disk. A test starts sessions in a
 * folder of its own, lays out logs, blobs and work files, and then calls startHousekeeping, which
 * registers the storage handlers on the message bus of those sessions. From there the tests mostly
 * act as the page does: they send storage messages and compare the reported counts with what is
 * still on disk. Order matters: what should count as left over has to exist before
 * startHousekeeping, because things made later are treated as work in progress.
 */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import { blobPathForHash, writeBlob } from "@riziro/storage/blobs";
import { openableCopy } from "@riziro/storage/files";
import type { StorageOverview } from "@riziro/shared/messages";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSmallDisk } from "../../../tools/torture/small-disk";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { createHousekeeping } from "../application/housekeeping";
import { previewDir } from "../application/housekeeping/categories";
import { answer, fileAt, prompt, startTestSessions } from "./test-sessions";

/**
 * Report nothing found and nothing removed, so they add nothing to the counts the tests expect.
 */
const histories = {
  unusedHistories: async () => ({ bytes: 0, count: 0 }),
  removeUnusedHistories: async () => ({ bytes: 0, count: 0 }),
  keepHistoriesWithin: async () => ({ bytes: 0, count: 0 }),
};

type TestSessions = Awaited<ReturnType<typeof startTestSessions>>;

/**
 * Asks for orphans in five categories at once. When cleaning is blocked, each category gives an
 * error of its own, so the length of this list is also the expected number of errors.
 */
const LEFTOVERS = {
  categories: ["agent-sessions", "sdk-config", "agent-checkpoints", "workspaces", "session-blobs"],
  orphansOnly: true,
  archivedBeforeDays: 0,
};

/** As at the next start: what was made until now is nobody's work of the moment. */
async function startHousekeeping({ layout, sessions, desktop }: TestSessions) {
  // The pauses on both sides of the creation keep the times of files apart from the moment
  // housekeeping starts. Without them a file written just before or just after could fall on the
  // wrong side, and the first test needs both: old orphans are counted, the late one is not.
  await pause(20);
  const housekeeping = createHousekeeping({
    layout,
    settings: () => ({}) as never,
    archiveConversations: () => 0,
    archiveSessions: sessions.autoArchiveAgentSessions,
    ...sessions.archivedHistories,
    ...histories,
    compaction: sessions.compaction,
    // With this always false, a session is protected as busy only when a test calls beginTurn.
    isShown: () => false,
    existingIds: sessions.idsWithFiles,
    workspaces: sessions.listWorkspaces,
    // Does not throw, so when a test finds the overview blocked, the reason comes from the session
    // list or a running import and not from here.
    assertConversationsReadable: () => {},
    isDownloadingInstaller: () => false,
  });
  // The storage messages have handlers only from here on, so page.call("storage:...") must come
  // after startHousekeeping.
  housekeeping.registerHandlers(desktop.messages);
  await pause(20);
  return housekeeping;
}

/**
 * Drops categories without orphans: counts of 2 and 0 give an object with the first key alone, and
 * {} means that nothing is left over.
 */
const orphansIn = ({ categories }: StorageOverview) =>
  Object.fromEntries(categories.flatMap(({ key, orphanCount }) => (orphanCount > 0 ? [[key, orphanCount]] : [])));

test("only what bears the name of a session that is gone is left over; memory, presets and the living stay", async () => {
  const started = await startTestSessions();
  const { layout, sessions, page, newSession } = started;
  const { id: living } = await newSession();
  const long = "很长".repeat(100_000);
  sessions.appendMessages(living, [prompt("你好"), answer(long)]);
  const { workDir } = sessions.prepareFolders(living);
  const gone = randomUUID();
  const workspace = join(layout.agentWorkspacesDir, "default");
  const ofClaude = (id: string, file: string) =>
    fileAt(join(layout.sdkConfigDir, "projects", `-root-agent-workspaces-default-sessions-${id}`, file), "{}");
  // Near misses that must survive: a random id outside the sessions folder, a name in it that is
  // no id, an id with "-copy" behind it, and a project folder of another path.
  const kept = [
    fileAt(join(workDir, "报告.md"), "x"),
    fileAt(join(workspace, ".riziro/memory/MEMORY.md"), "x"),
    fileAt(join(workspace, "presets/a.json"), "{}"),
    fileAt(join(workspace, randomUUID(), "a.txt"), "x"),
    fileAt(join(workspace, "sessions/named-by-a-person/a.txt"), "x"),
    fileAt(join(workspace, `sessions/${gone}-copy/a.txt`), "x"),
    fileAt(join(layout.sdkConfigDir, "projects/-home-me-project/x.jsonl"), "{}"),
    ofClaude(living, "a.jsonl"),
    sessions.logPathOf(living),
  ];
  // No log names this blob; the reference stands only in a rewind object of the living session.
  // That has to be enough to keep it.
  const { hash } = writeBlob(layout.blobsDir, "cut off by a rewind that can be undone");
  fileAt(join(layout.agentRewindDir, living, "objects", "a".repeat(64)), [{ _riziroBlobs: [{ hash }] }]);
  kept.push(blobPathForHash(hash, layout.blobsDir));
  const leftOver = [
    fileAt(join(layout.agentSessionsDir, `${gone}-graph.jsonl`), "{}"),
    fileAt(join(layout.agentSessionsDir, `${gone}-pi-harness.jsonl`), "{}"),
    fileAt(join(workspace, "sessions", gone, "a.txt"), "x"),
    fileAt(join(layout.sdkConfigDir, "pi-sessions", gone, "a.jsonl"), "{}"),
    ofClaude(gone, "runtime-session.jsonl"),
    fileAt(join(layout.sdkConfigDir, "file-history/runtime-session/a"), "x"),
  ];
  // An empty project folder goes too, although it belongs to no session. With it, four paths under
  // sdkConfigDir disappear while the category reports 3.
  const empty = join(layout.sdkConfigDir, "projects/-home-me-empty");
  mkdirSync(empty);
  // Referenced by no log and no rewind object, so this is the single orphan among the blobs.
  writeBlob(layout.blobsDir, "nobody names this");
  await startHousekeeping(started);
  // Looks just like the orphaned work folder above but is made after the start, so it is neither
  // counted nor removed.
  const late = fileAt(join(workspace, "sessions", randomUUID(), "a.txt"), "x");

  const overview = await page.call("storage:get-stats");
  expect(orphansIn(overview)).toEqual({ "agent-sessions": 2, workspaces: 1, "sdk-config": 3, "session-blobs": 1 });
  expect(overview.totalBytes).toBeGreaterThan(long.length);

  // The sum of the counts above: 2 + 1 + 3 + 1 = 7.
  expect(await page.call("storage:cleanup", LEFTOVERS)).toMatchObject({ deletedCount: 7, errors: [] });
  // Filtering for the paths that break the rule and expecting an empty list makes a failure name
  // those paths.
  expect([...kept, late].filter((path) => !existsSync(path))).toEqual([]);
  expect([...leftOver, empty].filter(existsSync)).toEqual([]);
  // The long text of the living session must still be readable after the blobs have been cleaned.
  expect(JSON.stringify(await sessions.readMessages(living))).toContain(long);
  expect(orphansIn(await page.call("storage:get-stats"))).toEqual({});
});

test("an older list that has come back costs no session: none is left over, and the next start lists them all", async () => {
  const started = await startTestSessions();
  const { root, layout, sessions, page, newSession } = started;
  await newSession("旧的");
  // A snapshot of the list with just the first session in it; the workspace and the two sessions
  // below come later.
  const older = readFileSync(layout.agentSessionsIndexPath);
  const workspace = await page.call("agent:create-workspace", "新项目");
  const { id } = await newSession("新的", workspace.id);
  sessions.appendMessages(id, [prompt("写报告")]);
  const work = fileAt(join(sessions.prepareFolders(id).workDir, "报告.md"), "x");
  const deleted = await newSession("删掉的");
  sessions.appendMessages(deleted.id, [prompt("不要")]);
  await page.call("agent:delete-session", deleted.id);
  await sessions.resumeWork();
  // The list and its .bak both get the old bytes. If one were left alone, it could still name the
  // newer session and the test would prove nothing.
  for (const ending of ["", ".bak"]) writeFileSync(layout.agentSessionsIndexPath + ending, older);

  await startHousekeeping(started);
  // The log of the newer session is now missing from the list, yet it must not be taken for the
  // rest of a deleted one.
  expect(orphansIn(await page.call("storage:get-stats"))).toEqual({});
  await page.call("storage:cleanup", LEFTOVERS);
  // A log created without messages and a folder that merely has the name of a log: neither may
  // show up as a session after recovery.
  fileAt(join(layout.agentSessionsDir, `${randomUUID()}.jsonl`));
  mkdirSync(join(layout.agentSessionsDir, `${randomUUID()}.jsonl`));
  const next = await startTestSessions(root);
  await next.sessions.recover();
  const listed = await next.page.call("agent:list-sessions");
  // The recovered session is called after its first prompt, since its title "新的" stood only in the
  // newer list. The deleted session does not come back.
  expect(listed.map(({ title }) => title).sort()).toEqual(["写报告", "旧的"]);
  expect([next.sessions.foldersOf(id).workDir, existsSync(work)]).toEqual([dirname(work), true]);
});

test("while a list cannot be read nothing is left over, and nothing goes", async () => {
  const started = await startTestSessions();
  const { layout, page, newSession } = started;
  await newSession();
  // Belongs to no session, so it would count as an orphan if the list were readable. The empty
  // result below therefore comes from the block.
  const log = fileAt(join(layout.agentSessionsDir, `${randomUUID()}.jsonl`), "{}");
  await startHousekeeping(started);
  // All three files get broken JSON, so no copy is left to fall back on. This happens after the
  // start, which shows that the list is read again when a message arrives.
  for (const ending of ["", ".bak", ".tmp"]) writeFileSync(layout.agentSessionsIndexPath + ending, "{");

  const overview = await page.call("storage:get-stats");
  expect(orphansIn(overview)).toEqual({});
  expect(overview.blocked).toContain("索引");
  const { deletedCount, errors } = await page.call("storage:cleanup", LEFTOVERS);
  expect([deletedCount, errors.length]).toEqual([0, LEFTOVERS.categories.length]);
  expect(existsSync(log)).toBe(true);
});

test("while a package is being imported nothing is left over: its sessions are not in the list yet", async () => {
  const started = await startTestSessions();
  const { layout, page } = started;
  const log = fileAt(join(layout.agentSessionsDir, `${randomUUID()}.jsonl`), "{}");
  const text = writeBlob(layout.blobsDir, "named by a log that is still to come").hash;
  // The presence of this file in the imports folder is what marks an import as under way.
  fileAt(join(layout.importsDir, "package/import.json"), "{}");
  await startHousekeeping(started);
  const overview = await page.call("storage:get-stats");
  expect([orphansIn(overview), overview.blocked]).toEqual([{}, expect.stringContaining("正在导入")]);
  expect(await page.call("storage:cleanup", LEFTOVERS)).toMatchObject({ deletedCount: 0 });
  expect([log, blobPathForHash(text, layout.blobsDir)].every(existsSync)).toBe(true);
});

test("conversations go when they have been in the archive for long; the archive and the files of the work stay", async () => {
  const started = await startTestSessions();
  const { layout, sessions, page, beginTurn, newSession } = started;
  const day = 86_400_000;
  // Without archivedDays the session stays unarchived. The work file and the checkpoint are there
  // to show that cleaning conversations leaves them alone.
  const made = async (title: string, archivedDays?: number) => {
    const { id } = await newSession(title);
    sessions.appendMessages(id, [prompt("你好"), answer(`${title}的长文`.repeat(50_000))]);
    fileAt(join(sessions.prepareFolders(id).workDir, "报告.md"), "x");
    fileAt(join(layout.agentCheckpointsDir, id, "turns.json"), "[]");
    const archivedAt = Date.now() - (archivedDays ?? 0) * day;
    if (archivedDays) sessions.updateSession(id, { archived: true, archivedAt, sdkSessionId: id });
    return id;
  };
  const old = await made("很久以前归档", 40);
  const others = [await made("昨天归档", 1), await made("归档了还在跑", 40), await made("没有归档")];
  // This session has been archived for 40 days, so by age it would go; the running turn alone
  // protects it.
  beginTurn(others[1]!);
  await startHousekeeping(started);

  const { archived, categories } = await page.call("storage:get-stats");
  expect(archived).toHaveLength(3);
  expect(categories.find(({ key }) => key === "agent-checkpoints")).toMatchObject({ archivedSessions: 3 });
  const clean = (options: object) => page.call("storage:cleanup", { ...LEFTOVERS, ...options });
  // With a limit of 30 days, the session of 40 days goes, the one of 1 day is too young, the third
  // is running and the fourth is not archived.
  const byAge = { categories: ["agent-sessions", "sdk-config"], orphansOnly: false, archivedBeforeDays: 30 };
  // The conversation, and its long text.
  expect(await clean(byAge)).toMatchObject({ deletedCount: 2, errors: [] });
  // An emptied conversation is not counted a second time.
  expect(await clean(byAge)).toMatchObject({ deletedCount: 0, errors: [] });
  expect(await sessions.readMessages(old)).toEqual([]);
  for (const id of others) expect(JSON.stringify(await sessions.readMessages(id)).length).toBeGreaterThan(150_000);
  // The entry stays in the archive with its title and gains emptiedAt, while the reference to the
  // runtime session is dropped, as the next check shows.
  const shown = (await page.call("agent:list-sessions", true)).find(({ id }) => id === old);
  expect(shown).toMatchObject({ archived: true, title: "很久以前归档", emptiedAt: expect.any(Number) });
  expect(sessions.getSession(old)).not.toHaveProperty("sdkSessionId");
  expect(existsSync(join(sessions.foldersOf(old).workDir, "报告.md"))).toBe(true);

  // The limit of 0 days comes from LEFTOVERS, so yesterday's session qualifies as well as the old
  // one: 2 deleted. The running and the unarchived session keep their checkpoints.
  const checkpoints = { categories: ["agent-checkpoints"], orphansOnly: false, includeArchivedSessions: true };
  expect(await clean(checkpoints)).toMatchObject({ deletedCount: 2 });
  expect(others.map((id) => existsSync(join(layout.agentCheckpointsDir, id)))).toEqual([false, true, true]);
});

test("long texts leave the logs of earlier versions; whoever writes meanwhile loses nothing", async () => {
  const started = await startTestSessions();
  const { layout, sessions, page, beginTurn, newSession } = started;
  const made = async (title: string) => {
    const { id } = await newSession(title);
    const long = `${title}的长文`.repeat(100_000);
    const lines = [prompt("你好"), answer(long), answer(long, "同一篇"), answer("再见")].map((one) =>
      JSON.stringify(one),
    );
    // Written straight to the file, so the long text stays inside the log. The unclosed "damaged"
    // prefix shares a line with the first long answer and makes it unparseable, which leaves one
    // long line per file to rewrite. CRLF and a blank line are in there to be coped with.
    const log = fileAt(sessions.logPathOf(id), `${lines[0]}\r\n\n{"damaged": ${lines.slice(1).join("\n")}\n`);
    return { id, log, before: readFileSync(log, "utf8") };
  };
  const [old, running] = [await made("旧"), await made("忙")];
  // Has no messages, and scannedFiles stays at 2 with it.
  await newSession("没有消息");
  const endTurn = beginTurn(running.id);
  await startHousekeeping(started);

  const found = await page.call("storage:session-compaction-preview");
  expect(found).toMatchObject({ scannedFiles: 2, rewrittenFiles: 2, rewrittenLines: 2, blobCount: 2 });
  // The preview counts blobs but must not write them.
  expect(existsSync(layout.blobsDir)).toBe(false);

  // Compares the messages themselves and leaves out the fields around them.
  const contents = async () =>
    (await sessions.readMessages(old.id)).map((one) => ("message" in one ? one.message : one));
  const before = await contents();
  const done = await page.call("storage:session-compaction-apply");
  expect(done).toMatchObject({ scannedFiles: 2, rewrittenFiles: 1, skippedFiles: 1 });
  // The log held the long text twice. The copy in the damaged line stays and the other moves to a
  // blob, so about half the size remains, well below 0.7.
  expect(statSync(old.log).size).toBeLessThan(Buffer.byteLength(old.before) * 0.7);
  // Comparing to a boolean keeps a failure short; a diff would print texts of megabytes.
  expect(isDeepStrictEqual(await contents(), before)).toBe(true);
  expect(readFileSync(running.log, "utf8") === running.before).toBe(true);
  const [backup] = readdirSync(layout.compactionBackupsDir);
  // The backup has to equal the log from before the rewrite, damaged line and line endings
  // included.
  const saved = readFileSync(join(layout.compactionBackupsDir, backup!, `${old.id}.jsonl`), "utf8");
  expect(saved === old.before).toBe(true);

  // Something is said while the new log is being written.
  endTurn();
  // Not awaited, because the append below has to land while the rewrite is under way.
  const late = page.call("storage:session-compaction-apply");
  // The .compacting file exists just for the time of the rewrite, hence the polling at 1 ms; a
  // longer interval could miss it.
  await vi.waitFor(() => expect(existsSync(`${running.log}.compacting`)).toBe(true), { interval: 1 });
  sessions.appendMessages(running.id, [prompt("等等")]);
  // The log grew after it had been read, so the new version is dropped and the file counts as
  // skipped. Putting it in place would have lost the appended message.
  expect(await late).toMatchObject({ rewrittenFiles: 0, skippedFiles: 1 });
  expect(readFileSync(running.log, "utf8").startsWith(running.before)).toBe(true);
  expect(existsSync(`${running.log}.compacting`)).toBe(false);
});

test("what is temporary goes, but no document that somebody has changed in another program", async () => {
  const started = await startTestSessions();
  await startHousekeeping(started);
  const folder = previewDir(started.layout);
  onTestFinished(() => removeFolder(folder));
  const [seen, changed] = [
    await openableCopy(folder, "看过.docx", Buffer.from("一")),
    await openableCopy(folder, "改过.docx", Buffer.from("二")),
  ];
  // Deleted and written anew, so the path holds other content than the copy that was handed out.
  // Both copies are younger than the start, and cleanup-temp still removes the unchanged one.
  rmSync(changed.filePath);
  fileAt(changed.filePath, "改过的");
  expect(await started.page.call("storage:cleanup-temp")).toMatchObject({ deletedCount: 1, errors: [] });
  expect([seen, changed].map(({ filePath }) => existsSync(filePath))).toEqual([false, true]);
});

test("the clean-up after a start leaves what has been opened since", async () => {
  const started = await startTestSessions();
  const folder = previewDir(started.layout);
  onTestFinished(() => removeFolder(folder));
  const open = async (name: string) => (await openableCopy(folder, name, Buffer.from(name))).filePath;
  const [old, again] = [await open("上次.docx"), await open("又打开.docx")];
  // Sets both folders back to 1970, far before the start, so age alone would condemn them.
  for (const path of [old, again]) utimesSync(dirname(path), 1, 1);
  const housekeeping = await startHousekeeping(started);
  // Opening the same document again after the start is what saves it; without this line it would
  // go like the first.
  await open("又打开.docx");
  const fresh = await open("刚打开.docx");
  await housekeeping.cleanAtStart();
  expect([old, again, fresh].map((path) => existsSync(path))).toEqual([false, true, true]);
});

test("on a full disk cleaning makes room, and what cannot be written stays as it was", async ({ skip }) => {
  const disk = createSmallDisk();
  // Registered before the skip, so the disk is removed even when the test does not run.
  onTestFinished(disk.remove);
  skip(!disk.isMounted, "a limit for the size of files would hit the test runner too");
  const started = await startTestSessions(disk.folder);
  const { layout, sessions, page, newSession } = started;
  const { id: living } = await newSession();
  const log = fileAt(sessions.logPathOf(living), `${JSON.stringify(answer("很长".repeat(100_000)))}\n`);
  const before = readFileSync(log);
  const { id: archived } = await newSession();
  sessions.appendMessages(archived, [answer("旧".repeat(30_000))]);
  // One millisecond after the epoch, so the session is far past the limit of 30 days used below.
  sessions.updateSession(archived, { archived: true, archivedAt: 1, sdkSessionId: "runtime" });
  const leftOver = fileAt(join(layout.agentSessionsDir, `${randomUUID()}-graph.jsonl`), "x".repeat(50_000));
  await startHousekeeping(started);

  // From here on writing fails. Compaction needs room for a new log before it can free any, so it
  // must report the session and leave the old log byte for byte.
  disk.fill(process.pid, 0);
  const compacted = await page.call("storage:session-compaction-apply");
  expect(compacted).toMatchObject({ rewrittenFiles: 0, errors: [{ sessionId: living }] });
  expect(readFileSync(log).equals(before)).toBe(true);

  expect((await page.call("storage:get-stats")).categories.find(({ key }) => key === "agent-sessions")).toMatchObject({
    orphanCount: 1,
  });
  const byAge = { categories: ["agent-sessions"], orphansOnly: false, archivedBeforeDays: 30 };
  // The conversation, and its long text.
  expect(await page.call("storage:cleanup", byAge)).toMatchObject({ deletedCount: 2, errors: [] });
  // Updating the entry needs a write, which works here although the disk was full when cleaning
  // began.
  expect(sessions.getSession(archived)).not.toHaveProperty("sdkSessionId");
  // The cleaning above made room, so the disk is filled again to show that removing orphans also
  // works without any.
  disk.fill(process.pid, 0);
  expect(await page.call("storage:cleanup", LEFTOVERS)).toMatchObject({ deletedCount: 1, errors: [] });
  expect(existsSync(leftOver)).toBe(false);
});
