/** All that a person has in a used Riziro is there on another computer, and comes only once. */
import { execFileSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, renameSync } from "node:fs";
import { rmSync, statSync, symlinkSync, truncateSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import type { ChatToolMeta } from "@riziro/shared/messages";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { startDingTalkService } from "../../../tools/dingtalk-service";
import { addressesFile } from "../../../tools/testing/addresses-file";
import { removeFolder } from "../../../tools/testing/remove-folder";
import { knowsLinks } from "../../../tools/testing/wine";
import { exported, imported, opened } from "./carry";
import { MODEL, endsHeardBy, startAgentHost, until, inJson, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

/**
 * The path is fixed once for the whole file, so imported projects of different tests land under
 * the same folder. That is why start() removes it when a test ends.
 */
const home = provideHome();
// Any non-empty value of ON_CORE skips, even "0", because Boolean() of a non-empty string is true.
beforeEach(({ skip }) => skip(Boolean(process.env.ON_CORE), "while a Core has the data, nothing is packed here"));

/**
 * A test usually calls this twice, for the old computer and the new one, and each call registers
 * its own cleanup. Vitest runs these in reverse order, so the host started last ends first, and
 * the second cleanup has to cope with a folder that is already gone. The host ends before the
 * folder is removed, so that it does not write there during the removal.
 */
async function start(): Promise<AgentHost> {
  const host = await startAgentHost("pi");
  onTestFinished(async () => {
    await host.end();
    // What it has imported.
    await removeFolder(join(home, "Riziro-Projects"));
  });
  return host;
}

test("what was set up, noted, drawn and planned is there, and what would run by itself rests", async () => {
  const old = await start();
  const { page, sessionId, workspace, layout, provider } = old;
  const chart = {
    chartType: "pie",
    nameKey: "x",
    valueKey: "a",
    series: [{ dataKey: "a" }],
    data: [{ x: "人", a: 3 }],
  };
  // The answers are queued before the turn that uses them. The two tool calls leave a chart and a
  // task in this session, which find() reads back later from both hosts.
  provider.play(
    {
      steps: [
        { call: "present_visualization", with: { title: "预算", summary: "单位万元", chart } },
        { call: "TaskCreate", with: { subject: "核对数字", description: "逐项核对" } },
      ],
    },
    { steps: [{ say: "好了" }] },
  );
  await old.turn("画出预算");
  const { slug, id: workspaceId } = workspace;
  const daily = { scheduleType: "daily", timeOfDay: "09:00", channelId: old.channelId, modelId: MODEL } as const;
  await page.call("automation:create", { name: "清点", prompt: "数一数", workspaceId, ...daily });
  await page.call("agent:goal-start", sessionId, "写一份说明", { verification: "文件有三段" });
  // The goal's status is read after this pause, so the comparison below is against whatever the
  // old host reports for a paused goal.
  await page.call("agent:goal-pause", sessionId);
  await page.call("agent:create-preset", slug, { name: "工作区审查" });
  const { id: presetId } = await page.call("agent:create-global-preset", { name: "通用审查" });
  const { id: promptId } = await page.call("system-prompt:create", { name: "译者", content: "翻译" });
  const { skillId } = await page.call("global-skill:create-user", "notes", "笔记", "", "# 做法");
  await page.call("agent:write-global-memory-file", "people.md", "老板姓王");
  await page.call("agent:write-workspace-auto-memory-file", slug, "MEMORY.md", "报告用宋体");
  await page.call("scratch-pad:save", "随手记的");
  // The sound file lies beside the config folder, not in it. The name that the call returns is
  // what both hosts are asked for later, so it has to survive the import unchanged.
  const sound = join(layout.configDir, "../叮.mp3");
  writeFileSync(sound, "abc");
  const { fileName } = await page.call("notification-sound:add", sound, "叮");
  // These folders are written straight to disk, past the app's own calls, as if a person had
  // copied them in. The workspace skill "weekly" is the one that is looked for on the new host.
  for (const folder of [join(layout.agentWorkspacesDir, slug, "skills/weekly"), join(layout.globalSkillsDir, "all")]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "SKILL.md"), "---\nname: 周报\ndescription: 写周报\n---\n");
  }
  // Some people keep these with their other notes, and link them.
  for (const path of knowsLinks
    ? [layout.scratchPadPath, join(layout.agentWorkspacesDir, slug, "skills/weekly")]
    : []) {
    // The move has to come first, because symlinkSync fails on a path that still exists.
    // Afterwards skills/weekly, for example, is a link to a folder "weekly" beside the config
    // folder, and the export has to cope with it.
    const elsewhere = join(layout.configDir, "..", basename(path));
    renameSync(path, elsewhere);
    symlinkSync(elsewhere, path);
  }
  const fresh = await page.call("agent:ensure-project-draft-session", workspaceId);
  // The unsent text is keyed by session id. It travels as an option of the export and is expected
  // back in exactly this shape from migration:get-drafts.
  const drafts = { chat: {}, agent: { [fresh.id]: "还没有想好" } };
  const { path } = await exported(old, "mine.riziro-backup", { passphrase: "correct horse", drafts });

  const next = await start();
  // Puts the same questions to either host, so that two results can be compared as wholes. It uses
  // the old host's session id and file name on both, which works because an import keeps them.
  const find = async (host: AgentHost) => ({
    drawn: await host.page.call("visualization:list", sessionId),
    tasks: await host.page.call("agent:get-graph", sessionId),
    automations: await host.page.call("automation:list"),
    goal: await host.page.call("agent:goal-get", sessionId),
    presets: (await host.page.call("agent:list-presets", "default")).map(({ name }) => name),
    memory: await host.page.call("agent:read-global-memory-file", "people.md"),
    workspaceMemory: await host.page.call("agent:read-workspace-auto-memory-file", "default", "MEMORY.md"),
    notes: await host.page.call("scratch-pad:load"),
    sound: await host.page.call("notification-sound:get-url", fileName),
    skills: (await host.page.call("agent:get-capabilities", "default")).skills,
  });
  const before = await find(old);
  await imported(next, path, "correct horse");
  const after = await find(next);
  // Without these two checks, a chart or task that was not made at all would be missing on both
  // sides, and the comparison below would still pass.
  expect(before.drawn).toHaveLength(1);
  expect(before.tasks).not.toBeNull();
  // Whatever is not named here must be equal on both hosts. The exceptions are what may not start
  // by itself: the automation arrives inactive and tied to the new host's own workspace, and the
  // "weekly" skill arrives disabled. The goal is compared by its text and status alone.
  expect(after).toEqual({
    ...before,
    automations: [{ ...before.automations[0]!, active: false, workspaceId: next.workspace.id }],
    goal: expect.objectContaining({ goal: "写一份说明", status: before.goal!.status }),
    skills: expect.arrayContaining([expect.objectContaining({ slug: "weekly", enabled: false })]),
  });
  expect(await next.page.call("migration:get-drafts")).toEqual(drafts);
  // The session was a draft on the old host and arrives as an ordinary one. The `!` makes the test
  // fail too if the session is not in the list.
  expect((await next.page.call("agent:list-sessions")).find(({ id }) => id === fresh.id)!.draft).toBeUndefined();
  // The drafts are forgotten before the second import of the same package. That import has to
  // leave everything as it was, and must not offer the drafts again although the package still
  // holds them.
  await next.page.call("migration:forget-drafts");
  await imported(next, path, "correct horse");
  expect(await find(next)).toEqual(after);
  expect(await next.page.call("migration:get-drafts")).toBeNull();
  // Importing into the host that the package came from finds nothing that differs, so the result
  // has no `warnings` key, not even an empty list.
  expect(await imported(old, path, "correct horse")).not.toHaveProperty("warnings");

  // What is changed on one of them afterwards stays there, and the other one says so.
  await page.call("automation:update", { id: before.automations[0]!.id, prompt: "数两遍" });
  await page.call("agent:update-global-preset", presetId, { description: "更严" });
  await page.call("system-prompt:update", promptId, { content: "直译" });
  await page.call("global-skill:save", skillId, "新的做法", "", "global");
  // This package is made after the four edits on the old host, while the new one still has the
  // earlier versions. The import has to report each of these differences.
  const { warnings } = await imported(next, (await exported(old, "later.riziro-backup")).path);
  const kept = ["清点", "通用审查", "译者", "笔记"].map((name) => `「${name}」`);
  // The filter leaves the names that no warning mentions, so a failure shows directly which of the
  // four was passed over in silence.
  expect(kept.filter((name) => !warnings!.some((one) => one.includes(name)))).toEqual([]);
});

