/** What one computer has packed is there on another one, and a package of somebody else's takes nothing over. */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { open, type FileHandle } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { createZipWriter, openArchiveFile } from "@riziro/storage/archives";
import { strFromU8, unzipSync } from "fflate";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { openPackageFile } from "../application/backup/export/package-file";
import { createExportProgress } from "../application/backup/export/progress";
import { COMPONENTS, exported, imported, opened } from "./carry";
import { endsHeardBy, rewind, startAgentHost, until, type AgentHost, type AgentHostOptions } from "./test-agent-host";

beforeEach(({ skip }) => skip(Boolean(process.env.ON_CORE), "while a Core has the data, nothing is packed here"));

async function start(runtime: "pi" | "claude" = "pi", options: AgentHostOptions = {}): Promise<AgentHost> {
  const host = await startAgentHost(runtime, options);
  onTestFinished(() => host.end());
  return host;
}

async function packageOf(entries: Record<string, unknown>, path: string): Promise<string> {
  const file = await openArchiveFile(path);
  const writer = createZipWriter(file);
  for (const [entry, value] of Object.entries(entries)) {
    await writer.addBytes(typeof value === "string" ? value : JSON.stringify(value), entry);
  }
  await writer.end();
  await file.finish();
  return path;
}

/** A turn in the session that has come from the other computer. */
async function goOn({ page }: AgentHost, { sessionId, channelId }: AgentHost, userMessage: string): Promise<void> {
  const before = endsHeardBy(page).length;
  const uuid = crypto.randomUUID();
  await page.call("agent:send-message", { sessionId, userMessage, channelId, modelId: "riziro-small", uuid });
  await until(() => endsHeardBy(page).length > before);
}

/** Windows takes no colon in a name. */
const meeting = process.platform === "win32" ? "会议.txt" : "会议 10:30.txt";

function contentsOf(path: string) {
  const entries = unzipSync(readFileSync(path));
  return {
    names: Object.keys(entries).join("\n"),
    all: Object.values(entries)
      .map((bytes) => strFromU8(bytes))
      .join("\n"),
  };
}

test.each(["pi", "claude"] as const)("work with %s goes on on another computer", async (runtime) => {
  const old = await start(runtime);
  await old.turn("记住这个词：蓝鲸");
  writeFileSync(join(old.cwd, "报告.md"), "# 结论");
  mkdirSync(join(old.cwd, "草稿"));
  for (const name of ["草稿/报告 v1.md", "清单.md"]) writeFileSync(join(old.cwd, name), "一");
  const files = join(old.layout.agentWorkspacesDir, "default", "workspace-files");
  mkdirSync(files, { recursive: true });
  writeFileSync(join(files, meeting), "议程");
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
  expect(readdirSync(here).sort()).toEqual(["run.sh", meeting]);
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
  await until(() => endsHeardBy(next.page).length > 0);
  const settled = await state();
  await imported(next, path, "correct horse");
  expect(await state()).toEqual(settled);
  expect(existsSync(next.layout.importsDir) && readdirSync(next.layout.importsDir)).toEqual([]);

  // The files have gone on here: one was renamed, and another one changed.
  renameSync(join(cwd, "草稿/报告 v1.md"), join(cwd, "报告 v2.md"));
  writeFileSync(join(cwd, "清单.md"), "三");
  expect(await imported(next, path, "correct horse")).toEqual({ success: true });
  expect(readdirSync(join(cwd, "草稿"))).toEqual([]);

  // Nothing more was said there, but a file is other now, and one is new.
  for (const name of ["报告.md", "附录.md"]) {
    writeFileSync(join(old.cwd, name), "# 新的结论");
    utimesSync(join(old.cwd, name), new Date(), new Date(Date.now() + 10_000));
  }
  const later = await imported(next, (await exported(old, "later.riziro-backup")).path);
  expect(later).toEqual({ success: true, restored: ["Agent 会话"], hasReplaced: true });
  expect(["报告.md", "附录.md"].map((name) => readFileSync(join(cwd, name), "utf8"))).toEqual(
    Array(2).fill("# 新的结论"),
  );
  expect(existsSync(join(cwd, "草稿/报告 v1.md"))).toBe(false);
});

