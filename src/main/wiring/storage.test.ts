import { randomUUID } from "node:crypto";
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { writeBlob } from "@riziro/session-store/blobs";
import type { StorageOverview } from "@riziro/shared/messages";
import { expect, test, vi } from "vitest";
import { createHousekeeping } from "../housekeeping";
import { answer, fileAt, prompt, startTestSessions } from "./test-sessions";

type TestSessions = Awaited<ReturnType<typeof startTestSessions>>;

const LEFTOVERS = {
  categories: ["agent-sessions", "sdk-config", "agent-checkpoints", "workspaces", "session-blobs"],
  orphansOnly: true,
  archivedBeforeDays: 0,
};

/** As at the next start: what was made until now is nobody's work of the moment. */
async function startHousekeeping({ layout, sessions, desktop }: TestSessions) {
  await pause(20);
  const housekeeping = createHousekeeping({
    layout,
    settings: () => ({}) as never,
    isOwnedByCore: () => false,
    archiveConversations: () => 0,
    archiveSessions: sessions.autoArchiveAgentSessions,
    dropStaleAttachedPaths: async () => {},
    existingIds: sessions.idsWithFiles,
    workspaces: sessions.listWorkspaces,
    assertConversationsReadable: () => {},
    isDownloadingInstaller: () => false,
    removeCheckpoints: vi.fn(),
  });
  housekeeping.registerHandlers(desktop.messages);
  await pause(20);
}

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
  const kept = [
    fileAt(join(workDir, "报告.md"), "x"),
    fileAt(join(workspace, ".riziro/memory/MEMORY.md"), "x"),
    fileAt(join(workspace, "presets/a.json"), "{}"),
    fileAt(join(workspace, "my-notes/a.txt"), "x"),
    fileAt(join(workspace, "sessions/named-by-a-person/a.txt"), "x"),
    fileAt(join(layout.sdkConfigDir, "projects/-home-me-project/x.jsonl"), "{}"),
    ofClaude(living, "a.jsonl"),
    sessions.logPathOf(living),
  ];
  const leftOver = [
    fileAt(join(layout.agentSessionsDir, `${gone}.jsonl`), "{}"),
    fileAt(join(layout.agentSessionsDir, `${gone}-graph.jsonl`), "{}"),
    fileAt(join(workspace, "sessions", gone, "a.txt"), "x"),
    fileAt(join(workspace, gone, "a.txt"), "x"),
    fileAt(join(layout.sdkConfigDir, "pi-sessions", gone, "a.jsonl"), "{}"),
    ofClaude(gone, "runtime-session.jsonl"),
    fileAt(join(layout.sdkConfigDir, "file-history/runtime-session/a"), "x"),
  ];
  writeBlob(layout.blobsDir, "nobody names this");
  await startHousekeeping(started);
  const late = fileAt(join(workspace, "sessions", randomUUID(), "a.txt"), "x");

  const overview = await page.call("storage:get-stats");
  expect(orphansIn(overview)).toEqual({ "agent-sessions": 2, workspaces: 2, "sdk-config": 3, "session-blobs": 1 });
  expect(overview.totalBytes).toBeGreaterThan(long.length);

  expect(await page.call("storage:cleanup", LEFTOVERS)).toMatchObject({ deletedCount: 8, errors: [] });
  expect([...kept, late].filter((path) => !existsSync(path))).toEqual([]);
  expect(leftOver.filter(existsSync)).toEqual([]);
  expect(JSON.stringify(await sessions.readMessages(living))).toContain(long);
  expect(orphansIn(await page.call("storage:get-stats"))).toEqual({});
});

test("while a list cannot be read nothing is left over, and nothing goes", async () => {
  const started = await startTestSessions();
  const { layout, page, newSession } = started;
  await newSession();
  const log = fileAt(join(layout.agentSessionsDir, `${randomUUID()}.jsonl`), "{}");
  await startHousekeeping(started);
  for (const ending of ["", ".bak", ".tmp"]) writeFileSync(layout.agentSessionsIndexPath + ending, "{");

  const overview = await page.call("storage:get-stats");
  expect(orphansIn(overview)).toEqual({});
  expect(overview.blocked).toContain("索引");
  const { deletedCount, errors } = await page.call("storage:cleanup", LEFTOVERS);
  expect([deletedCount, errors.length]).toEqual([0, LEFTOVERS.categories.length]);
  expect(existsSync(log)).toBe(true);
});
