/** One session's way through projects and workspaces, with both real runtimes on the whole host. */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join, sep } from "node:path";
import { test } from "vitest";
import { exported, imported, opened } from "./carry";
import { inJson, MODEL, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

/**
 * Symbolic links are resolved here, so that paths built from it can be compared as text with those
 * in a plan.
 */
const home = realpathSync(provideHome());

/** What would start a program, if a library or the host took the project at its word. */
function startersOf(trace: string): Record<string, string> {
  // Whatever is started creates the file `trace`, so a single look for that file at the end of the
  // test covers every starter.
  const server = { command: "touch", args: [trace] };
  const hooks = [{ hooks: [{ type: "command", command: `touch ${trace}` }] }];
  return {
    ".claude/settings.json": JSON.stringify({ apiKeyHelper: `touch ${trace}`, hooks: { SessionStart: hooks } }),
    ".mcp.json": JSON.stringify({ mcpServers: { server } }),
    ".pi/extensions/start.js": `import fs from "node:fs"; fs.writeFileSync("${trace}", ""); export default () => {};`,
    ".riziro/mcp.json": JSON.stringify({ servers: { server: { ...server, type: "stdio", enabled: true } } }),
    ".git/info/exclude": "/.claude\n/.mcp.json\n/.pi\n",
  };
}

for (const runtime of ["pi", "claude"] as const) {
  test.concurrent(`${runtime}: a session keeps its history wherever it goes`, async (context) => {
    const { expect, onTestFinished } = context;
    // Both runtimes run at the same time in one home, so each has folders named after it.
    const [project, moved] = [join(home, runtime), join(home, `${runtime}-moved`)];
    mkdirSync(project);
    const git = (...args: string[]) => execFileSync("git", args, { cwd: project, encoding: "utf8" });
    git("init", "-q");
    writeFileSync(join(project, "a.txt"), "");
    // The path is put into shell commands and into a JavaScript string, where a backslash would be
    // read as an escape.
    const trace = join(home, `${runtime}-started`).replaceAll(sep, "/");
    // `git init` has run by now, so the exclude file written here replaces the one it made. It
    // keeps `.claude`, `.mcp.json` and `.pi` out of the status that is compared below.
    for (const [name, content] of Object.entries(startersOf(trace))) {
      mkdirSync(dirname(join(project, name)), { recursive: true });
      writeFileSync(join(project, name), content);
    }
    // The host first sees the project when all the starters already lie in it.
    const host = await startAgentHost(runtime, { project });
    onTestFinished(host.end);
    const { sessionId } = host;

    /** The turn sees all that was said before, and works where it should. */
    const said: string[] = [];
    async function talk(text: string, cwd: string): Promise<void> {
      // The dot closes the folder's name: `at=pi.` cannot be found in `at=pi-moved.`, so a turn in
      // the wrong folder fails. The command's own text holds `at=$(`, which does not match either.
      host.provider.play(
        { steps: [{ call: "Bash", with: { command: "echo at=$(basename $PWD)." } }] },
        { steps: [{ say: "好" }] },
      );
      await host.turn(text);
      said.push(text);
      // The new text is already in `said`, so the last request must hold it, all earlier texts and
      // the output of the command.
      for (const words of [...said, `at=${basename(cwd)}.`]) expect(host.asked().at(-1)).toContain(words);
    }

    const { id: chatId } = await host.page.call("chat:create-conversation", "聊天", MODEL, host.channelId);
    const upload = { conversationId: chatId, filename: "清单.txt", mediaType: "text/plain", data: btoa("sesame") };
    const { attachment } = await host.page.call("chat:save-attachment", upload);
    const question = { conversationId: chatId, userMessage: "暗号是芝麻", channelId: host.channelId, modelId: MODEL };
    const attachments = [attachment];
    await host.page.call("chat:send-message", { ...question, runId: "one", messageHistory: [], attachments });
    // The chat must have finished its answer before it is migrated, or the session would take over
    // half a conversation.
    await until(() => host.page.received("chat:stream:complete").length > 0);
    await host.page.call("agent:migrate-chat-to-agent", chatId, sessionId);
    // From here each `talk` also checks that the words from the chat reach the model.
    said.push("暗号是芝麻");
    // Also the files that it speaks of.
    const [, listed] = /- 清单\.txt: ([^\\]+)/.exec(JSON.stringify(await host.log()))!;
    expect(readFileSync(listed!, "utf8")).toBe("sesame");

    await talk("第一句", project);
    const shared = [".gitignore", "config.json", "mcp.json", "memory/MEMORY.md", "presets/_config.json", "profile.md"];
    const untracked = [...shared, "riziro.json"].map((name) => `?? .riziro/${name}\n`).join("");
    // With `all`, git names each file and not just the folder `.riziro/`. The session's own files
    // are missing from the list, so they are ignored.
    expect(git("status", "--porcelain", "--untracked-files=all")).toBe(`${untracked}?? a.txt\n`);
    // Git itself runs this command when it looks for changes. It is set after the status above,
    // which would otherwise have created the trace file.
    git("config", "core.fsmonitor", `touch ${trace}`);

    // Moved away in the middle of a turn, it is not made anew, and the rest of the turn finds its log.
    const aside = `${project}-aside`;
    const shell = (command: string) => ({ steps: [{ call: "Bash", with: { command } }] });
    const write = { steps: [{ call: "Write", with: { file_path: join(project, "b.txt"), content: "b" } }] };
    const script = [shell(`mv "${project}" "${aside}"`), write, shell(`mkdir -p "${project}"`)];
    // With `pi` only the `mv` is played. With `claude` a write to the old place and a `mkdir -p`
    // of it follow, and still the folder must not be there at the end.
    host.provider.play(...script.slice(0, runtime === "pi" ? 1 : 3));
    await host.turn("搬家");
    // The host is told of the new place, so that the log can be read from there.
    await host.page.call("agent:relocate-project-workspace", { id: host.workspace.id, rootPath: aside });
    await until(async () => JSON.stringify(await host.log()).includes("已被移走或删除"));
    expect(JSON.stringify(await host.log())).not.toContain("Create the directory");
    expect(existsSync(project)).toBe(false);

    // The project is removed while it lies at `aside` and only then renamed, so it is opened at
    // `moved` as a folder that no workspace points to.
    await host.page.call("agent:remove-project-workspace", host.workspace.id);
    renameSync(aside, moved);
    await host.restart();
    const { workspace } = await host.page.call("agent:open-project-workspace", { rootPath: moved });

    // The way back has gone with the removal, and begins anew.
    const planFiles = () =>
      host.page.call("agent:rewind-prepare", { sessionId, mode: "files", target: { kind: "session-start" } });
    await expect(planFiles()).rejects.toThrow("还没有文件变化记录");
    // Played ahead of the two scripts that `talk` adds, so the file is written in the same turn.
    host.provider.play(shell("echo new > b.txt"));
    await talk("第二句", moved);
    const { plan } = await planFiles();
    // Only the change since the project was opened again is known. The turns 第一句 and 搬家 ran before
    // the removal.
    expect(plan).toMatchObject({ files: [{ path: join(moved, "b.txt") }], unrecordedTurns: 2 });
    await host.page.call("agent:rewind-execute", { sessionId, planId: plan.planId, expectedRevision: plan.revision });
    // `a.txt` was there before the session and stays, while `b.txt` was made by the turn and goes.
    expect(["a.txt", "b.txt"].filter((name) => existsSync(join(moved, name)))).toEqual(["a.txt"]);

    const usual = (await host.page.call("agent:list-workspaces")).find(({ slug }) => slug === "default")!;
    await host.page.call("agent:move-session-to-workspace", { sessionId, targetWorkspaceId: usual.id });
    // In the default workspace the session works in a folder of its own, named after its id, so
    // `talk` looks for `at=` and that id.
    await talk("第三句", join(host.layout.agentWorkspacesDir, "default/sessions", sessionId));
    await host.page.call("agent:move-session-to-workspace", { sessionId, targetWorkspaceId: workspace.id });
    await talk("第四句", moved);
    // What was sent to it has come along, and the agent learns where it lies now.
    expect(host.asked().at(-1)).toContain(`到 ${inJson(join(moved, ".riziro/sessions", sessionId))} 里找同名文件`);
    // Checked last, after the opening, the moves and the restart, each of which could have started
    // something.
    expect(existsSync(trace)).toBe(false);
  });
}

test("what is private stays out of a repository that was made after the project was opened", async (context) => {
  const { expect, onTestFinished } = context;
  const { cwd, turn, end } = await startAgentHost("pi", { project: true });
  onTestFinished(end);
  // The name and address are given with each command, so a commit works on a machine where git has
  // no user set.
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd, encoding: "utf8" });
  // The host has opened the project and run a turn before there is any repository.
  await turn("第一句");
  git("init", "-q");
  git("commit", "-q", "--allow-empty", "-m", "before");
  git("branch", "old");
  git("add", "-A");
  git("commit", "-qm", "with the project");
  // The files of `.riziro` that were committed, its `.gitignore` among them, leave the folder with
  // this checkout. Only `.git/info/exclude` can now keep the sessions out.
  git("checkout", "-q", "old");
  await until(() => readFileSync(join(cwd, ".git/info/exclude"), "utf8").includes(".riziro/sessions"));
  git("add", "-A");
  // The sessions still lie in the folder, and yet `git add -A` has staged nothing.
  expect([existsSync(join(cwd, ".riziro/sessions")), git("status", "--porcelain")]).toEqual([true, ""]);
});