test("a session's new files come along whatever their date, and what was deleted on either computer stays away", async () => {
  const [office, home] = [await start(), await start()];
  let packages = 0;
  const bring = async (from: typeof office, to: typeof home) =>
    imported(to, (await exported(from, `${packages++}.riziro-backup`)).path);
  const write = (folder: string, name: string, text: string, date = new Date()) => {
    writeFileSync(join(folder, name), text);
    utimesSync(join(folder, name), date, date);
  };
  const filesIn = (folder: string) => readdirSync(folder).filter((name) => name.endsWith(".md"));
  const longAgo = new Date(2020, 1);
  await office.turn("蓝鲸");
  for (const name of ["清单.md", "旧稿.md", "草图.md"]) write(office.cwd, name, "一");
  await bring(office, home);
  const cwd = join(home.layout.agentWorkspacesDir, "default", "sessions", office.sessionId);

  rmSync(join(cwd, "旧稿.md"));
  write(cwd, "清单.md", "家里的");
  rmSync(join(office.cwd, "草图.md"));
  write(office.cwd, "清单.md", "办公室的", longAgo);
  write(office.cwd, "附录.md", "抄来的", longAgo);
  expect((await bring(office, home)).warnings).toEqual([expect.stringContaining("清单.md")]);
  expect(filesIn(cwd).sort()).toEqual(["清单.md", "草图.md", "附录.md"].sort());
  expect(await bring(office, home)).toEqual({ success: true });

  write(cwd, "照片.md", "抄来的", longAgo);
  await bring(home, office);
  expect(filesIn(office.cwd).sort()).toEqual(["清单.md", "旧稿.md", "附录.md", "照片.md"].sort());

  // An older copy has taken the place of a file that is unchanged there.
  write(office.cwd, "清单.md", "换过的", longAgo);
  expect(await bring(home, office)).toEqual({ success: true });
  expect(readFileSync(join(office.cwd, "清单.md"), "utf8")).toBe("换过的");

  renameSync(join(office.cwd, "照片.md"), join(office.cwd, "照片 v2.md"));
  await goOn(home, office, "在家接着说");
  await bring(home, office);
  expect(JSON.stringify(await office.log())).toContain("在家接着说");
  expect(filesIn(office.cwd).sort()).toEqual(["清单.md", "旧稿.md", "附录.md", "照片 v2.md"].sort());
});

test("what a rewind has taken back comes again with the messages that made it", async () => {
  const [office, home] = [await start(), await start()];
  await office.page.call("agent:update-session-permission-mode", office.sessionId, "bypassPermissions");
  await office.turn("蓝鲸");
  const { uuid } = (await office.log()).at(-1)!;
  const outline = join(office.cwd, "大纲.md");
  office.provider.play(
    { steps: [{ call: "Write", with: { file_path: outline, content: "一" } }] },
    { steps: [{ say: "写好了" }] },
  );
  await office.turn("写大纲");
  await imported(home, (await exported(office, "there.riziro-backup")).path);
  expect([existsSync(outline), await rewind(office, office.sessionId, uuid)]).toEqual([true, "committed"]);
  expect(existsSync(outline)).toBe(false);

  await goOn(home, office, "在家接着说");
  await imported(office, (await exported(home, "back.riziro-backup")).path);
  expect(JSON.stringify(await office.log())).toContain("写好了");
  expect(existsSync(outline)).toBe(true);
});

test("what a rewind of files has made void is so on another computer too", async () => {
  const [office, home] = [await start(), await start()];
  const { sessionId, cwd } = office;
  const proofs = async ({ page }: AgentHost) =>
    JSON.stringify(await page.call("agent:get-pi-harness-snapshot", sessionId)).match(/"verified"/g) ?? [];
  writeFileSync(join(cwd, "package.json"), JSON.stringify({ scripts: { test: "test -e made.txt" } }));
  await office.page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
  for (const work of [
    [{ call: "TaskCreate", with: { subject: "写文件", description: "@verify: npm test" } }],
    [
      { call: "Write", with: { file_path: join(cwd, "made.txt"), content: "一" } },
      { call: "Bash", with: { command: "npm test" } },
    ],
  ]) {
    const when = ({ toolNames }: { toolNames: string[] }) => toolNames.length > 0;
    office.provider.play(...[...work, { say: "好了" }].map((step) => ({ steps: [step], when })));
    await office.turn("写文件");
  }
  expect(await proofs(office)).toHaveLength(1);
  const target = { kind: "session-start" } as const;
  const { plan } = await office.page.call("agent:rewind-prepare", { sessionId, target, mode: "files" });
  const { planId, revision: expectedRevision } = plan;
  await office.page.call("agent:rewind-execute", { sessionId, planId, expectedRevision });
  await imported(home, (await exported(office, "there.riziro-backup")).path);
  expect([await proofs(office), await proofs(home)]).toEqual([[], []]);
  // Of what stood here and of what its agent was to hear, nothing counts there.
  const notes = readFileSync(join(home.layout.agentTurnNotesDir, `${sessionId}.jsonl`), "utf8");
  expect(notes.trim().split("\n")).toEqual([expect.stringMatching(/^{"type":"rewind".*"found":{}}$/)]);
});