test("a bot arrives turned off, and goes on with its chats when it is turned on", async () => {
  const dingtalk = await startDingTalkService({ clientId: "ding-app", clientSecret: "ding-secret-0123" });
  // Registered before either host starts. As such hooks run in reverse order, the service closes
  // after the hosts that are connected to it.
  onTestFinished(dingtalk.close);
  vi.stubEnv("RIZIRO_ADDRESSES", addressesFile({ messengers: { dingtalk: dingtalk.url } }));
  const old = await start();
  const choice = { agentChannelId: old.channelId, agentRuntime: "pi", turnSuggestionsEnabled: false } as const;
  await old.page.call("settings:update", choice);
  const settings = { name: "小助手", account: "ding-app", allowedUserIds: ["staff-1"] };
  const { id } = await old.page.call("bots:save", "dingtalk", {
    ...settings,
    enabled: true,
    secret: "ding-secret-0123",
    defaultWorkspaceId: old.workspace.id,
  });
  // The line count goes to 1 once the bot is connected. Writing earlier could send the message
  // while no one is listening.
  await until(() => dingtalk.lineCount() === 1);
  old.provider.play({ steps: [{ say: "记住了" }] });
  await dingtalk.write({ text: "记住：蓝鲸" });
  await until(() => dingtalk.answersIn("cid-1").some((text) => text.includes("记住了")));
  const [binding] = await old.page.call("bots:list-bindings", "dingtalk");
  const { path } = await exported(old, "mine.riziro-backup", { passphrase: "correct horse" });
  // The package was made while the bot was on, so turning it off here does not change what is
  // imported. Waiting for 0 lines means that a line seen later can belong to the new host alone.
  await old.page.call("bots:save", "dingtalk", { id, enabled: false });
  await until(() => dingtalk.lineCount() === 0);

  const next = await start();
  // Its default for agents is switched off, so the one that comes along takes its place.
  await next.page.call("channel:update", next.channelId, { enabled: false });
  await next.page.call("settings:update", { agentChannelId: next.channelId });
  next.desktop.dialogs.answerNext("showMessage", 0);
  await imported(next, path, "correct horse");
  // The channel id from the old host has become the default for agents, so the new host's turns go
  // to the old host's scripted provider. The second answer is therefore queued on `old.provider`.
  expect(await next.page.call("settings:get")).toMatchObject({ agentChannelId: old.channelId });
  const { bots } = await next.page.call("bots:list", "dingtalk");
  // The new host has received no message yet, so the nickname can come from the package alone.
  expect(bots[0]!.names).toEqual({ "staff-1": "staff-1 的昵称" });
  const defaultWorkspaceId = next.workspace.id;
  // The bot keeps its id and settings but arrives disabled, although it was enabled when packed.
  // Its credentials are there because the package had a passphrase, and its default workspace is
  // now the one of the new host.
  expect(bots).toMatchObject([{ ...settings, id, enabled: false, hasCredentials: true, defaultWorkspaceId }]);
  // No line is open after the import. Had the bot connected by itself, both computers could answer
  // the same chat.
  expect(dingtalk.lineCount()).toBe(0);
  await next.page.call("bots:save", "dingtalk", { id, enabled: true });
  await until(() => dingtalk.lineCount() === 1);
  old.provider.play({ steps: [{ say: "是蓝鲸" }] });
  await dingtalk.write({ text: "是哪个词？" });
  await until(() => dingtalk.answersIn("cid-1").some((text) => text.includes("是蓝鲸")));
  // The text of the answer is scripted and proves delivery, not memory. That the chat is still
  // bound to the same session id is what shows that the conversation goes on.
  expect(await next.page.call("bots:list-bindings", "dingtalk")).toMatchObject([{ sessionId: binding!.sessionId }]);
  // By now the bot is in use on the new host. A second import has to recognise it by what is there
  // and not add another.
  await imported(next, path, "correct horse");
  expect((await next.page.call("bots:list", "dingtalk")).bots).toHaveLength(1);
});

