/** What no real runtime can be made to do on order: the disk fails in the middle of a fork, a model never ends. */
import { existsSync, mkdtempSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { createSmallDisk } from "../../../tools/torture/small-disk";
import { createRuntimes } from "../agents/runtimes";
import type { SessionPatch } from "../workplace/sessions";
import { createForks, createRuntimeMemories, type ForksPorts } from "../way-back/forks";
import { answer, fileAt, prompt, startTestSessions } from "./test-sessions";

/**
 * Gives each test a session on the "pi" runtime with one question and one answer, whose id "reply"
 * serves as the point to fork at. The fork handlers are registered over the same sessions that the
 * test looks at.
 */
async function start(root?: string) {
  const host = await startTestSessions(root);
  const { layout, sessions, desktop } = host;
  const { id } = sessions.createSession({ agentRuntime: "pi", workspaceId: (await host.defaultWorkspace()).id });
  sessions.appendMessages(id, [prompt("问"), answer("答", "reply")]);
  // Passes each call on to the real function until a test replaces one, so that a single write can
  // be made to fail.
  const updateSession = vi.fn(sessions.updateSession);
  // Never settles: a handoff that waits for the model gets no answer and has to end by its own
  // time limit.
  const runAgentHeadless = vi.fn(() => new Promise<void>(() => {}));
  // Only the ports that these tests reach are filled in; the cast below hides the rest from the
  // type checker, so a new use of another port fails at run time.
  const ports: Partial<ForksPorts> = {
    layout,
    sessions: { ...sessions, updateSession },
    memories: createRuntimeMemories(createRuntimes({ productVersion: "1.2.3", extractText: async () => "" })),
    historyRewritten() {},
    runs: { runAgentHeadless },
  };
  createForks(ports as ForksPorts).registerHandlers(desktop.messages);
  return { ...host, id, updateSession, runAgentHeadless };
}

test("a fork that fails leaves nothing, and one that stands has the work of its source but not its log of errors", async () => {
  const { id, page, layout, sessions, updateSession } = await start();
  const { storageDir, errorsLogPath, stateDirectories } = sessions.foldersOf(id);
  const entries = [
    { type: "session", id: "pi" },
    { type: "message", id: "one", message: { role: "assistant", streamUuid: "reply" } },
  ];
  // A transcript as the runtime keeps it, one JSON entry to a line. Its streamUuid "reply" is the
  // id of the answer in the session, which ties the two histories together at the fork point.
  fileAt(join(stateDirectories.session, "1_pi.jsonl"), entries.map((one) => `${JSON.stringify(one)}\n`).join(""));
  sessions.updateSession(id, { sdkSessionId: "pi" });
  const files = [fileAt(join(storageDir, "work.txt")), fileAt(errorsLogPath)];
  const places = [layout.agentSessionsDir, dirname(storageDir), dirname(stateDirectories.session)];
  // Lists the parents of the places where a session keeps its things, so a folder left by a failed
  // fork shows up as an extra name.
  const onDisk = () => places.map((place) => readdirSync(place));
  const before = onDisk();
  const fork = () => page.call("agent:fork-session", { sessionId: id, upToMessageUuid: "reply" });

  // Fails just the next update, which falls in the middle of the fork; the calls after it reach
  // the real function again.
  updateSession.mockImplementationOnce(() => {
    throw new Error("磁盘已满");
  });
  await expect(fork()).rejects.toThrow("磁盘已满");
  // Matching an array also compares its length, so a half-made fork in the list would fail here.
  expect(sessions.listSessions(true)).toMatchObject([{ id }]);
  // The folders are compared only after this, so that whatever cleaning up it still does is
  // counted.
  await sessions.resumeWork();
  expect(onDisk()).toEqual(before);

  const { id: forkId, permissionMode } = await fork();
  expect(permissionMode).toBe(sessions.getSession(id)!.permissionMode);
  // Changed in the source between two forks, so the second one shows that the mode is taken from
  // the source at the time of the fork.
  sessions.updateSession(id, { permissionMode: "plan", permissionModeSource: "user" });
  expect(await fork()).toMatchObject({ permissionMode: "plan", permissionModeSource: "user" });
  // Swapping the id in a path gives the same file in the fork: work.txt is there (true), the log
  // of errors is not (false).
  expect(files.map((path) => existsSync(path.replace(id, forkId)))).toEqual([true, false]);
});

test("a fork that has begun is finished at the quit, and another one does not begin", async () => {
  const { id, page, sessions } = await start();
  const fork = () => page.call("agent:fork-session", { sessionId: id, upToMessageUuid: "reply" });
  const begun = fork();
  // The quit must fall while the fork is at work, so the test waits until the session is seen to
  // be in use, looking as often as it can.
  await vi.waitUntil(() => sessions.locks.otherWorkIn(id), { interval: 0 });
  await sessions.locks.close();
  // The fork was begun before the close, so it still resolves and its session is in the list.
  expect(sessions.listSessions()).toContainEqual(expect.objectContaining({ id: (await begun).id }));
  await expect(fork()).rejects.toThrow("正在退出");
});

test("on a full disk nothing goes on with half of its files", async ({ skip }) => {
  const disk = createSmallDisk();
  onTestFinished(disk.remove);
  skip(!disk.isMounted, "a limit for the size of files would hit the test runner too");
  const { id, page, sessions } = await start(disk.folder);
  // 3 << 20 bytes are 3 MiB, three times the 1 << 20 handed to fill below, so a copy of the photo
  // does not fit on the disk.
  writeFileSync(join(sessions.foldersOf(id).workDir, "photo.raw"), Buffer.alloc(3 << 20, "x"));
  disk.fill(process.pid, 1 << 20);
  await expect(page.call("agent:create-successor-session", id)).rejects.toThrow("磁盘空间不足");
  await expect(page.call("agent:fork-session", { sessionId: id, upToMessageUuid: "reply" })).rejects.toThrow(
    "磁盘空间不足",
  );
  // Neither the refused successor nor the refused fork has left a session in the list.
  expect(sessions.listSessions(true)).toMatchObject([{ id }]);
});

test.runIf(process.platform === "linux")(
  "a fork is bound to its own files, also behind a link, under names from old archives, and of a child's parent",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "riziro-linked-"));
    onTestFinished(() => removeFolder(folder));
    const [real, root] = [join(folder, "disk", "root"), join(folder, "root")];
    // Written first, so that the real root exists before the link to it is used.
    fileAt(join(real, "keep"));
    symlinkSync(real, root);
    const { id, page, sessions } = await start(root);
    const { workDir } = sessions.foldersOf(id);
    // Names the file by the real folder and not by the link the app was started with. A root of
    // "/t/root" becomes "/t/disk/root" here, so a plain search for the session's known folder
    // would miss it.
    const realPath = join(workDir.replace(root, real), "报告.md");
    symlinkSync(realPath, join(workDir, "latest"));
    // Built from bytes because 0xb1 0xa8 is not valid UTF-8, and a name made from a string could
    // not hold it.
    const gbkName = Buffer.concat([Buffer.from(workDir), Buffer.from("/"), Buffer.from([0xb1, 0xa8])]);
    writeFileSync(gbkName, "旧");
    sessions.appendMessages(id, [answer(`写到了 ${realPath}`, "written")]);

    const child = sessions.createSession({ workspaceId: sessions.getSession(id)!.workspaceId!, agentRuntime: "pi" });
    // The cast lets a field through that the type of a patch does not offer.
    sessions.updateSession(child.id, { parentSessionId: id } as object);
    const fork = await page.call("agent:fork-session", { sessionId: id, upToMessageUuid: "written" });
    // The child has written nothing itself, yet its successor must hold the same two files that
    // were put into the parent's folder.
    const successor = await page.call("agent:create-successor-session", child.id);
    for (const one of [fork, successor]) {
      const own = sessions.foldersOf(one.id).workDir;
      // Read as buffers, since decoding the names to strings would lose the very bytes that are
      // compared.
      expect(readdirSync(own, "buffer").some((name) => name.equals(Buffer.from([0xb1, 0xa8])))).toBe(true);
      expect(readlinkSync(join(own, "latest"))).toContain(one.id);
    }
    // Covers the text of the answer too: the path written in it must no longer name the source
    // session.
    expect(JSON.stringify(await sessions.readMessages(fork.id))).not.toContain(id);
  },
);