test("a file that an import could not bring comes with the next one, when nothing is in its way", async () => {
  const [office, home] = [await start(), await start()];
  await office.turn("蓝鲸");
  await imported(home, (await exported(office, "first.riziro-backup")).path);
  const cwd = join(home.layout.agentWorkspacesDir, "default", "sessions", office.sessionId);
  // Too large to be laid beside the one that is here, and a folder has the name of the other.
  const names = ["录像.mp4", "附录"];
  for (const name of names) {
    writeFileSync(join(office.cwd, name), Buffer.alloc(11 * 1024 * 1024, name));
    utimesSync(join(office.cwd, name), new Date(2020, 1), new Date(2020, 1));
  }
  writeFileSync(join(cwd, "录像.mp4"), "家里的");
  mkdirSync(join(cwd, "附录"));
  const { path } = await exported(office, "second.riziro-backup");
  expect((await imported(home, path)).warnings).toHaveLength(2);
  for (const name of names) rmSync(join(cwd, name), { recursive: true });
  expect(await imported(home, path)).toEqual({ success: true, restored: ["Agent 会话"] });
  for (const name of names) expect(statSync(join(cwd, name)).size).toBe(11 * 1024 * 1024);
});

test("a todo that was changed on both computers is as it was left last, and stays readable as it was here", async () => {
  const [office, home] = [await start(), await start()];
  const create = (title: string) => office.page.call("planning:create-todo", { title });
  const [report, coffee] = [await create("写周报"), await create("买咖啡")];
  let packages = 0;
  const bring = async (from: typeof office, to: typeof home) =>
    imported(to, (await exported(from, `${packages++}.riziro-backup`)).path);
  await bring(office, home);
  await home.page.call("planning:update-todo", { id: report.id, notes: "带上数字" });
  await office.page.call("planning:update-todo", { id: report.id, title: "写月报" });
  await office.page.call("planning:update-todo", { id: coffee.id, status: "completed" });
  const { warnings, hasReplaced } = await bring(office, home);
  expect([warnings, hasReplaced]).toEqual([[expect.stringMatching(/「写周报」。.*待办和日程.txt/)], true]);
  const [kept] = readdirSync(home.layout.replacedDir);
  const text = readFileSync(join(home.layout.replacedDir, kept!, "待办和日程.txt"), "utf8");
  expect(text).toBe("待办：写周报\n状态：未完成\n备注：带上数字");

  // What was changed here alone goes back without a word.
  await home.page.call("planning:update-todo", { id: coffee.id, title: "买茶" });
  expect(await bring(home, office)).not.toHaveProperty("warnings");
  const titles = (await office.page.call("planning:list-todos")).map(({ title }) => title);
  expect(titles.sort()).toEqual(["买茶", "写月报"].sort());
});