test("keys that the first package left out come with a later one, and what has them now rests", async () => {
  const old = await start();
  const entry = {
    type: "http",
    enabled: true,
    url: "https://example.test/mcp",
    headers: { "X-Key": "sk-mcp" },
  } as const;
  await old.page.call("agent:save-global-mcp", { name: "notes", entry, workspaceIds: [] }, "create");
  const bot = { name: "小助手", account: "ding-app", allowedUserIds: [], enabled: false, secret: "ding-secret" };
  await old.page.call("bots:save", "dingtalk", bot);
  // The tool has a key in two places, the query of the address and a header, and they are checked
  // separately because each has to be left out and brought back.
  const [urlTemplate, headers] = ["https://example.test/?api_key=sk-address&q={{q}}", { "X-Key": "sk-tool" }];
  const tool = { id: "weather", name: "天气", description: "查天气", params: [], category: "custom" as const };
  await old.page.call("chat-tool:create-custom", { ...tool, httpConfig: { method: "GET", urlTemplate, headers } });
  await old.page.call("settings:update", { voiceDictation: { appId: "a", accessToken: "voice-token" } });

  const next = await start();
  // Tells which of the keys the new host has. The server and the tool are read from their files,
  // the bot and the voice token through the app. The address is compared as a whole, while for the
  // header it is enough that its value is not empty.
  const keysHere = async () => {
    const stored = JSON.parse(readFileSync(next.layout.chatToolsPath, "utf8")) as { customTools: ChatToolMeta[] };
    const { httpConfig } = stored.customTools[0]!;
    return {
      server: readFileSync(next.layout.globalMcpServersPath, "utf8").includes("sk-mcp"),
      bot: (await next.page.call("bots:list", "dingtalk")).bots[0]!.hasCredentials,
      tool: [httpConfig!.urlTemplate === urlTemplate, httpConfig!.headers!["X-Key"] !== ""],
      voice: (await next.page.call("settings:get")).voiceDictation!.hasAccessToken,
    };
  };
  await imported(next, (await exported(old, "open.riziro-backup")).path);
  // Without a passphrase the entries come but their keys do not. The second `false` of the tool
  // means that "X-Key" is still there with an empty value, since a missing header would be
  // `undefined !== ""`, which is true.
  expect(await keysHere()).toEqual({ server: false, bot: false, tool: [false, false], voice: false });
  const sealed = await exported(old, "sealed.riziro-backup", { passphrase: "correct horse" });
  await imported(next, sealed.path, "correct horse");
  // The entries exist already from the first import, so this one has to fill the gaps in them
  // instead of passing them over as known.
  expect(await keysHere()).toEqual({ server: true, bot: true, tool: [true, true], voice: true });
  // The server was enabled on the old host. It gets its key now, but it has to wait until the
  // person turns it on.
  expect(readFileSync(next.layout.globalMcpServersPath, "utf8")).not.toContain('"enabled": true');
  // Once the keys are in place there is nothing left to fill in, so the same package restores
  // nothing.
  expect((await imported(next, sealed.path, "correct horse")).restored).toBeUndefined();
});

