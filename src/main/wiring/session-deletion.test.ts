/*
 * Checks that deleting a session removes what belongs to it and spares what belongs to others,
 * also when the work is cut off or fails. The page's call takes the session off the list, and the
 * files go in later work, so tests wait for resumeWork, or for recover after a second start on the
 * same root, before they look at the disk. Hooks that throw or never settle stand for runtimes
 * that will not stop and for a program that ends too early.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { join, sep } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { knowsLinks } from "../../../tools/testing/wine";
import { answer, fileAt, prompt, startTestSessions, toolResult } from "./test-sessions";

test("a session goes with its delegated children and all their files, and nothing brings it back", async () => {
  const { root, page, layout, sessions, onRelease, newSession, pushed } = await startTestSessions();
  const [parent, child, fork] = [(await newSession("父")).id, (await newSession("子")).id, (await newSession()).id];
  sessions.updateSession(parent, { sdkSessionId: "sdk" });
  // The delegation id is what makes this one go along: the fork below names the same parent
  // without it and must survive.
  sessions.updateSession(child, { parentSessionId: parent, sourceDelegationId: "task" });
  sessions.updateSession(fork, { parentSessionId: parent });
  for (const sessionId of [parent, child, fork]) {
    sessions.appendMessages(sessionId, [prompt("问")]);
    fileAt(join(sessions.prepareFolders(sessionId).stateDirectories.session, "pi.jsonl"));
    await page.call("agent:save-files-to-session", { sessionId, files: [{ filename: "a.txt", data: "" }] });
  }
  // The first three belong to the runtime's id "sdk" and must go; the last lies in another project
  // under another id and must stay.
  for (const name of [
    "file-history/sdk/1",
    "projects/own/sdk.jsonl",
    "projects/own/sdk/agent.jsonl",
    "projects/else/other.jsonl",
  ]) {
    fileAt(join(layout.sdkConfigDir, name));
  }
  // The hook writes to the session while it is being released and then fails. Neither the late
  // lines nor the error may keep the deletion from finishing.
  onRelease(async (id) => {
    sessions.appendMessages(id, [answer("最后的话")]);
    sessions.updateSession(id, { stoppedByUser: true });
    throw new Error("停不下来");
  });

  // Pushes from the setup are counted here and cut off below, so the list starts with the deletion
  // itself.
  const before = pushed().length;
  const receipt = await page.call("agent:delete-session", parent);
  // Asked before resumeWork, so the sessions are off the list while their files may still be
  // there. The fork alone is left.
  expect(await page.call("agent:list-sessions")).toMatchObject([{ id: fork }]);
  await sessions.resumeWork();
  expect(pushed().slice(before)).toMatchObject([
    { operation: "delete", sessionId: parent },
    { operation: "delete", sessionId: child },
    { ...receipt, status: "pending", title: "父" },
    { ...receipt, status: "completed" },
  ]);
  const deleted = vi
    .mocked(console.info)
    .mock.calls.map(String)
    .filter((line) => line.includes("已删除会话"));
  // The child is finished before its parent.
  expect(deleted).toEqual([expect.stringContaining(child), expect.stringContaining(parent)]);

  // Late writes come from two sides, a queue in this program and a second start that appends to
  // the same root. Neither may create the files anew.
  sessions.enqueueMessages(parent, [answer("迟到")]);
  (await startTestSessions(root)).sessions.appendMessages(child, [answer("更迟")]);
  const left = readdirSync(root, { recursive: true, encoding: "utf8" }).map((path) => path.replaceAll(sep, "/"));
  expect(left.filter((path) => [parent, child, "own", "history/sdk"].some((name) => path.includes(name)))).toEqual([]);
  // An empty result above would also come from a deletion that took everything, so the fork's log
  // and the other project's file are looked for by name.
  expect(left).toEqual(
    expect.arrayContaining([`agent-sessions/${fork}.jsonl`, "sdk-config/projects/else/other.jsonl"]),
  );
});

// These ids climb when joined to a folder: "file-history" with ".." is the config folder itself,
// and "../projects" is the folder with everybody's transcripts.
test.each(["..", "../..", ".", "../projects"])(
  "the runtime's id %s removes nothing of anybody else",
  async (sdkSessionId) => {
    const { root, page, layout, sessions, newSession } = await startTestSessions();
    const { id } = await newSession();
    const others = ["file-history/other/1", "projects/a/other.jsonl"].map((name) =>
      fileAt(join(layout.sdkConfigDir, name)),
    );
    const outside = fileAt(join(root, "outside", "work.txt"));
    // piSessionFile points outside the session's folders, so a deletion that trusted the record
    // would take somebody's work.
    sessions.updateSession(id, { sdkSessionId, piSessionFile: outside });
    const { storageDir } = sessions.foldersOf(id);
    // The storage folder becomes a link to the outside folder. Preparing folders refuses it, while
    // the deletion must remove the link and not what lies behind it.
    if (knowsLinks) {
      rmSync(storageDir, { recursive: true });
      symlinkSync(join(root, "outside"), storageDir);
      expect(() => sessions.prepareFolders(id)).toThrow("符号链接");
    }

    await page.call("agent:delete-session", id);
    await sessions.resumeWork();
    // existsSync follows links, so false for storageDir while the outside file is still there
    // shows that the link itself went.
    expect([...others, outside, storageDir].map(existsSync)).toEqual([true, true, true, false]);
  },
);

test("a deletion that the end of the program cut off is finished at the next start", async () => {
  const first = await startTestSessions();
  const { id } = await first.newSession();
  const { storageDir } = first.sessions.foldersOf(id);
  // A release that never settles holds the deletion open, as if the program had ended in the
  // middle.
  first.onRelease(() => new Promise(() => {}));
  await first.page.call("agent:delete-session", id);

  const { page, sessions } = await startTestSessions(first.root);
  // The deletion was recorded before the cut: the new start does not list the session, although
  // its folder stays until recover runs.
  expect([await page.call("agent:list-sessions"), existsSync(storageDir)]).toEqual([[], true]);
  await sessions.recover();
  expect(existsSync(storageDir)).toBe(false);
});

test("what a runtime has filed elsewhere goes at the next start, also when the records had gone before the end", async () => {
  const first = await startTestSessions();
  const ids = [(await first.newSession()).id, (await first.newSession()).id];
  const transcripts = ids.map((id) => {
    first.sessions.updateSession(id, { sdkSessionId: `sdk-${id}` });
    return fileAt(join(first.layout.sdkConfigDir, `projects/own/sdk-${id}.jsonl`));
  });
  // This step never ends, so the first program stays stuck inside the deletion. The second start
  // does not register it and can finish.
  const remove = vi.fn(() => new Promise<void>(() => {}));
  first.sessions.addSessionData({ kind: "很慢的", onMove: "stays", onFork: "nothing", comesFrom: "the log", remove });
  await Promise.all(ids.map((id) => first.page.call("agent:delete-session", id)));
  // Waits until the deletion has reached the stuck step, for a restart before that would test an
  // earlier cut.
  await vi.waitUntil(() => remove.mock.calls.length > 0);

  await (await startTestSessions(first.root)).sessions.recover();
  expect(transcripts.filter(existsSync)).toEqual([]);
});

test("a session that will not go is shown again with all it has, and stays", async () => {
  const { root, page, layout, sessions, newSession, pushed } = await startTestSessions();
  const { id } = await newSession();
  sessions.appendMessages(id, [prompt("问")]);
  // A folder with something in it, at the path of the index's temporary file, makes writing the
  // index fail.
  const obstacle = `${layout.agentSessionsIndexPath}.tmp`;
  mkdirSync(join(obstacle, "in the way"), { recursive: true });
  await page.call("agent:delete-session", id);
  await sessions.resumeWork();
  expect(pushed().slice(-2)).toMatchObject([
    { status: "failed", error: expect.stringContaining("写入 Agent 会话索引失败：") as string },
    { session: { id } },
  ]);

  // With the obstacle gone, nothing but the record of deletions could still remove the session. It
  // is torn, and recover must not take that as leave to delete.
  rmSync(obstacle, { recursive: true });
  fileAt(layout.agentSessionDeletionsPath, "{ torn");
  const next = await startTestSessions(root);
  await next.sessions.recover();
  expect((await next.page.call("agent:get-sdk-messages", id, { turns: 1 })).messages).toEqual([prompt("问")]);
});

test("sessions that go together take the long texts along that nobody else names", async () => {
  const { page, layout, sessions, newSession } = await startTestSessions();
  const ids = [(await newSession()).id, (await newSession()).id, (await newSession()).id] as const;
  const long = (sign: string) => toolResult(sign.repeat(400_000), sign);
  // Seven mentions of four texts: one named by the first session alone, one by the first two, one
  // by all three and one by the third alone.
  const texts = [
    ["各自的", "两者的", "三者的"],
    ["两者的", "三者的"],
    ["三者的", "留下的"],
  ];
  for (const [place, id] of ids.entries()) sessions.appendMessages(id, texts[place]!.map(long));
  // A sign is three characters long, so the start of a stored file tells which text it is.
  const kept = () =>
    readdirSync(layout.blobsDir, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8").slice(0, 3));
  // Four files for seven mentions: equal texts are stored once, which is why a deletion must ask
  // who else names them.
  expect(kept().toSorted()).toEqual(["三者的", "两者的", "各自的", "留下的"].toSorted());
  await setTimeout(50); // a text that was stored just now may belong to a line that nobody has seen yet

  // Both go at once: the text they share is named by nobody else and must go, although each of
  // them still had it when the deletion began.
  await Promise.all([page.call("agent:delete-session", ids[0]), page.call("agent:delete-session", ids[1])]);
  await sessions.resumeWork();
  expect(kept().toSorted()).toEqual(["三者的", "留下的"].toSorted());
});