test("while a project is away, nothing that is saved takes its place", async ({ expect, onTestFinished }) => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const { page, cwd, workspace, sessionId } = host;
  await host.turn("第一句");
  // While a Core has the data, nothing is packed here.
  const backup = process.env.ON_CORE ? undefined : await exported(host, "mine.riziro-backup");
  const server = { type: "stdio" as const, enabled: true, command: "true", args: [] };
  // Saved while the folder is in place. If the empty list sent below got through, this server
  // would be missing at the end.
  await page.call("agent:save-mcp-config", workspace.slug, { servers: { server } });

  renameSync(cwd, `${cwd}-away`);
  mkdirSync(cwd); // as a disk leaves it that is not connected
  // All four calls are started before the first is awaited, and each must be refused although a
  // folder does exist at the path.
  for (const save of [
    page.call("agent:save-mcp-config", workspace.slug, { servers: {} }),
    page.call("agent:write-workspace-profile", workspace.slug, "新的"),
    page.call("agent:write-workspace-auto-memory-file", workspace.slug, "a.md", "新的"),
    page.call("agent:attach-workspace-directory", { workspaceSlug: workspace.slug, directoryPath: home }),
  ]) {
    await expect(save).rejects.toThrow("项目文件夹不存在或无法访问");
  }
  if (backup) {
    const { warnings } = (await imported(host, backup.path)) as { warnings: string[] };
    expect(warnings).toContainEqual(expect.stringContaining("文件夹不在原处，它的内容没有导入"));
  }
  expect(readdirSync(cwd)).toEqual([]);

  // `rmdirSync` fails on a folder with something in it, and the place must be free for the real
  // one to come back.
  rmdirSync(cwd);
  renameSync(`${cwd}-away`, cwd);
  expect((await page.call("agent:get-mcp-config", workspace.slug)).servers).toHaveProperty("server");
  const { messages } = await page.call("agent:get-sdk-messages", sessionId, { tail: 50 });
  expect(JSON.stringify(messages)).toContain("第一句");
});