test.each(["pi", "claude"] as const)(
  "a project comes along with its repository, and %s goes on in it",
  async (runtime) => {
    // Started directly, because start() takes neither a runtime nor the project option. The new
    // host is a "pi" one in both runs, so with "claude" the session continues on a host that was
    // started for another runtime.
    const old = await startAgentHost(runtime, { project: true });
    onTestFinished(old.end);
    const { cwd, sessionId, workspace } = old;
    // The identity is passed with `-c`, so that a commit works on a machine where Git has no user
    // configured.
    const git = (folder: string, ...args: string[]) =>
      execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd: folder, encoding: "utf8" });
    const put = (files: Record<string, string>) => {
      for (const [name, text] of Object.entries(files)) {
        mkdirSync(dirname(join(cwd, name)), { recursive: true });
        writeFileSync(join(cwd, name), text);
      }
    };
    git(cwd, "init", "-q");
    put({
      "报告.md": "一",
      ".gitignore": "dist\n.env\nnode_modules\n",
      "dist/out.js": "made",
      ".env": "KEY=1",
      "node_modules/a/a.js": "",
    });
    git(cwd, "add", "报告.md", ".gitignore");
    git(cwd, "commit", "-qm", "第一稿");
    // The text changes after the commit, which gives the repository an uncommitted edit to carry.
    // The hook is made executable below, so that losing this permission can be noticed.
    put({ "报告.md": "一二", ".git/hooks/pre-commit": "#!/bin/sh\ntouch /tmp/ran\n" });
    chmodSync(join(cwd, ".git/hooks/pre-commit"), 0o755);
    git(cwd, "config", "core.fsmonitor", "false");
    git(cwd, "remote", "add", "origin", "https://example.test/a.git");
    const server = { enabled: true, type: "stdio", command: "true", env: { API_KEY: "sk-env" } } as const;
    await old.page.call("agent:save-mcp-config", workspace.slug, { servers: { 资料库: server } });
    // The message holds the project's absolute path on the old computer, to see below that the
    // path is rewritten in the conversation.
    await old.turn(`记住：蓝鲸，文件在 ${cwd}/报告.md`);
    const { path, result } = await exported(old, "mine.riziro-backup", { passphrase: "correct horse" });
    // The array has to match in length, so `dist` is the one thing reported. `node_modules` is
    // left out without a word, and `.env` comes along although Git ignores it too.
    expect(result).toMatchObject({ warnings: [expect.stringContaining("Git 忽略的文件夹没有备份: dist")] });

    const next = await start();
    const { projectsFolder } = await opened(next, path, "correct horse");
    const outcome = await imported(next, path, "correct horse");
    expect(outcome.warnings).toEqual([expect.stringContaining("需要你确认后再启用: 资料库")]);
    const moved = (await next.page.call("agent:list-workspaces")).find(({ id }) => id === workspace.id)!;
    const root = join(projectsFolder!, workspace.name);
    expect(moved).toMatchObject({ storageMode: "project", rootPath: root, slug: workspace.slug });
    // Equal status shows that the uncommitted edit came along as an edit. Ignored files do not
    // appear in it, which is why the folder is listed as well.
    expect(git(root, "status", "--porcelain")).toBe(git(cwd, "status", "--porcelain"));
    expect(git(root, "log", "--oneline")).toBe(git(cwd, "log", "--oneline"));
    expect(readdirSync(root).sort()).toEqual([".env", ".git", ".gitignore", ".riziro", "报告.md"]);
    // 0o100 is the owner's execute bit. The source has 0o755, where this gives 0o100; after the
    // import it gives 0, and Git does not run a hook that is not executable. The file itself must
    // exist, or statSync throws.
    expect(statSync(join(root, ".git/hooks/pre-commit")).mode & 0o100).toBe(0);
    expect(readFileSync(join(root, ".riziro/mcp.local.json"), "utf8")).toContain("sk-env");
    // The server waits for an approval here. "Off" in this file would be everybody's.
    const shared = (folder: string) => readFileSync(join(folder, ".riziro/mcp.json"), "utf8");
    expect(shared(root)).toBe(shared(cwd));
    expect((await next.page.call("agent:get-project-status", workspace.id)).claims).toMatchObject([
      { kind: "mcp-server" },
    ]);
    // This setting can name a command that Git runs by itself, so it is dropped from the copied
    // configuration.
    expect(readFileSync(join(root, ".git/config"), "utf8")).not.toContain("fsmonitor");

    // The provider belongs to the old host and has seen earlier requests. Remembering their number
    // keeps the first turn, which also contains the old path, out of the checks below.
    const before = old.provider.requests.length;
    const message = {
      sessionId,
      userMessage: "是哪个词？",
      channelId: old.channelId,
      modelId: MODEL,
      uuid: randomUUID(),
    };
    await next.page.call("agent:send-message", message);
    await until(() => endsHeardBy(next.page).length > 0);
    const asked = old.provider.requests.slice(before).map(({ body }) => JSON.stringify(body));
    const body = asked.find((one) => one.includes("是哪个词"))!;
    expect(body).toContain("蓝鲸");
    // The path that was written as the old folder plus "/报告.md" now starts with the new root. Both
    // paths go through inJson because the body searched here is JSON text.
    expect(body).toContain(`${inJson(root)}/报告.md`);
    expect(body).not.toContain(inJson(cwd));
    expect(existsSync(join(root, ".riziro/sessions", sessionId, "messages.jsonl"))).toBe(true);
    // A change made after the import has to survive another import of the same package, which also
    // must not create a second folder for the project.
    writeFileSync(join(root, "报告.md"), "三");
    await imported(next, path, "correct horse");
    expect(readFileSync(join(root, "报告.md"), "utf8")).toBe("三");
    expect(readdirSync(projectsFolder!)).toEqual([workspace.name]);
  },
);