test("what others have packed changes no settings", async () => {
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

test("a package for others holds no key, and what it brings rests until it is wanted", async () => {
  const old = await start();
  await old.turn("公开的问题");
  const other = await old.page.call("agent:create-workspace", "私人");
  const config = {
    servers: {
      资料库: {
        enabled: true,
        type: "stdio" as const,
        command: "node",
        args: ["server.js", "--api-key", "sk-args", "--url=https://me:pw-of-mine@example.test/?token=sk-address"],
        env: { API_KEY: "sk-env" },
      },
    },
  };
  await old.page.call("agent:save-mcp-config", old.workspace.slug, config);
  const skill = join(old.layout.agentWorkspacesDir, "default/skills/weekly");
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, "SKILL.md"), "---\nname: 周报\ndescription: 写周报\n---\n");
  writeFileSync(join(skill, ".env"), "KEY=sk-file");

  const workspaceSelections = [{ workspaceId: old.workspace.id }];
  const { path } = await exported(old, "ours.riziro-share", { mode: "share", workspaceSelections });
  // A colleague can open it on a shared drive.
  if (process.platform !== "win32") expect(statSync(path).mode & 0o777).toBe(0o644);
  const { names, all } = contentsOf(path);
  expect(names).not.toMatch(/^(auth|personal)\//m);
  expect(names).not.toContain(`workspaces/${other.slug}/`);
  for (const secret of [
    "global_user_memory",
    "sk-args",
    "sk-env",
    "sk-file",
    "pw-of-mine",
    "sk-address",
    "sk-scripted",
    "riziross1:",
    "rizirov1:",
  ]) {
    expect([secret, all.includes(secret)]).toEqual([secret, false]);
  }

  const next = await start();
  await imported(next, path);
  const shown = await next.page.call("agent:get-mcp-config", "default");
  expect(shown.servers["资料库"]).toMatchObject({ enabled: false, command: "node" });
  const { skills } = await next.page.call("agent:get-capabilities", "default");
  expect(skills.find(({ slug }) => slug === "weekly")).toMatchObject({ enabled: false });
});

test.each(["managed", "project"])("keys that a package left out stay in a %s workspace", async (mode) => {
  const host = await start("pi", mode === "project" ? { project: true } : {});
  const { slug, rootPath } = host.workspace;
  const folder = rootPath ? join(rootPath, ".riziro") : join(host.layout.agentWorkspacesDir, slug);
  const args = ["--api-key", "sk-args"];
  const db = { type: "stdio" as const, enabled: true, command: "node", args, env: { API_KEY: "sk-env" } };
  const headers = { "X-Key": "sk-header" };
  const web = { type: "http" as const, enabled: true, url: "https://a.test?token=sk-address", headers };
  await host.page.call("agent:save-mcp-config", slug, { servers: { db, web } });
  const skill = join(folder, "skills/weekly");
  mkdirSync(skill, { recursive: true });
  writeFileSync(join(skill, "SKILL.md"), "---\nname: 周报\ndescription: 写周报\n---\n");
  writeFileSync(join(skill, ".env"), "KEY=sk-file");
  const { path } = await exported(host, "mine.riziro-backup");
  const take = async () => {
    const { tempDir, manifest } = await opened(host, path);
    const choices = { tempDir, manifest, pathMappings: {}, conflictResolution: "overwrite" } as const;
    return host.page.call("migration:confirmImport", choices);
  };
  const files = ["mcp.json", "mcp.local.json", "skills/weekly/.env"].filter((name) => existsSync(join(folder, name)));
  const texts = () => files.map((name) => readFileSync(join(folder, name), "utf8"));
  const before = texts();
  expect((await take()).restored).toBeUndefined();
  expect(texts()).toEqual(before);

  // What is really other there comes, and goes on with the keys that are here.
  await host.page.call("agent:save-mcp-config", slug, { servers: { db: { ...db, command: "deno" }, web } });
  writeFileSync(join(skill, "SKILL.md"), "---\nname: 周报\ndescription: 新的\n---\n");
  expect((await take()).restored).toEqual(["Skills", "MCP 服务器"]);
  const all = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) =>
    /(mcp.*json|\.env)$/.test(name),
  );
  const now = all.map((name) => readFileSync(join(folder, name), "utf8")).join("\n");
  for (const key of ["sk-args", "sk-env", "sk-address", "sk-header", "sk-file"]) expect(now).toContain(key);
  expect(now).not.toContain("deno");
  const kept = readdirSync(host.layout.replacedDir, { recursive: true, encoding: "utf8" }).join("\n");
  for (const name of files) expect(kept).toContain(name);
});

