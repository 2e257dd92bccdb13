/** What one computer has packed is there on another one, and a package of somebody else's takes nothing over. */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openPackageFile } from "../backup/export/package-file";
import { createExportProgress } from "../backup/export/progress";
import { startAgentHost, until, type AgentHost } from "./test-agent-host";

const COMPONENTS = ["sessions", "skills", "mcp", "channels", "chattools"] as const;

async function start(runtime: "pi" | "claude" = "pi"): Promise<AgentHost> {
  const host = await startAgentHost(runtime);
  onTestFinished(() => host.end());
  return host;
}

async function exported(host: AgentHost, name: string, options: object = {}) {
  const path = join(host.layout.configDir, "..", name);
  host.desktop.dialogs.answerNext("saveFile", path);
  const outputPath = (await host.page.call("migration:saveFileDialog", "personal"))!;
  const result = await host.page.call("migration:exportV2", {
    mode: "personal",
    components: [...COMPONENTS],
    outputPath,
    taskId: "task",
    ...options,
  });
  return { path, result };
}

async function opened(host: AgentHost, path: string, passphrase?: string) {
  host.desktop.dialogs.answerNext("openFiles", [path]);
  await host.page.call("migration:openFileDialog");
  return host.page.call("migration:parseImportFile", path, passphrase);
}

async function imported(host: AgentHost, path: string, passphrase?: string) {
  const { tempDir, manifest } = await opened(host, path, passphrase);
  return host.page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {} });
}

test("a person's work goes on on another computer", { timeout: 240_000 }, async () => {
  const old = await start();
  await old.turn("记住这个词：蓝鲸");
  writeFileSync(join(old.cwd, "报告.md"), "# 结论");
  const files = join(old.layout.agentWorkspacesDir, "default", "workspace-files");
  mkdirSync(files, { recursive: true });
  writeFileSync(join(files, "会议 10:30.txt"), "议程");
  writeFileSync(join(files, "run.sh"), "#!/bin/sh\n", { mode: 0o755 });
  await old.page.call("planning:create-todo", { title: "写周报" });
  const side = await old.page.call("agent:create-workspace", "客户 A");

  const { path, result } = await exported(old, "mine.riziro-backup", { passphrase: "correct horse" });
  expect(result).toMatchObject({ success: true, encrypted: true });
  expect(readFileSync(path).includes("蓝鲸")).toBe(false);

  const next = await start();
  await expect(opened(next, path)).rejects.toThrow("该备份已加密，请输入口令");
  await expect(opened(next, path, "wrong horse")).rejects.toThrow("口令不正确");
  const outcome = await imported(next, path, "correct horse");
  expect(outcome).toMatchObject({ success: true });

  const sessions = await next.page.call("agent:list-sessions");
  expect(sessions.map(({ id }) => id)).toContain(old.sessionId);
  const log = await next.page.call("agent:get-sdk-messages", old.sessionId, { tail: 200 });
  expect(JSON.stringify(log)).toContain("蓝鲸");
  const cwd = join(next.layout.agentWorkspacesDir, "default", "sessions", old.sessionId);
  expect(readFileSync(join(cwd, "报告.md"), "utf8")).toBe("# 结论");
  const here = join(next.layout.agentWorkspacesDir, "default", "workspace-files");
  expect(readdirSync(here).sort()).toEqual(["run.sh", "会议 10:30.txt"]);
  expect(await next.page.call("planning:list-todos")).toMatchObject([{ title: "写周报" }]);
  const workspaces = await next.page.call("agent:list-workspaces");
  expect(workspaces).toContainEqual(expect.objectContaining({ id: side.id, name: "客户 A" }));

  // The agent still knows what was said, and works with the keys that came along.
  const channel = (await next.page.call("channel:list")).find(({ id }) => id === old.channelId)!;
  expect(channel.hasApiKey).toBe(true);
  const before = old.provider.requests.length;
  await next.page.call("agent:send-message", {
    sessionId: old.sessionId,
    userMessage: "是哪个词？",
    channelId: old.channelId,
    modelId: "riziro-small",
    uuid: crypto.randomUUID(),
  });
  await until(() => old.provider.requests.slice(before).some(({ body }) => JSON.stringify(body).includes("是哪个词")));
  const asked = old.provider.requests.slice(before).map(({ body }) => JSON.stringify(body));
  expect(asked.find((body) => body.includes("是哪个词"))).toContain("蓝鲸");

  const state = async () => [
    await next.page.call("agent:list-sessions"),
    await next.page.call("planning:list-todos"),
    await next.page.call("agent:list-workspaces"),
  ];
  await until(() => next.page.received("agent:stream:complete").length > 0);
  const settled = await state();
  await imported(next, path, "correct horse");
  expect(await state()).toEqual(settled);
  expect(existsSync(next.layout.importsDir) && readdirSync(next.layout.importsDir)).toEqual([]);
});

test("what others have packed changes no settings", { timeout: 60_000 }, async () => {
  const host = await start();
  const path = join(host.layout.configDir, "..", "theirs.riziro-share");
  const { signal } = new AbortController();
  const progress = createExportProgress(() => {});
  const file = await openPackageFile({ outputPath: path, passphrase: undefined, signal, progress });
  await file.addJson({ agentMaxTurns: 3 }, "auth/settings.json");
  await file.finish({ mode: "share", version: "3.0", components: [], exportedAt: 1, workspaces: [] });
  expect(await imported(host, path)).toEqual({ success: true });
  expect((await host.page.call("settings:get")).agentMaxTurns).not.toBe(3);
});