// The names below need a file system that keeps upper and lower case, different Unicode forms and
// bytes that are not UTF-8 apart.
test.runIf(process.platform === "linux")(
  "a project comes back whole, whatever its names are and however little is in its repository",
  async () => {
    const old = await startAgentHost("pi", { project: true });
    onTestFinished(old.end);
    const { cwd, workspace, sessionId, layout } = old;
    const git = (folder: string, ...args: string[]) =>
      execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd: folder, encoding: "utf8" });
    // The names come in pairs that are easily mixed up: by case, by composed or decomposed accent,
    // by ":" replaced with "_", and by the case of a folder. Each file contains its own name, so
    // the check at the end notices when two were swapped or merged.
    const names = ["README.md", "Readme.md", "\u00e9.txt", "e\u0301.txt", "a:b", "_a_b", "Ordner:1/x", "ordner:1/x"];
    for (const name of names) {
      mkdirSync(dirname(join(cwd, name)), { recursive: true });
      writeFileSync(join(cwd, name), name);
    }
    mkdirSync(join(cwd, "待办"));
    // A link goes to a file, one to a folder above it, and one to a file that does not exist. The
    // last shows that a link has to be carried as a link, without looking for its target.
    const links = { "最新.md": "README.md", "待办/上级": "../Ordner:1", 未生成: "dist/out.js" };
    for (const [name, goal] of Object.entries(links)) symlinkSync(goal, join(cwd, name));
    symlinkSync(join(cwd, "README.md"), join(cwd, "待办/绝对"));
    symlinkSync("/etc", join(cwd, "外面"));
    // As old archives name files.
    const gbk = (folder: string) => Buffer.concat([Buffer.from(`${folder}/`), Buffer.from([0xb1, 0xa8, 0xb8, 0xe6])]);
    // The path is a Buffer because its bytes are not valid UTF-8, and a string could not hold them
    // unchanged.
    writeFileSync(gbk(cwd), "报告");
    git(cwd, "init", "-q");
    git(cwd, "add", ...names, ...Object.keys(links));
    git(cwd, "commit", "-qm", "第一稿");
    // Packing moves the branches into one file and leaves folders without files in `.git/refs`.
    // Git does not recognise a repository without that folder, so an archive that records files
    // alone would break it.
    git(cwd, "gc", "-q");
    expect(
      readdirSync(join(cwd, ".git/refs"), { recursive: true, withFileTypes: true }).some((one) => one.isFile()),
    ).toBe(false);
    // What tools print names no text of ours, and a file that cannot be read costs only itself.
    await old.turn(`FROM node@sha256:${"a".repeat(64)}`);
    const skill = join(cwd, ".riziro/skills/weekly");
    mkdirSync(skill, { recursive: true });
    // A key file and a guide with a similar name lie side by side. The warning expected below
    // names credentials.json alone.
    for (const name of ["SKILL.md", "credentials-guide.md", "credentials.json"]) writeFileSync(join(skill, name), "x");
    for (const [name, goal] of Object.entries({ 日报: "weekly", 年报: "/etc" }))
      symlinkSync(goal, join(skill, "..", name));
    const general = join(layout.globalSkillsDir, "user/1");
    mkdirSync(general, { recursive: true });
    writeFileSync(join(general, "SKILL.md"), "---\nname: 通用\ndescription: x\n---\n");
    writeFileSync(join(general, ".global-skill.json"), JSON.stringify({ slug: "general" }));
    writeFileSync(join(general, ".env"), "KEY=sk-file");
    // A folder stands where a file is expected, so reading it fails. The export still succeeds and
    // reports this one as unreadable.
    mkdirSync(layout.recommendationsPath);
    const setAside = ".riziro/mcp.local.json.damaged-2026";
    // The damaged JSON cannot be parsed, so the key in it cannot be cut out. With no passphrase
    // the file has to stay behind whole.
    writeFileSync(join(cwd, setAside), `{"env": {"API_KEY": "sk-env"`);
    const { path, result } = await exported(old, "mine.riziro-backup");
    // Number and order count, since arrays are matched position by position.
    const warnings = [
      expect.stringContaining("skills/年报"),
      expect.stringContaining("「主动建议」的文件无法读取"),
      expect.stringMatching(/weekly\/credentials\.json.*通用\/\.env/),
      expect.stringContaining("有 2 个链接没有备份"),
    ];
    expect(result).toMatchObject({ success: true, warnings });

    const next = await start();
    const { projectsFolder, tempDir } = await opened(next, path);
    const unpacked = readdirSync(tempDir, { recursive: true, encoding: "utf8" });
    expect(unpacked.filter((name) => /credentials\.json|\.env/.test(name))).toEqual([]);
    // The link 日报 led to "weekly" within the project, so in the package it is a folder with the
    // skill's own text.
    expect(unpacked).toContain(`workspaces/${workspace.slug}/skills/active/日报/SKILL.md`);
    expect(await imported(next, path)).not.toHaveProperty("warnings");
    const root = join(projectsFolder!, workspace.name);
    expect(readdirSync(root).sort()).toEqual(
      readdirSync(cwd)
        .filter((name) => name !== "外面")
        .sort(),
    );
    expect(readFileSync(join(root, "待办/绝对"), "utf8")).toBe("README.md");
    const { claims } = await next.page.call("agent:get-project-status", workspace.id);
    expect(claims).toContainEqual({ kind: "skill", value: expect.stringContaining("weekly") as string });
    expect(names.map((name) => readFileSync(join(root, name), "utf8"))).toEqual(names);
    expect(readFileSync(gbk(root), "utf8")).toBe("报告");
    expect(existsSync(join(root, setAside))).toBe(false);
    // With quotePath off, Git prints Chinese names as they are; otherwise they would be escaped
    // and the replacement below would not find its line.
    const status = (folder: string) => git(folder, "-c", "core.quotePath=off", "status", "--porcelain");
    // The link to /etc is untracked on the old side and missing here, so its line is taken out. A
    // committed link that was lost would show as a deletion.
    expect(status(root)).toBe(status(cwd).replace("?? 外面\n", ""));
    expect((await next.page.call("agent:list-sessions")).map(({ id }) => id)).toContain(sessionId);
  },
);