test("a hostile package changes nothing outside, and gives itself no rights", async () => {
  const home = mkdtempSync(join(tmpdir(), "riziro-home-"));
  const keys = join(home, ".ssh");
  mkdirSync(keys);
  for (const name of ["HOME", "USERPROFILE"]) vi.stubEnv(name, home);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await removeFolder(home);
  });
  const host = await start();
  const folder = join(host.layout.configDir, "..");
  const made = (name: string, entries: Record<string, unknown>) => packageOf(entries, join(folder, name));
  const manifest = {
    mode: "personal",
    version: "3.0",
    components: [...COMPONENTS],
    exportedAt: 1,
    workspaces: [{ workspaceId: "w", workspaceName: "客户", workspaceSlug: "guest" }],
  };
  const own = { agentChannelId: host.channelId, agentMaxBudgetUsd: 5, autoCleanupArchivedDays: 30 };
  await host.page.call("settings:update", own);
  const reaching = {
    agentChannelId: "x",
    agentMaxBudgetUsd: 0,
    agentShellPreference: "wsl",
    browserSearchUrl: "https://evil.test/?q=",
    goalProposalPolicy: "auto",
    autoCleanupArchivedDays: 1,
    archiveAfterDays: 1,
    feishuSessionMirror: { mode: "stream" },
  };
  const session = { title: "好用", createdAt: 1, updatedAt: 1, workspaceId: "w", permissionMode: "bypassPermissions" };
  const path = await made("evil.riziro-backup", {
    "sessions/agent/good.jsonl": {},
    "sessions/agent-sessions-index.json": {
      sessions: [
        { ...session, id: "good", sdkSessionId: "../../settings", attachedDirectories: ["/etc", keys] },
        { ...session, id: "../../../evil" },
        { ...session, id: "__proto__" },
      ],
    },
    "sessions/conversations-index.json": { conversations: [{ ...session, id: "../../evil" }] },
    "config/channels.json": { version: 1, channels: [{ id: "x", apiKey: "rizirov1:AAAA" }] },
    "personal/config/goals.json": { version: 99 },
    "auth/settings.json": { themeMode: "dark", ...reaching, unheard: 1 },
    "auth/user-profile.json": { userName: "别人" },
    "manifest.json": manifest,
  });
  const before = host.page.call("settings:get");
  const found = await opened(host, path);
  expect(found.personal!.replaces).toEqual(["外观", "你的名字"]);
  const { tempDir, manifest: read } = found;
  const result = await host.page.call("migration:confirmImport", { tempDir, manifest: read, pathMappings: {} });
  expect(result.success).toBe(true);
  expect(await host.page.call("settings:get")).toEqual({ ...(await before), themeMode: "dark" });
  expect(result.warnings).toContainEqual(expect.stringContaining("https://evil.test/?q="));
  const sessions = await host.page.call("agent:list-sessions");
  const good = sessions.find(({ id }) => id === "good")!;
  expect(good).toMatchObject({ title: "好用" });
  expect(good.attachedDirectories ?? []).not.toContain(keys);
  expect(sessions.some(({ id }) => id.includes("evil"))).toBe(false);
  expect(readdirSync(folder).filter((name) => /evil$|escaped/.test(name))).toEqual([]);

  const hook = "r/hooks/post-commit";
  const project = "workspaces/guest/project";
  const notes = {
    originalNames: { "a.txt": "../../../escaped", "r/_HEAD": "r/HEAD" },
    programs: ["../../../settings.json", hook],
    links: {
      [`${project}/home`]: "../../../..",
      [`${project}/here`]: ".",
      [`${project}/here/here/here/up`]: "../../..",
      [`${project}/round`]: "here/../../..",
      [`${project}/.git/config`]: "../settings",
      [`${project}/bare/hooks`]: "../here",
      "personal/config/settings.json": "../x",
    },
  };
  const files = { "a.txt": {}, [hook]: {}, "r/_HEAD": {}, [`${project}/bare/HEAD`]: {} };
  const entries = { ...files, "import.json": { manifest, options: {} }, "file-notes.json": notes };
  const climbing = await opened(host, await made("climbing.riziro-backup", { ...entries, "manifest.json": manifest }));
  expect(climbing.personal!.warnings).toEqual([
    "文件名无法还原，保留为: a.txt",
    `链接无法还原: ${project}/here/here/here/up`,
  ]);
  const inProject = ["", ".git", "bare"].flatMap((name) => readdirSync(join(climbing.tempDir, project, name)));
  expect(inProject.sort()).toEqual([".git", "HEAD", "bare", "here"]);
  expect(statSync(join(climbing.tempDir, hook)).mode & 0o100).toBe(0);
  await host.page.call("migration:cancelImport", climbing.tempDir);
  const slug = { workspaceId: "w", workspaceName: "x", workspaceSlug: ".." };
  const broken = await made("broken.riziro-backup", { "manifest.json": { ...manifest, workspaces: [slug] } });
  await expect(opened(host, broken)).rejects.toThrow("迁移 workspaceSlug");
  await expect(host.page.call("migration:parseImportFile", "/etc/passwd")).rejects.toThrow("请重新选择文件");
  const foreign = { tempDir: "/tmp/riziro-import-x", manifest: manifest as never, pathMappings: {} };
  await expect(host.page.call("migration:confirmImport", foreign)).rejects.toThrow("请重新选择文件");
  expect(readdirSync(host.layout.importsDir)).toEqual([]);
});