test("a model that is too slow does not hold up a handoff", async () => {
  const { id, page, runAgentHeadless } = await start();
  // Only these two are replaced, so the file work that the handoff awaits goes on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const handoff = page.call("agent:create-handoff-session", { sessionId: id });
  // The model has to be asked first; run any earlier, the pending timers might not yet include the
  // limit on its answer.
  await vi.waitUntil(() => runAgentHeadless.mock.calls.length > 0);
  vi.runOnlyPendingTimers();
  const { handoffSource, handoffPath } = (await handoff)!;
  // With no answer from the model, the summary is drawn from the transcript instead.
  expect(handoffSource).toBe("transcript");
  // [^]* also runs across line breaks; the question has to stand before the answer.
  expect(readFileSync(handoffPath, "utf8")).toMatch(/转录自动摘要（兜底）[^]*问[^]*答/);
});

test("work that is begun anew in another session finds its files, folders and rules, and no past", async () => {
  const { id, page, sessions, newSession } = await start();
  fileAt(join(sessions.foldersOf(id).workDir, "report.py"), "print(1)");
  const chosen: SessionPatch = {
    permissionMode: "plan",
    attachedDirectories: ["/data"],
    agentEffort: "high",
    pptCapabilityActive: true,
  };
  sessions.updateSession(id, chosen);
  const successor = await page.call("agent:create-successor-session", id);
  // Only the chosen fields and the runtime are compared, so other fields of the successor are free
  // to differ.
  expect(sessions.getSession(successor.id)).toMatchObject({ ...chosen, agentRuntime: "pi" });
  expect(readFileSync(join(sessions.foldersOf(successor.id).workDir, "report.py"), "utf8")).toBe("print(1)");
  expect(await sessions.readMessages(successor.id)).toEqual([]);

  // In a project too, what was sent to a session lies in a folder of its own.
  const project = mkdtempSync(join(tmpdir(), "riziro-project-"));
  onTestFinished(() => removeFolder(project));
  const { workspace } = await page.call("agent:open-project-workspace", { rootPath: project });
  const { id: inProject } = await newSession("", workspace.id);
  fileAt(join(sessions.foldersOf(inProject).storageDir, "报告.docx"), "sent");
  const next = await page.call("agent:create-successor-session", inProject);
  expect(readFileSync(join(sessions.foldersOf(next.id).storageDir, "报告.docx"), "utf8")).toBe("sent");
});