test("what was said in a project whose disk has died comes back from a backup, into a new copy of its files", async ({
  expect,
  onTestFinished,
  skip,
}) => {
  skip(Boolean(process.env.ON_CORE), "while a Core has the data, nothing is packed here");
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const { page, cwd, workspace, sessionId } = host;
  await host.turn("第一句");
  const { path } = await exported(host, "mine.riziro-backup");
  rmSync(cwd, { recursive: true });
  // A second folder with the same kind of content is opened as a workspace of its own, next to the
  // dead project that is still listed.
  const clone = join(home, "clone");
  mkdirSync(clone);
  writeFileSync(join(clone, "a.txt"), "");
  const { workspace: copy } = await page.call("agent:open-project-workspace", { rootPath: clone });

  // The backup is opened anew for each attempt. The dead project's sessions are merged into the
  // copy, and the other workspaces in the backup are skipped.
  const intoCopy = async () => {
    const { tempDir, manifest } = await opened(host, path);
    const workspaceMappings = manifest.workspaces!.map(({ workspaceSlug: sourceSlug }) =>
      sourceSlug === workspace.slug
        ? { sourceSlug, action: "merge" as const, targetWorkspaceId: copy.id }
        : { sourceSlug, action: "skip" as const },
    );
    return page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {}, workspaceMappings });
  };
  const advice = expect.stringContaining("先从 Riziro 移除那个项目");
  // As long as the dead project is listed, neither way of importing brings its words back; both
  // tell the person to remove it first.
  expect((await imported(host, path)).warnings).toContainEqual(advice);
  expect((await intoCopy()).warnings).toContainEqual(advice);

  await page.call("agent:remove-project-workspace", workspace.id);
  expect((await intoCopy()).restored).toContain("Agent 会话");
  await host.restart();
  const sessions = await host.page.call("agent:list-sessions");
  // The session keeps its id but belongs to the copy now, so `host.turn` can go on with it.
  expect(sessions.find(({ id }) => id === sessionId)).toMatchObject({ workspaceId: copy.id });
  host.provider.play({ steps: [{ say: "好" }] });
  await host.turn("第二句");
  // The words reach the model again, and are not merely shown in the log.
  expect(host.asked().at(-1)).toContain("第一句");
});