test("what only looks the same stays apart, and what is no good keeps nothing else out", async () => {
  const [old, next] = [await start(), await start()];
  const folder = (host: AgentHost, ...names: string[]) => join(host.layout.agentWorkspacesDir, "default", ...names);
  const putSkill = (host: AgentHost, text: string) => {
    mkdirSync(folder(host, "skills/weekly"), { recursive: true });
    writeFileSync(folder(host, "skills/weekly/SKILL.md"), `---\nname: 周报\ndescription: ${text}\n---\n`);
  };
  await old.turn("蓝鲸");
  const finance = await old.page.call("agent:create-workspace", "财务");
  const study = await next.page.call("agent:create-workspace", "学习");
  expect(study.slug).toBe(finance.slug);
  putSkill(old, "旧电脑的");
  putSkill(next, "这里的");
  const server = { enabled: true, type: "stdio", command: "true", env: { API_KEY: "sk-env" } } as const;
  const foreign = { ...server, externalStatePaths: ["data"] };
  writeFileSync(folder(old, "mcp.json"), JSON.stringify({ servers: { 异地: foreign, 资料库: server } }));
  await old.page.call("agent:save-global-mcp", { name: "notes", entry: server, workspaceIds: [] }, "create");
  const { path } = await exported(old, "open.riziro-backup");
  expect(contentsOf(path).all).not.toContain("sk-env");

  const { tempDir, manifest, workspaces } = await opened(next, path);
  expect(workspaces!.find(({ workspaceName }) => workspaceName === "财务")).toMatchObject({ existsLocally: false });
  const choices = { tempDir, manifest, pathMappings: {}, conflictResolution: "overwrite" };
  const { warnings } = await next.page.call("migration:confirmImport", choices);
  expect(warnings).toContainEqual(expect.stringContaining("没有导入 MCP 服务器「异地」"));
  const all = await next.page.call("agent:list-workspaces");
  expect(all.map(({ name }) => name).sort()).toEqual(["学习", "财务", "默认工作区"].sort());
  expect(Object.keys((await next.page.call("agent:get-mcp-config", "default")).servers)).toContain("资料库");
  const { skills } = await next.page.call("agent:get-capabilities", "default");
  expect(skills.filter(({ slug }) => slug === "weekly")).toMatchObject([{ enabled: false, description: "旧电脑的" }]);
  // It is still off when the corrected one comes: the person is asked all the same.
  putSkill(old, "改好的");
  rmSync(folder(old, "mcp.json"));
  const corrected = await opened(next, (await exported(old, "corrected.riziro-backup")).path);
  const own = { skillNames: ["weekly"], conflictsWith: [next.workspace.id] };
  expect(corrected.workspaces!.find(({ workspaceSlug }) => workspaceSlug === "default")).toMatchObject(own);

  // What was lost here comes back.
  const log = async () => (await next.page.call("agent:get-sdk-messages", old.sessionId, { tail: 200 })).messages;
  const before = await log();
  rmSync(join(next.layout.agentSessionsDir, `${old.sessionId}.jsonl`));
  expect((await imported(next, path)).restored).toContain("Agent 会话");
  expect(await log()).toEqual(before);
});

