/** What no real runtime can be made to do on order: the disk fails in the middle of a fork, a model never ends. */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createForks, type ForksPorts } from "../forks";
import { answer, fileAt, prompt, startTestSessions } from "./test-sessions";

async function start() {
  const host = await startTestSessions();
  const { layout, sessions, desktop } = host;
  const { id } = sessions.createSession({ agentRuntime: "pi", workspaceId: (await host.defaultWorkspace()).id });
  sessions.appendMessages(id, [prompt("问"), answer("答", "reply")]);
  const updateSession = vi.fn(sessions.updateSession);
  const runAgentHeadless = vi.fn(() => new Promise<void>(() => {}));
  const ports: Partial<ForksPorts> = {
    layout,
    sessions: { ...sessions, updateSession },
    historyRewritten() {},
    runs: { ...host.runs, runAgentHeadless },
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
  fileAt(join(stateDirectories.piSession, "1_pi.jsonl"), entries.map((one) => `${JSON.stringify(one)}\n`).join(""));
  sessions.updateSession(id, { sdkSessionId: "pi" });
  const files = [fileAt(join(storageDir, "work.txt")), fileAt(errorsLogPath)];
  const places = [layout.agentSessionsDir, dirname(storageDir), dirname(stateDirectories.piSession)];
  const onDisk = () => places.map((place) => readdirSync(place));
  const before = onDisk();
  const fork = () => page.call("agent:fork-session", { sessionId: id, upToMessageUuid: "reply" });

  updateSession.mockImplementationOnce(() => {
    throw new Error("磁盘已满");
  });
  await expect(fork()).rejects.toThrow("磁盘已满");
  expect(sessions.listSessions(true)).toMatchObject([{ id }]);
  await sessions.resumeWork();
  expect(onDisk()).toEqual(before);

  const { id: forkId } = await fork();
  expect(files.map((path) => existsSync(path.replace(id, forkId)))).toEqual([true, false]);
});

test("a model that is too slow does not hold up a handoff", async () => {
  const { id, page, runAgentHeadless } = await start();
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const handoff = page.call("agent:create-handoff-session", { sessionId: id });
  await vi.waitUntil(() => runAgentHeadless.mock.calls.length > 0);
  vi.runOnlyPendingTimers();
  const { handoffSource, handoffPath } = await handoff;
  expect(handoffSource).toBe("transcript");
  expect(readFileSync(handoffPath, "utf8")).toMatch(/转录自动摘要（兜底）[^]*问[^]*答/);
});

test("work that is begun anew in another session finds its files, folders and rules, and no past", async () => {
  const { id, page, sessions } = await start();
  fileAt(join(sessions.foldersOf(id).workDir, "report.py"), "print(1)");
  const chosen = { permissionMode: "plan", attachedDirectories: ["/data"], agentEffort: "high" } as const;
  sessions.updateSession(id, { ...chosen, attachedDirectories: [...chosen.attachedDirectories] });
  const successor = await page.call("agent:create-successor-session", id);
  expect(successor).toMatchObject({ ...chosen, agentRuntime: "pi" });
  expect(readFileSync(join(sessions.foldersOf(successor.id).workDir, "report.py"), "utf8")).toBe("print(1)");
  expect(await sessions.readMessages(successor.id)).toEqual([]);
});