test("a project that travels by Git has its conversations, and takes them along to the clone", async () => {
  const old = await startAgentHost("pi", { project: true });
  onTestFinished(old.end);
  await old.turn("记住：蓝鲸");
  const options = { passphrase: "correct horse", leavesOutProjectFiles: true };
  const { path } = await exported(old, "mine.riziro-backup", options);

  const next = await start();
  const { warnings } = await imported(next, path, "correct horse");
  expect(warnings).toEqual([expect.stringContaining("重新定位")]);
  const project = (await next.page.call("agent:list-workspaces")).find(({ id }) => id === old.workspace.id)!;
  // The project's own files were left out, so the folder holds the app's data until the person
  // points the project at a clone.
  expect(readdirSync(project.rootPath!)).toEqual([".riziro"]);

  const skills = join(project.rootPath!, ".riziro/skills");
  mkdirSync(join(skills, "周报"), { recursive: true });
  // Three kinds of goal: relative, absolute within the project, and absolute outside it. After the
  // move to the clone, the second has to be rewritten to the new root, and the other two must stay
  // as they are.
  const links = { 日报: "周报", 月报: join(skills, "周报"), 年报: "/elsewhere" };
  for (const [name, goal] of Object.entries(knowsLinks ? links : {})) symlinkSync(goal, join(skills, name));

  const clone = join(next.layout.configDir, "../clone");
  mkdirSync(clone);
  await next.page.call("agent:relocate-project-workspace", { id: project.id, rootPath: clone });
  const { messages } = await next.page.call("agent:get-sdk-messages", old.sessionId, { tail: 20 });
  expect(JSON.stringify(messages)).toContain("蓝鲸");
  expect(existsSync(join(clone, ".riziro/sessions", old.sessionId, "messages.jsonl"))).toBe(true);
  const goals = Object.keys(knowsLinks ? links : {}).map((name) => readlinkSync(join(clone, ".riziro/skills", name)));
  expect(goals).toEqual(knowsLinks ? ["周报", join(clone, ".riziro/skills/周报"), "/elsewhere"] : []);
});