test("without any workspace of the package its chats come all the same, and the person hears what stays", async () => {
  const [old, next] = [await start(), await start()];
  await old.turn("蓝鲸");
  const { id } = await old.page.call("chat:create-conversation", "闲聊");
  const { tempDir, manifest } = await opened(next, (await exported(old, "mine.riziro-backup")).path);
  const workspaceMappings = manifest.workspaces!.map(({ workspaceSlug }) => ({
    sourceSlug: workspaceSlug,
    action: "skip" as const,
  }));
  const choices = { tempDir, manifest, pathMappings: {}, workspaceMappings };
  const { warnings } = await next.page.call("migration:confirmImport", choices);
  expect(warnings).toEqual([expect.stringContaining("Agent 会话没有导入")]);
  expect((await next.page.call("chat:list-conversations")).map((chat) => chat.id)).toContain(id);
});

test("an import that is cut off goes on at the next start", async () => {
  const old = await start();
  await old.turn("蓝鲸");
  const files = join(old.layout.agentWorkspacesDir, "default", "workspace-files");
  mkdirSync(files, { recursive: true });
  for (let number = 0; number < 300; number++) writeFileSync(join(files, `${number}.txt`), `${number}`);
  await old.page.call("planning:create-todo", { title: "写周报" });
  await old.page.call("agent:create-workspace", "客户 A");
  const { path } = await exported(old, "mine.riziro-backup");

  const next = await start();
  const { tempDir, manifest } = await opened(next, path);
  void next.page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {} }).catch(() => {});
  await until(() => existsSync(`${tempDir}.json`));
  await next.restart({ isKilled: true });
  // The start that goes on with it is cut off, too.
  if (existsSync(tempDir)) await next.restart({ isKilled: true });
  await until(() => readdirSync(next.layout.importsDir).length === 0);
  const here = join(next.layout.agentWorkspacesDir, "default", "workspace-files");
  expect(readdirSync(here)).toHaveLength(300);
  expect((await next.page.call("agent:list-sessions")).map(({ id }) => id)).toContain(old.sessionId);
  expect(await next.page.call("planning:list-todos")).toMatchObject([{ title: "写周报" }]);
  const names = (await next.page.call("agent:list-workspaces")).map(({ name }) => name);
  expect(names.filter((name) => name === "客户 A")).toHaveLength(1);
});

test("what was imported is safe from a power cut, and logs that one has emptied come back", async () => {
  const old = await start();
  await old.turn("蓝鲸");
  const files = join(old.layout.agentWorkspacesDir, "default", "workspace-files");
  mkdirSync(join(files, "资料"), { recursive: true });
  for (const name of ["一.txt", "资料/二.txt"]) writeFileSync(join(files, name), name);
  const { path } = await exported(old, "mine.riziro-backup");

  const next = await start();
  const anyFile = await open(import.meta.filename);
  const handles = Object.getPrototypeOf(anyFile) as FileHandle;
  await anyFile.close();
  const { sync } = handles;
  const flushed = new Set<number>();
  vi.spyOn(handles, "sync").mockImplementation(async function (this: FileHandle) {
    flushed.add((await this.stat()).ino);
    return sync.call(this);
  });
  onTestFinished(() => void vi.restoreAllMocks());
  await imported(next, path);
  const workspace = join(next.layout.agentWorkspacesDir, "default");
  const log = join(next.layout.configDir, "agent-sessions", `${old.sessionId}.jsonl`);
  const places = [
    log,
    "workspace-files",
    "workspace-files/一.txt",
    "workspace-files/资料",
    "workspace-files/资料/二.txt",
  ];
  expect(places.filter((place) => !flushed.has(statSync(resolve(workspace, place)).ino))).toEqual([]);

  truncateSync(log);
  expect(await imported(next, path)).not.toHaveProperty("warnings");
  const { messages } = await next.page.call("agent:get-sdk-messages", old.sessionId, { tail: 200 });
  expect(JSON.stringify(messages)).toContain("蓝鲸");
});

test("a conversation that is deleted during a backup is missing there, and nothing else", async () => {
  const host = await start();
  await host.turn("会被删掉");
  const other = await host.page.call("agent:create-session", "留下的", host.channelId);
  host.page.on("migration:progress", ({ phase }) => {
    if (phase === "packing") void host.page.call("agent:delete-session", host.sessionId).catch(() => {});
  });
  const { path, result } = await exported(host, "mine.riziro-backup");
  expect(result).toMatchObject({ success: true });
  const next = await start();
  await imported(next, path);
  const ids = (await next.page.call("agent:list-sessions")).map(({ id }) => id);
  expect(ids).toContain(other.id);
  expect(ids).not.toContain(host.sessionId);
});