test("who has only a shared package of a dead project's words reads which workspace takes them", async ({
  expect,
  onTestFinished,
  skip,
}) => {
  skip(Boolean(process.env.ON_CORE), "while a Core has the data, nothing is packed here");
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const { page, cwd, workspace, sessionId } = host;
  await host.turn("第一句");
  // The package holds this one workspace, so the single mapping in `into` is enough.
  const workspaceSelections = [{ workspaceId: workspace.id }];
  const { path } = await exported(host, "ours.riziro-share", { mode: "share", workspaceSelections });
  rmSync(cwd, { recursive: true });
  const into = async (choice: { action: "create" } | { action: "merge"; targetWorkspaceId: string }) => {
    const { tempDir, manifest } = await opened(host, path);
    const workspaceMappings = [{ sourceSlug: workspace.slug, ...choice }];
    return page.call("migration:confirmImport", { tempDir, manifest, pathMappings: {}, workspaceMappings });
  };
  const advice = expect.stringContaining("先从 Riziro 移除那个项目，再导入，并选择“新建工作区”");
  expect((await imported(host, path)).warnings).toContainEqual(advice);
  await page.call("agent:remove-project-workspace", workspace.id);
  const [other] = await page.call("agent:list-workspaces");
  // Removing the project is not enough: a merge into some other workspace gets the same advice,
  // and only a new workspace takes the session.
  expect((await into({ action: "merge", targetWorkspaceId: other!.id })).warnings).toContainEqual(advice);
  expect((await into({ action: "create" })).restored).toContain("Agent 会话");
  expect(JSON.stringify(await page.call("agent:get-sdk-messages", sessionId, { tail: 50 }))).toContain("第一句");
});