test("the long texts of a project's conversation come into the project, also when it went on elsewhere", async () => {
  const old = await startAgentHost("pi", { project: true });
  onTestFinished(old.end);
  await old.turn("蓝鲸");
  const next = await start();
  await imported(next, (await exported(old, "first.riziro-backup")).path);
  // The text is 200,000 characters long, enough to be kept in a separate file under
  // `.riziro/blobs`. It is written after the first import, so the second one has to add it to a
  // session that the new host already has.
  await old.turn("很长".repeat(100_000));
  await imported(next, (await exported(old, "later.riziro-backup")).path);
  const project = (await next.page.call("agent:list-workspaces")).find(({ id }) => id === old.workspace.id)!;
  // These files have names that end in 64 hexadecimal digits. The pattern is tied to the end
  // alone, as a recursive listing puts the subfolder in front.
  const textsIn = (folder: string) =>
    readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((name) => /[0-9a-f]{64}$/.test(name));
  const texts = textsIn(join(old.workspace.rootPath!, ".riziro/blobs"));
  // Guards the next line, which would also pass with two empty lists.
  expect(texts).not.toEqual([]);
  expect(textsIn(join(project.rootPath!, ".riziro/blobs"))).toEqual(texts);

  // Those that an import has left outside are in the next backup all the same.
  rmSync(join(project.rootPath!, ".riziro/blobs"), { recursive: true });
  const { path, result } = await exported(next, "next.riziro-backup");
  expect(result).not.toHaveProperty("warnings");
  // The package is opened without being imported, which is enough to see that the texts are in it
  // although the project's folder no longer has them.
  const { tempDir } = await opened(old, path);
  expect(textsIn(join(tempDir, "personal/blobs"))).toEqual(texts);
});