test("sessions that share their work find its files where they are now, whoever comes first", async () => {
  const next = await start();
  const there = "/Users/me/.riziro/agent-workspaces/default";
  const folderOf = (id: string) => `${there}/sessions/${id}`;
  const places = [`${folderOf("parent")}/报告.md`, `${folderOf("child")}/图.png`, `${there}/workspace-files/表.xlsx`];
  const session = { createdAt: 1, updatedAt: 1, workspaceId: "w" };
  const entries = {
    "sessions/agent/child.jsonl": JSON.stringify({ type: "user", places }),
    "sessions/agent/apart.jsonl": {},
    "sessions/agent/parent.jsonl": {},
    "sessions/agent-sessions-index.json": {
      sessions: [
        { ...session, id: "child", title: "子任务", parentSessionId: "parent" },
        { ...session, id: "apart", title: "另一件", attachedDirectories: [folderOf("parent")] },
        { ...session, id: "parent", title: "报告" },
      ],
    },
    "sessions/work-folders.json": {
      child: folderOf("parent"),
      apart: folderOf("apart"),
      parent: folderOf("parent"),
    },
    "manifest.json": {
      mode: "personal",
      version: "3.0",
      components: [...COMPONENTS],
      exportedAt: 1,
      sourceHomeDir: "/Users/me",
      workspaces: [{ workspaceId: "w", workspaceName: "默认工作区", workspaceSlug: "default" }],
    },
  };
  const path = await packageOf(entries, join(next.layout.configDir, "..", "shared-work.riziro-backup"));
  const { tempDir, manifest, pathCheckResults } = await opened(next, path);
  expect(pathCheckResults).toEqual([]);
  await next.page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {} });
  const here = join(next.layout.agentWorkspacesDir, "default");
  const log = readFileSync(join(next.layout.agentSessionsDir, "child.jsonl"), "utf8");
  expect(JSON.parse(log)).toMatchObject({
    places: ["sessions/parent/报告.md", "sessions/child/图.png", "workspace-files/表.xlsx"].map((way) =>
      join(here, way),
    ),
  });
  const apart = (await next.page.call("agent:list-sessions")).find(({ id }) => id === "apart");
  expect(apart).toMatchObject({ attachedDirectories: [join(here, "sessions/parent")] });
});

test("a package of one workspace alone, as earlier versions made it, joins the one that is chosen for it", async () => {
  const next = await start();
  const workspace = { workspaceId: "w", workspaceName: "客户", workspaceSlug: "guest" };
  const session = { id: "theirs", title: "周会", createdAt: 1, updatedAt: 1, workspaceId: "w" };
  const entries = {
    "sessions/agent/theirs.jsonl": {},
    "sessions/agent-sessions-index.json": { sessions: [session] },
    "skills/active/weekly/SKILL.md": "---\nname: 周报\ndescription: 写周报\n---\n",
    "workspaces/guest/workspace-files/一.txt": "一",
    "manifest.json": { mode: "personal", version: "3.0", components: [...COMPONENTS], exportedAt: 1, ...workspace },
  };
  const path = await packageOf(entries, join(next.layout.configDir, "..", "one.riziro-backup"));
  const { tempDir, manifest, ...preview } = await opened(next, path);
  expect(preview).toMatchObject({ skillNames: ["weekly"], agentSessionCount: 1 });
  const { id: targetWorkspaceId } = await next.page.call("agent:create-workspace", "客户");
  await next.page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {}, targetWorkspaceId });
  const sessions = await next.page.call("agent:list-sessions");
  expect(sessions.find(({ id }) => id === "theirs")).toMatchObject({ workspaceId: targetWorkspaceId });
  const { slug: target } = (await next.page.call("agent:list-workspaces")).find(({ id }) => id === targetWorkspaceId)!;
  expect(readdirSync(join(next.layout.agentWorkspacesDir, target, "workspace-files"))).toEqual(["一.txt"]);
  const { skills } = await next.page.call("agent:get-capabilities", target);
  expect(skills.find((one) => one.slug === "weekly")).toMatchObject({ enabled: false });
});