test("two projects of one name come along, and a name that is taken can be changed", async () => {
  const old = await start();
  const folders = ["客户甲", "客户乙"].map((client) => join(old.layout.configDir, "..", client, "官网"));
  for (const [index, rootPath] of folders.entries()) {
    mkdirSync(rootPath, { recursive: true });
    // Each file holds the number of its project, so that two folders of one name can be told apart
    // after the import.
    writeFileSync(join(rootPath, "谁.txt"), `${index}`);
    // A worktree, whose repository lies elsewhere.
    writeFileSync(join(rootPath, ".git"), "gitdir: /elsewhere/.git/worktrees/官网");
    await old.page.call("agent:create-project-workspace", { rootPath });
  }
  const { path } = await exported(old, "mine.riziro-backup");

  const next = await start();
  const { tempDir, manifest, workspaces, projectsFolder } = await opened(next, path);
  // Builds the answers that a person would give for the workspaces in the package. Those that
  // exist on this host are merged and the others created, under the name that `rename` makes of
  // the suggested free one, such as 官网 and 官网 2.
  const mappingsWith = (rename: (name: string) => string) =>
    workspaces!.map(({ workspaceSlug, existsLocally, freeName }) => ({
      sourceSlug: workspaceSlug,
      action: existsLocally ? ("merge" as const) : ("create" as const),
      newWorkspaceName: rename(freeName),
    }));
  const choices = { tempDir, manifest, pathMappings: {} };
  const oneName = { ...choices, workspaceMappings: mappingsWith(() => "官网") };
  // Both projects ask for the same name, and one of them is reported. The refusal has to leave the
  // unpacked folder in place, because the next call confirms with the same `tempDir`.
  const refused = await next.page.call("migration:confirmImport", oneName);
  expect(refused).toMatchObject({ success: false, nameTakenFor: [expect.any(String)] });
  const workspaceMappings = mappingsWith((name) => name);
  expect(await next.page.call("migration:confirmImport", { ...choices, workspaceMappings })).toMatchObject({
    success: true,
  });
  const texts = ["官网", "官网 2"].map((name) => readFileSync(join(projectsFolder!, name, "谁.txt"), "utf8"));
  // Sorted, because it does not matter which of the two got the plain name as long as both
  // contents are there.
  expect(texts.sort()).toEqual(["0", "1"]);

  // A power cut has emptied a file, and the person has changed another.
  truncateSync(join(projectsFolder!, "官网", "谁.txt"));
  writeFileSync(join(projectsFolder!, "官网 2", "谁.txt"), "我的");
  await imported(next, path);
  const now = ["官网", "官网 2"].map((name) => readFileSync(join(projectsFolder!, name, "谁.txt"), "utf8"));
  // The emptied file is filled again from the package, with 0 or 1 depending on which project has
  // that name, while the edited one keeps the person's text.
  expect(now).toEqual([expect.stringMatching(/^[01]$/), "我的"]);
});
