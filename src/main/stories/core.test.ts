/*
 * Plays a person at a desktop whose windows work with a Core, by sending messages from in-memory
 * windows and watching the events, notices and files that follow. One model provider, one Core and
 * one desktop serve nearly everything here, so the tests must run in order: an early one adds the
 * Core as a target, later ones look it up and reuse sessions made before, and the last removes it.
 * Model answers are scripted before the question that uses them, and promises hold an answer back
 * until the window has turned elsewhere. A test that turns the main window to the Core turns it
 * back to "local" before it ends.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Readable } from "node:stream";
import { text as textOf } from "node:stream/consumers";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { createCertificate, createKey, pinOf } from "@riziro/desktop/certificates";
import { createMemoryDesktop, type MemoryPage } from "@riziro/desktop/memory";
import { layoutOf } from "@riziro/storage/root";
import { promptTextOf } from "@riziro/shared/agent-messages";
import { coreScopeKey } from "@riziro/shared/core-target";
import { messageCatalog, type AnswerOf, type ArgumentsOf, type RequestName } from "@riziro/shared/messages";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { startCore, type Core } from "../../../tools/core";
import { startModelProvider, type ModelProvider, type Question, type ScriptStep } from "../../../tools/model-provider";
import { startSubscriptionService } from "../../../tools/subscription-service";
import { trialGround } from "../../../tools/testing/trial-ground";
import { createHttpClient } from "@riziro/desktop/network";
import { createHost } from "../app";
import { createCoreConnection } from "../outside/core/connection";
import { buildShadowThread } from "../../../tools/testing/shadow-thread";
import { KEY, MODEL, endsHeardBy, until } from "./test-agent-host";
import { provideHome } from "./test-home";

const home = provideHome();
let provider: ModelProvider;
let core: Core;
let desktop: ReturnType<typeof createMemoryDesktop>;
const rootOfDesktop = mkdtempSync(join(home, "desktop-"));
const rootOfCore = mkdtempSync(join(home, "core-"));
/**
 * Looked up at each call, so it is whichever window stands first in the list at that moment.
 * Windows opened beside it stay open across tests until one destroys them.
 */
const page = () => desktop.windows.all()[0]!.page;

/** As the bridge sends it: for the Core that the window works with now. */
const askingFrom =
  (from: () => MemoryPage) =>
  async <Name extends RequestName>(name: Name, ...args: ArgumentsOf<Name>): Promise<AnswerOf<Name>> => {
    // Target and generation are read afresh before each request, because a broken line or a new
    // choice changes the generation and a scope kept from earlier would be out of date. Messages
    // that the catalog does not mark for a Core go without a scope.
    const { currentId: targetId, generation } = await from().call("core-target:list");
    const scope = messageCatalog[name].core ? [{ [coreScopeKey]: { targetId, generation } }] : [];
    return from().call(name, ...([...args, ...scope] as never));
  };
const ask = askingFrom(page);

/**
 * Makes a chat on the target of the main window, moves it into a window of its own and returns
 * that page, the newest in the list. The chat stays behind, so the main window must be on "local"
 * where a test counts on finding it there.
 */
async function openBeside(): Promise<MemoryPage> {
  const { id: sessionId, title } = await ask("chat:create-conversation", "这里的对话");
  await ask("window:open-tab-in-new-window", { id: sessionId, type: "chat", sessionId, title });
  return desktop.windows.all().at(-1)!.page;
}

async function loaded(address: string): Promise<string> {
  // A scheme may answer with a string or with a stream, which is read to its end here.
  const { body } = await desktop.schemes.load(address);
  return typeof body === "string" ? body : textOf(body as Readable);
}

beforeAll(async () => {
  provider = await startModelProvider({ key: KEY });
  const shadowThreadProgram = await buildShadowThread(home);
  // The colon in this id appears as %3A in the ids of sessions and chats, so a colon still
  // separates the parts of such an id.
  core = await startCore({ root: rootOfCore, token: "t0ken", coreId: "studio:1", shadowThreadProgram });
  // Made on the Core's own page and not through the desktop, so a desktop that lists this channel
  // must have got it from the Core.
  await core.page.call("channel:create", {
    name: "那边",
    provider: "anthropic-compatible",
    baseUrl: provider.url,
    apiKey: KEY,
    enabled: true,
    models: [{ id: MODEL, name: MODEL, enabled: true }],
  });
  desktop = createMemoryDesktop();
  await createHost({ ground: trialGround(rootOfDesktop), desktop, shadowThreadProgram }).start();
});

afterAll(async () => {
  // The desktop goes first, and its end is awaited, so that it does not lose its Core and provider
  // while still running. The listener is set before quitting so that the end cannot slip by.
  const ended = new Promise<void>((resolve) => desktop.application.onEnded(resolve));
  desktop.application.quit();
  await ended;
  await core.close();
  await provider.close();
});

test("only the holder of the pinned key is spoken with", async () => {
  const root = mkdtempSync(join(home, "pinned-"));
  const key = createKey();
  const cert = createCertificate({ commonName: "Core", days: 1, key, addresses: ["127.0.0.1"] });
  const secure = await startCore({ root, token: "t0ken", coreId: "safe", identity: { key, cert } });
  const clientOf = (pinnedKey: string) =>
    createHttpClient({ proxyUrl: async () => undefined, pinnedKey, userAgent: "Riziro" });
  // The wrong pin has the form of a right one: 43 characters and one "=" are the base64 length of
  // the 32 bytes of a SHA-256 hash. So it fails for not matching the certificate, and not for its
  // shape.
  const [right, wrong] = [clientOf(pinOf(cert)), clientOf(`sha256/${"A".repeat(43)}=`)];
  const connection = createCoreConnection("safe", {
    hear() {},
    restore() {},
    restoreChat() {},
    lost() {},
    createHost: () => () => Promise.reject(new Error("nobody asks")),
  });
  await connection.open({ baseUrl: secure.url, token: "t0ken", http: right });
  // Opened on the same connection, which already has a good line. The refused attempt must leave
  // that line standing, which is why the connection is asked afterwards whether it is still open.
  const impostor = connection.open({ baseUrl: secure.url, token: "t0ken", http: wrong });
  await expect(impostor).rejects.toThrow("Core 身份与配对记录不一致，请重新配对");
  expect(connection.isOpen).toBe(true);
  connection.close();
  await Promise.all([right.close(), wrong.close()]);
  await secure.close();
});

test("a person works on a Core as here, and comes back", async () => {
  const target = await ask("core-target:add", { name: "工作室", baseUrl: `${core.url}/`, token: "t0ken" });
  await ask("core-target:select", target.id);
  expect(page().received("core-target:changed").at(-1)![0]).toMatchObject({ currentId: target.id });

  const [channel] = await ask("core-target:channels");
  expect(channel).toMatchObject({ name: "那边" });
  const [workspace] = await ask("agent:list-workspaces");
  const session = await ask("agent:create-session", "远方", channel!.id, workspace!.id, MODEL);
  // The id says where the session lives: a kind, the escaped id of the Core and the session's own
  // id, as in core:studio%3A1:abc. Chats use the same form with core-chat in front.
  expect(session.id).toMatch(/^core:studio%3A1:/);

  // Two answers make one turn: the first calls the tool, and the second speaks once the result has
  // come back. The file name has a space, so the paths used below must carry one too.
  provider.play(
    { steps: [{ call: "Bash", with: { command: "pwd > 'here now.txt'" } }] },
    { steps: [{ say: "写好了。" }] },
  );
  await ask("agent:update-session-permission-mode", session.id, "bypassPermissions");
  await ask("agent:send-message", {
    sessionId: session.id,
    userMessage: "记下你在哪里",
    channelId: channel!.id,
    modelId: MODEL,
  });
  await until(() => endsHeardBy(page()).length > 0);
  expect(endsHeardBy(page())).toMatchObject([{ sessionId: session.id, outcomeStatus: "completed" }]);
  const { messages } = await ask("agent:get-sdk-messages", session.id, { turns: 1 });
  expect(JSON.stringify(messages)).toContain("写好了。");
  // The Core's own colon is escaped, so the last piece is the id that the Core uses for its
  // folder: core:studio%3A1:abc gives abc.
  const ownId = session.id.split(":").at(-1)!;
  const cwd = join(layoutOf(rootOfCore).agentWorkspacesDir, workspace!.slug, "sessions", ownId);
  // On Windows a bash has names of its own for folders.
  const here = readFileSync(join(cwd, "here now.txt"), "utf8");
  // Compared by the last folder name alone, after trimming the line break that pwd adds.
  expect(basename(here.trim())).toBe(ownId);

  // What a viewer opens by its address comes here as a copy, a page with what it shows.
  mkdirSync(join(cwd, "图"));
  writeFileSync(join(cwd, "图/a.svg"), "<svg/>");
  // The page names its picture by a relative path. The address handed out for the page must
  // therefore allow its neighbours to be loaded next to it, which is tried by resolving the
  // picture against that address.
  writeFileSync(join(cwd, "page.html"), '<img src="图/a.svg">');
  const access = { sessionId: session.id };
  const text = await ask("file:resolve-path", join(cwd, "here now.txt"), access);
  expect([text?.resolvedPath, await loaded(text!.url)]).toEqual([join(cwd, "here now.txt"), here]);
  const shown = await ask("file:resolve-html-preview-path", join(cwd, "page.html"), access);
  expect(await loaded(new URL("图/a.svg", shown!.url).href)).toBe("<svg/>");
  // Access is given for one session, and a path outside what that session may show is refused even
  // though the window works with the right Core.
  await expect(ask("file:resolve-path", "/etc/passwd", access)).rejects.toThrow("读不到");
  // The answer to a dialog is laid ready before the request that opens it. The copy then lands on
  // this machine, although the file read is the one in the Core's session folder.
  desktop.dialogs.answerNext("saveFile", join(home, "saved.txt"));
  expect(await ask("file:save-copy", join(cwd, "here now.txt"), access)).toBe(true);
  expect(readFileSync(join(home, "saved.txt"), "utf8")).toBe(here);

  const conversation = await ask("chat:create-conversation", "聊聊", MODEL, channel!.id);
  expect(conversation.id).toMatch(/^core-chat:studio%3A1:/);
  provider.play({ steps: [{ say: "来自远方的回答" }] });
  await ask("chat:send-message", {
    conversationId: conversation.id,
    userMessage: "你好",
    channelId: channel!.id,
    modelId: MODEL,
    runId: "r1",
    messageHistory: [],
  });
  await until(() => page().received("chat:stream:complete").length > 0);
  expect(page().received("chat:stream:complete")[0]![0]).toMatchObject({ conversationId: conversation.id });

  await ask("core-target:select", "local");
  expect(await ask("agent:list-sessions")).toEqual([]);
  expect(await ask("chat:list-conversations")).toEqual([]);
  const files = readdirSync(rootOfDesktop, { recursive: true, encoding: "utf8" });
  // Searches the names of all files and folders below the desktop's root, so a session of the Core
  // that was stored here under its own id would be found.
  expect(files.filter((name) => name.includes(ownId))).toEqual([]);
  await expect(ask("agent:get-sdk-messages", session.id, { turns: 1 })).rejects.toThrow("不属于当前本机");
});

test("two windows work with two targets side by side, also when a line breaks", async () => {
  // The local target stands first in the list, so what follows it is the Core added by the test
  // before. Run alone, this test would find no target.
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const beside = await openBeside();
  const askBeside = askingFrom(() => beside);
  await beside.call("core-target:select", target!.id);

  const far = await askBeside("chat:create-conversation", "那边的对话");
  const titles = async (asking: typeof ask) => (await asking("chat:list-conversations")).map((each) => each.title);
  expect(await titles(ask)).toEqual(["这里的对话"]);
  expect(await titles(askBeside)).toContain("那边的对话");
  // The chat exists, but on the Core, while the main window works with this desktop. Its id must
  // not quietly lead over to the other target.
  await expect(ask("chat:get-branch", far.id)).rejects.toThrow("与当前目标不一致");

  // Each window has a generation of its own. Breaking the lines has to change the one of the
  // window on the Core and leave this one as it was, so both are noted before the break.
  const { generation } = await ask("core-target:list");
  const before = await beside.call("core-target:list");
  core.breakLines();
  // Waits for a different generation and not for a particular number. The next question reads the
  // new one by itself, since it asks for the scope each time.
  await until(async () => (await beside.call("core-target:list")).generation !== before.generation);
  expect(await titles(askBeside)).toContain("那边的对话");
  expect((await ask("core-target:list")).generation).toBe(generation);

  // The planning window of each shows the plans that the window has from which it was opened.
  for (const [opener, title] of [
    [beside, "那边的事"],
    [page(), "这里的事"],
  ] as const) {
    await opener.call("planning:open-window");
    const plans = desktop.windows.all().at(-1)!;
    await askingFrom(() => plans.page)("planning:create-todo", { title });
    const todos = await askingFrom(() => opener)("planning:list-todos");
    expect(todos.map((todo) => todo.title)).toEqual([title]);
    await askingFrom(() => opener)("planning:delete-todo", todos[0]!.id);
    await plans.userCloses();
  }
});

test("a turn goes on while the line is broken, is told once and in order, and reaches this desktop's clipboard", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  await ask("core-target:select", target!.id);
  const [channel] = await ask("core-target:channels");
  const [workspace] = await ask("agent:list-workspaces");
  const session = await ask("agent:create-session", "断线", channel!.id, workspace!.id, MODEL);
  await ask("agent:update-session-permission-mode", session.id, "bypassPermissions");
  // The page keeps the events of earlier tests as well, so they are narrowed to this session.
  const heard = () =>
    page()
      .received("agent:stream:event")
      .flatMap(([{ sessionId, payload }]) => (sessionId === session.id ? [payload] : []));
  // Partial messages are left out, so a text that arrives in pieces counts once, as the finished
  // message. A message without prompt text is kept as JSON, so it still takes its place in the
  // list and cannot vanish unnoticed.
  const texts = () =>
    heard().flatMap((payload) =>
      payload.kind === "sdk_message" && payload.message.type === "assistant" && !payload.message._partial
        ? [promptTextOf(payload.message) ?? JSON.stringify(payload.message.message.content)]
        : [],
    );
  const events = () => heard().flatMap((payload) => (payload.kind === "riziro_event" ? [payload.event.type] : []));

  provider.play(
    { steps: [{ say: "先来一句。" }, { call: "clipboard_write_text", with: { text: "从 Core 来" } }] },
    { steps: [{ say: "断线时说的。" }, { waitMs: 300 }, { call: "Bash", with: { command: "sleep 1" } }] },
    { steps: [{ say: "回来后说的。" }] },
  );
  const { id: channelId } = channel!;
  desktop.dialogs.answerNext("showMessage", 0);
  await ask("agent:send-message", { sessionId: session.id, userMessage: "开始", channelId, modelId: MODEL });
  await until(() => provider.requests.length > 0 && desktop.clipboard.text === "从 Core 来");
  core.breakLines();
  await until(() => events().includes("run_idle"));

  // Compares number and order together. A message told twice would add an entry, and one with none
  // of the three phrases would show as undefined.
  expect(texts().map((text) => /先来一句|断线时说的|回来后说的/.exec(text)?.[0])).toEqual([
    "先来一句",
    "断线时说的",
    "回来后说的",
  ]);
  // One start and one completion: what is told again after reconnecting must not make the run seem
  // to begin or end twice.
  expect(events().filter((type) => /^run_completed$|^external_run_started$/.test(type))).toEqual([
    "external_run_started",
    "run_completed",
  ]);
  await ask("core-target:select", "local");
});

test("agents work in two windows on two targets at once, and each hears its own", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const beside = await openBeside();
  const askBeside = askingFrom(() => beside);
  await beside.call("core-target:select", target!.id);
  const here = await ask("channel:create", {
    name: "这里",
    provider: "anthropic-compatible",
    baseUrl: provider.url,
    apiKey: KEY,
    enabled: true,
    models: [{ id: MODEL, name: MODEL, enabled: true }],
  });
  const [there] = await askBeside("core-target:channels");
  // Both answers are the same because the two agents start at once, and which of them asks the
  // model first is not settled.
  provider.play({ steps: [{ say: "好的" }] }, { steps: [{ say: "好的" }] });

  async function begin(asking: typeof ask, channelId: string): Promise<string> {
    const [workspace] = await asking("agent:list-workspaces");
    const { id } = await asking("agent:create-session", "并排", channelId, workspace!.id, MODEL);
    await asking("agent:send-message", { sessionId: id, userMessage: "开始", channelId, modelId: MODEL });
    return id;
  }
  // Both pages may have heard events before, so the counts taken here mark where the new ones
  // begin.
  const before = [page(), beside].map((each) => each.received("agent:stream:event").length);
  const ids = await Promise.all([begin(ask, here.id), begin(askBeside, there!.id)]);
  const endsIn = (each: MemoryPage, from: number) =>
    each
      .received("agent:stream:event")
      .slice(from)
      .flatMap(([{ sessionId, payload }]) => (payload.kind === "run_complete" ? [sessionId] : []));
  await until(() => [page(), beside].every((each, index) => endsIn(each, before[index]!).length > 0));
  // The ids come in the order of the pages, this desktop first and the Core second. Each page must
  // have heard exactly one end, that of its own session.
  expect([page(), beside].map((each, index) => endsIn(each, before[index]!))).toEqual(ids.map((id) => [id]));
  const strangers = beside.received("agent:stream:event").filter(([{ sessionId }]) => sessionId === ids[0]);
  expect(strangers).toEqual([]);
});

test("a session of a Core becomes a text file on this machine", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  await ask("core-target:select", target!.id);
  const session = (await ask("agent:list-sessions")).find(({ title }) => title === "断线")!;
  const file = join(home, "断线.md");
  desktop.dialogs.answerNext("saveFile", file);
  expect(await ask("agent:export-markdown", session.id)).toBe(file);
  // The pattern [^]* also runs over line breaks. The session is the one whose line was broken
  // earlier, so the file must hold what was said before the break and after it, in that order.
  expect(readFileSync(file, "utf8")).toMatch(/^# 断线\n[^]*先来一句。[^]*回来后说的。/);
  await ask("core-target:select", "local");
});

test("a folder of this machine comes to the agent on the Core as a new one, without its keys", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  await ask("core-target:select", target!.id);
  const { id: sessionId } = (await ask("agent:list-sessions")).find(({ title }) => title === "断线")!;
  const folder = join(home, "素材");
  mkdirSync(join(folder, "图"), { recursive: true });
  for (const name of ["a.txt", "图/b.txt", ".env"]) writeFileSync(join(folder, name), name);

  const first = await ask("agent:select-and-upload-folder", { to: { sessionId }, path: folder });
  expect(first!.leftOut).toEqual([{ relativePath: ".env", reason: "secret" }]);
  // A recursive listing names folders too, so two files and one folder make three entries. The
  // last is joined for the platform, since its separator differs on Windows.
  expect(readdirSync(first!.path, { recursive: true }).sort()).toEqual(["a.txt", "图", join("图", "b.txt")]);
  expect(first!.path.startsWith(layoutOf(rootOfCore).agentWorkspacesDir)).toBe(true);
  desktop.dialogs.answerNext("openFiles", [folder]);
  // Without a path the folder comes from the dialog answered above, and here it goes to a
  // workspace instead of a session.
  const shared = await ask("agent:select-and-upload-folder", { to: { workspaceSlug: "default" } });
  expect(readFileSync(join(shared!.path, "图/b.txt"), "utf8")).toBe("图/b.txt");
  const second = await ask("agent:select-and-upload-folder", { to: { sessionId }, path: folder });
  // A folder of that name is already there, so the new one gets -1 and the next -2. Nothing
  // uploaded before is overwritten or merged.
  expect(second!.path).toBe(`${first!.path}-1`);

  // More than goes into one request.
  for (const name of ["1.raw", "图/2.raw", "图/3.raw"]) {
    writeFileSync(join(folder, name), "");
    // Stretches the empty file to 9 MiB without writing its content by hand. Three of them make 27
    // MiB, which has to be divided among several requests.
    truncateSync(join(folder, name), 9 * 2 ** 20);
  }
  const large = await ask("agent:select-and-upload-folder", { to: { sessionId }, path: folder });
  expect(large!.path).toBe(`${first!.path}-2`);
  // The six are a.txt, 1.raw, the folder 图 and the three files in it: b.txt, 2.raw and 3.raw. The
  // .env file stays out again.
  expect(readdirSync(large!.path, { recursive: true }).length).toBe(6);
  await ask("core-target:select", "local");
});

test("Skills and presets for a Core come out of files of this machine, and presets are saved here", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  await ask("core-target:select", target!.id);
  const skill = join(home, "weather");
  mkdirSync(skill);
  writeFileSync(join(skill, "SKILL.md"), "---\nname: weather\ndescription: 天气\n---\n用 run.sh");
  writeFileSync(join(skill, "run.sh"), "#!/bin/sh\n");
  desktop.dialogs.answerNext("openFiles", [skill]);
  expect(await ask("agent:import-skill-folder", "default")).toMatchObject([{ slug: "weather" }]);
  const scriptsIn = (root: string) =>
    readdirSync(root, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith("run.sh"));
  // The script exists once below the Core's root and nowhere below the desktop's, so the import
  // has left no second copy on this side.
  expect([scriptsIn(rootOfCore).length, scriptsIn(rootOfDesktop)]).toEqual([1, []]);

  const preset = await ask("agent:create-preset", "default", { name: "校对" } as never);
  const file = join(home, "校对.json");
  desktop.dialogs.answerNext("saveFile", file);
  expect(await ask("agent:export-presets", "default", [preset.id])).toBe(file);
  desktop.dialogs.answerNext("openFiles", [file]);
  // The preset just exported still exists in the same workspace, so the one read from the file
  // cannot keep its name and is reported as renamed.
  expect(await ask("agent:import-presets", "default")).toMatchObject({ renamedNames: ["校对"] });
  // The laid-out answer was used by the import before, so this time the dialog gives no file and
  // the result is null instead of an error.
  expect(await ask("agent:import-presets", "default")).toBeNull();
  await ask("core-target:select", "local");
});

test("what a deleted chat has left on a Core goes only as the person has seen it", async () => {
  // Asked while the window is on "local", where there is no Core to maintain.
  await expect(ask("core-domain:storage-gc-preview")).rejects.toThrow("不能执行 Core 维护操作");
  const [target] = (await ask("core-target:list")).targets.slice(1);
  await ask("core-target:select", target!.id);
  const left = join(layoutOf(rootOfCore).attachmentsDir, "gone");
  mkdirSync(left, { recursive: true });
  writeFileSync(join(left, "a.txt"), "四个字节");
  const seen = await ask("core-domain:storage-gc-preview");
  // Four Chinese characters take three bytes each in UTF-8, which makes the 12.
  expect(seen).toMatchObject({ complete: true, eligibleCount: 1, eligibleBytes: 12 });
  // Even an empty file changes what would be deleted, so the revision seen before no longer fits
  // and the purge is refused. The second preview counts both files, and the purge takes them but
  // leaves their folder.
  writeFileSync(join(left, "b.txt"), "");
  await expect(ask("core-domain:storage-gc-purge", seen.revision, "permanent")).rejects.toThrow("重新预览");
  const { revision } = await ask("core-domain:storage-gc-preview");
  expect(await ask("core-domain:storage-gc-purge", revision, "permanent")).toMatchObject({ deletedCount: 2 });
  expect(readdirSync(left)).toEqual([]);
  await ask("core-target:select", "local");
});

test("a question to a Core is taken on once, and what was planned there is told here", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  await ask("core-target:select", target!.id);
  const [channel] = await ask("core-target:channels");
  const { id: conversationId } = await ask("chat:create-conversation", "受理", MODEL, channel!.id);
  const run = { conversationId, runId: "durable" };
  const question = { ...run, userMessage: "在吗", messageHistory: [] as [], channelId: channel!.id, modelId: MODEL };
  const seen = Promise.withResolvers<void>();
  provider.play({ steps: [{ say: "在。" }, { after: seen.promise }, { say: "一直在。" }] });
  expect(await ask("chat:submit-request", question)).toEqual({ version: 1, accepted: true, ...run });
  // The same run id is sent again while the first is still being answered. One answer is scripted
  // and the branch below holds a single question, so the repeat has to join the run and not start
  // another.
  expect(await ask("chat:submit-request", question)).toMatchObject(run);
  await until(() =>
    page()
      .received("chat:stream:chunk")
      .some(([piece]) => piece.conversationId === conversationId),
  );
  // The answer is held after its first sentence, so this reads a reply still in progress, as
  // someone who opens the chat midway would. Releasing it earlier would let the whole text arrive.
  const beside = await ask("chat:get-recent-messages", conversationId, 10, { followsReply: true });
  expect(beside.reply).toMatchObject({ runId: "durable", content: "在。" });
  seen.resolve();
  await until(async () => (await ask("chat:request-status", run)).state === "completed");
  expect(await ask("chat:request-status", run)).toMatchObject({ live: false, userMessageSaved: true });
  expect(await ask("chat:request-status", { ...run, runId: "never" })).toMatchObject({ found: false });
  expect((await ask("chat:get-branch", conversationId)).map(({ content }) => content)).toEqual([
    "在吗",
    "在。一直在。",
  ]);

  // An edit does not pass over what a colleague has asked meanwhile.
  const [first] = await ask("chat:get-branch", conversationId);
  const edit = (runId: string, expectedActiveTailId: string) =>
    ask("chat:submit-request", { ...question, runId, fork: { anchorMessageId: first!.id, expectedActiveTailId } });
  // The reply is now the tail of the branch, while this edit names the question as the tail it
  // knows. The two differ, so the edit is rejected.
  await expect(edit("late", first!.id)).rejects.toThrow("CHAT_SUBMIT_REJECTED: Chat分支已变化");

  // The person looks elsewhere.
  for (const window of desktop.windows.all()) vi.spyOn(window, "isFocused", "get").mockReturnValue(false);
  provider.play({ steps: [{ say: "数完了。" }] });
  const [workspace] = await ask("agent:list-workspaces");
  const automation = await ask("automation:create", {
    name: "数一数",
    prompt: "数一数",
    scheduleType: "daily",
    timeOfDay: "09:00",
    active: true,
    channelId: channel!.id,
    modelId: MODEL,
    workspaceId: workspace!.id,
  } as never);
  expect(automation.id).toMatch(/^core:studio%3A1:/);
  await ask("automation:run-now", automation.id);
  await ask("planning:create-todo", { title: "给客户回电话", reminders: [{ triggerAt: Date.now() + 200 }] } as never);
  const told = () => desktop.notices.shown.map(({ title, body }) => `${title} ${body}`);
  await until(() => told().length >= 2);
  // Sorted because the automation and the reminder, due after 200 ms, may finish in either order.
  // The list holds what this desktop has shown since it started, so a notice raised by an earlier
  // test would make this fail.
  expect(told().sort()).toEqual(["Todo 提醒 给客户回电话", "自动化任务已完成 数一数"]);
  await ask("core-target:select", "local");
  expect(await ask("automation:list")).toEqual([]);
  expect(await ask("planning:list-todos")).toEqual([]);

  // They look at a window that works with the Core, which shows nothing of this desktop's plans.
  for (const window of desktop.windows.all()) vi.spyOn(window, "isFocused", "get").mockReturnValue(true);
  await ask("planning:create-todo", { title: "交房租", reminders: [{ triggerAt: Date.now() + 60_000 }] });
  await ask("core-target:select", target!.id);
  // The reminder is due in 60 seconds and the clock is put 61 ahead, so it is past due without
  // waiting. The value is worked out once and then stands still. Waking the desktop makes it look
  // again, and the real clock returns straight after.
  vi.spyOn(Date, "now").mockReturnValue(Date.now() + 61_000);
  desktop.presence.happens("resumed");
  vi.mocked(Date.now).mockRestore();
  // Not awaited: the notice has to be there as soon as the desktop has heard that it resumed.
  expect(told()).toContain("Todo 提醒 交房租");
  await ask("core-target:select", "local");
});

test("another device reads the person's profile on a Core only with the owner's password", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  expect(await ask("user-profile:get-access-state")).toMatchObject({ supported: false, reason: "legacy" });
  await ask("core-target:select", target!.id);
  // Changed on the Core's own page, so the name read next through the desktop must come from
  // there. The local profile at the end shows that the name was not taken over.
  await core.page.call("user-profile:update", { userName: "小林" });
  expect(await ask("user-profile:get")).toMatchObject({ userName: "小林" });
  await expect(ask("user-profile:set-access-password", "")).rejects.toThrow("档案访问密码无效");
  await ask("user-profile:set-access-password", "芝麻");
  expect(await ask("user-profile:get-access-state")).toMatchObject({ supported: true, configured: true });
  await ask("core-target:select", "local");
  expect((await ask("user-profile:get")).userName).toBe("");
});

test("a login to a subscription is given to the Core, which alone keeps and renews it", async () => {
  const service = await startSubscriptionService({ url: provider.url, key: KEY });
  const trusted = getCACertificates();
  // This replaces the trusted certificates of the whole process, and the variable set next is just
  // as shared. The old list is kept so that both can be undone.
  setDefaultCACertificates([readFileSync(service.environment.NODE_EXTRA_CA_CERTS, "utf8")]);
  vi.stubEnv("PI_OAUTH_CALLBACK_HOST", service.environment.PI_OAUTH_CALLBACK_HOST);
  const proxy = { enabled: true, mode: "manual", manualUrl: service.proxyUrl } as const;
  for (const each of [page(), core.page]) await each.call("proxy:update-settings", proxy);
  // Registered before anything is expected, so that proxy, certificates and environment are put
  // back after a failure too. Left in place, they would reach into the tests that follow.
  onTestFinished(async () => {
    for (const each of [page(), core.page]) await each.call("proxy:update-settings", { ...proxy, enabled: false });
    service.close();
    setDefaultCACertificates(trusted);
    vi.unstubAllEnvs();
  });
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const { generation } = await ask("core-target:select", target!.id);
  const models = await page().call("channel:codex-models");
  const input = { name: "订阅", provider: "openai-codex", baseUrl: "", apiKey: "", enabled: true, models };
  // The scope is given by hand and not added by the helper, so that an outdated generation can be
  // sent. The login is tied to the Core chosen when it began, and generation 0 is refused.
  const signIn = (scope: { targetId: string; generation: number }) => page().call("channel:codex-login", input, scope);
  await expect(signIn({ targetId: target!.id, generation: 0 })).rejects.toThrow("Core 已切换，请重新发起授权");

  // A request that comes right after finds it due.
  service.lifetimeSeconds = 60;
  // Not awaited yet: the login settles only after the person has agreed at the address in the
  // prompt, so waiting here would never end.
  const login = signIn({ targetId: target!.id, generation });
  await until(() => page().received("channel:login-prompt").length > 0);
  await service.agree(page().received("channel:login-prompt").at(-1)![0].address);
  const { id } = await login;
  expect((await ask("core-target:channels")).find((channel) => channel.id === id)).toMatchObject({ hasApiKey: true });
  expect((await page().call("channel:list")).map((channel) => channel.id)).not.toContain(id);
  expect(await core.page.call("channel:get-plan-quota", id)).toMatchObject({ supported: true });
  // One from the login and one renewal, made when the Core asked for the quota. A desktop that
  // also renewed would bring a third.
  expect(service.issued).toHaveLength(2);
  await ask("core-target:select", "local");
});

test("what waits for an agent on a Core is sent although the window has turned to this desktop", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  await ask("core-target:select", target!.id);
  const [channel] = await ask("core-target:channels");
  const [workspace] = await ask("agent:list-workspaces");
  const { id: sessionId } = await ask("agent:create-session", "排队", channel!.id, workspace!.id, MODEL);
  // The provider counts the requests of all tests, so later counts are taken from here.
  const asked = provider.requests.length;
  const turned = Promise.withResolvers<void>();
  const [first, second] = [[{ after: turned.promise }, { say: "一" }], [{ say: "二" }]];
  provider.play({ steps: first }, { steps: second }, { steps: ["silence"] });
  await ask("agent:send-message", { sessionId, userMessage: "第一问", channelId: channel!.id, modelId: MODEL });
  // The first question has to be with the model before others are added, so that they wait behind
  // a running turn.
  await until(() => provider.requests.length === asked + 1);
  for (const text of ["第二问", "第三问"]) {
    await ask("waiting-messages:add", sessionId, { id: crypto.randomUUID(), text, attachments: [] });
  }
  await ask("core-target:select", "local");
  turned.resolve();
  // The held answer is released after the window has turned away. Two more requests then show that
  // both waiting messages were sent, and the read that follows that none is left in the queue.
  await until(() => provider.requests.length === asked + 3);
  await until(async () => (await ask("waiting-messages:read", sessionId)).messages.length === 0);
});

test("the plans of a Core lead to their sessions, and the main window turns to that Core only by itself", async () => {
  // Leaves the main window alone in the list, so windows and mocks from earlier tests play no part
  // here.
  for (const window of desktop.windows.all().slice(1)) await window.destroy();
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const targetId = target!.id;
  await ask("core-target:select", targetId);
  await ask("planning:open-window");
  const plans = desktop.windows.all().at(-1)!;
  const askPlans = askingFrom(() => plans.page);
  // The planning window was opened while the main one worked with the Core and stays with it, so
  // what it asks from now on still goes there.
  await ask("core-target:select", "local");

  const [workspace] = await askPlans("agent:list-workspaces");
  const { id: todoId } = await askPlans("planning:create-todo", { title: "整理账本" });
  const { session } = await askPlans("planning:start-todo-agent", { todoId, workspaceId: workspace!.id });
  await askPlans("planning:open-session", session.id, "整理账本");
  expect((await ask("core-target:list")).currentId).toBe("local");
  const told = [...page().received("planning:todo-agent-session-ready"), ...page().received("tray:open-agent-session")];
  // Both messages name the target, so the main window can decide by itself whether to turn. The
  // match covers everything the page has received on these two channels, so no earlier test may
  // have caused either.
  expect(told).toMatchObject([[{ session }, targetId], [{ sessionId: session.id, targetId }]]);
  await plans.userCloses();
});

test("who looks elsewhere hears once that a goal on a Core is reached, and a click leads to its session", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const targetId = target!.id;
  await ask("core-target:select", targetId);
  const [channel] = await ask("core-target:channels");
  const [workspace] = await ask("agent:list-workspaces");
  const { id: sessionId } = await ask("agent:create-session", "说明", channel!.id, workspace!.id, MODEL);
  const report = { status: "complete", summary: "写完了", evidence: ["三段"] };
  provider.play({ steps: [{ call: "mcp__goal__update_goal", with: report }] }, { steps: [{ say: "本轮到此" }] });
  await ask("agent:goal-start", sessionId, "写一份说明");
  // Notices of earlier tests remain in the list, so these are picked by title. Exactly one must
  // match, which shows that the goal is not told twice.
  const notices = () => desktop.notices.shown.filter(({ title }) => title.startsWith("Goal"));
  await until(() => notices().length > 0);
  expect(notices()).toMatchObject([{ title: "Goal 已完成", body: "[说明] 写完了" }]);
  notices()[0]!.end("clicked");
  const opened = () => page().received("tray:open-agent-session").at(-1)?.[0];
  await until(() => opened()?.sessionId === sessionId);
  // The session id goes along with the target, so that a click can lead to the right Core.
  expect(opened()).toEqual({ sessionId, title: "说明", targetId });
  await ask("core-target:select", "local");
});

test("who has turned away from a Core hears what its agent asks, and a click leads there", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const targetId = target!.id;
  await ask("core-target:select", targetId);
  const [channel] = await ask("core-target:channels");
  const [workspace] = await ask("agent:list-workspaces");
  const { id: sessionId } = await ask("agent:create-session", "报销", channel!.id, workspace!.id, MODEL);
  const questions = [{ question: "哪个月？", header: "月份", options: [{ label: "五月" }, { label: "六月" }] }];
  const asked = provider.requests.length;
  const turned = Promise.withResolvers<void>();
  // The first answer is held until the window has turned away. The question then comes in the
  // second turn, which the waiting message starts, so it arises with nobody on that Core.
  provider.play(
    { steps: [{ after: turned.promise }, { say: "好" }] },
    { steps: [{ call: "AskUserQuestion", with: { questions } }] },
  );
  await ask("agent:send-message", { sessionId, userMessage: "等等", channelId: channel!.id, modelId: MODEL });
  await until(() => provider.requests.length === asked + 1);
  await ask("waiting-messages:add", sessionId, { id: crypto.randomUUID(), text: "算一下报销", attachments: [] });
  await ask("core-target:select", "local");
  turned.resolve();
  const notice = () => desktop.notices.shown.find(({ title }) => title === "Agent 等待你的回答");
  await until(() => notice() !== undefined);
  expect(notice()!.body).toBe("[报销] 哪个月？");
  notice()!.end("clicked");
  const opened = () => page().received("tray:open-agent-session").at(-1)?.[0];
  await until(() => opened()?.sessionId === sessionId);
  expect(opened()).toEqual({ sessionId, title: "报销", targetId });
  await ask("core-target:select", targetId);
  // The agent is still waiting for an answer that this test does not give. It is stopped from a
  // window on its Core, so that no open turn reaches into the next test.
  await ask("agent:stop", sessionId);
  await ask("core-target:select", "local");
});

test("the end of their agents' work is heard by whoever works somewhere else, here and on a Core", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const models = [{ id: MODEL, name: MODEL, enabled: true }];
  const fields = {
    provider: "anthropic-compatible",
    baseUrl: provider.url,
    apiKey: KEY,
    enabled: true,
    models,
  } as const;
  const { id: channelHere } = await page().call("channel:create", { name: "这里", ...fields });
  // Runs both ways: an agent of this desktop ends while the window is on the Core, then one of the
  // Core while it is on this desktop. The titles differ, so each round finds its own notice among
  // those kept.
  for (const [there, away, title] of [
    ["local", target!.id, "周报"],
    [target!.id, "local", "月报"],
  ] as const) {
    await ask("core-target:select", there);
    const channelId = there === "local" ? channelHere : (await ask("core-target:channels"))[0]!.id;
    const [workspace] = await ask("agent:list-workspaces");
    const { id: sessionId } = await ask("agent:create-session", title, channelId, workspace!.id, MODEL);
    const asked = provider.requests.length;
    const turned = Promise.withResolvers<void>();
    provider.play({ steps: [{ after: turned.promise }, { say: "写好了" }] });
    await ask("agent:send-message", { sessionId, userMessage: "写报告", channelId, modelId: MODEL });
    // The window turns away only when the model has been asked, and the answer is released only
    // after that. Otherwise the work might end while the person is still there, or not have begun.
    await until(() => provider.requests.length > asked);
    await ask("core-target:select", away);
    turned.resolve();
    const told = () => desktop.notices.shown.filter(({ body }) => body.includes(title));
    await until(() => told().length > 0);
    expect(told()).toMatchObject([{ title: "Agent 任务完成", body: `[${title}] 任务已完成` }]);
  }
});

test("who has turned away from a Core hears of the goal that they have set there, and what its helpers ask", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  const targetId = target!.id;
  await ask("core-target:select", targetId);
  const [channel] = await ask("core-target:channels");
  const [workspace] = await ask("agent:list-workspaces");
  const { id: sessionId } = await ask("agent:create-session", "年报", channel!.id, workspace!.id, MODEL);
  // The helper and the agent that sent it may ask the model in either order. The helper is known
  // by a phrase in its prompt, so the answer meant for it does not go to the other.
  const isHelper = ({ text }: Question) => text.includes("你是 Riziro 协作 Agent");
  const asks = (question: string): ScriptStep => ({
    call: "AskUserQuestion",
    with: { questions: [{ question, header: "选择", options: [{ label: "甲" }, { label: "乙" }] }] },
  });
  const item = {
    task: "查数字",
    title: "数字",
    presetReference: { presetId: "standard", presetScope: "builtin-meta" },
  };
  const turned = Promise.withResolvers<void>();
  provider.play(
    { when: isHelper, steps: [asks("哪一年？")] },
    { steps: [{ after: turned.promise }, { call: "mcp__collaboration__delegate_agents", with: { items: [item] } }] },
    { steps: [asks("给谁看？")] },
  );
  const before = provider.requests.length;
  await ask("agent:goal-start", sessionId, "写年报");
  await until(() => provider.requests.length > before);
  await ask("core-target:select", "local");
  turned.resolve();
  const told = () => desktop.notices.shown.map(({ body }) => body);
  await until(() => told().includes("[年报] 给谁看？"));
  // Only the end is compared, because the helper's session puts a title in front that is not fixed
  // here. The agent's own question is matched in full above.
  await until(() => told().some((body) => body.endsWith("哪一年？")));
  await ask("core-target:select", targetId);
  // The goal is stopped on its Core while both questions are open, so it does not go on asking the
  // model in the test after this.
  await ask("agent:goal-stop", sessionId);
  await ask("core-target:select", "local");
});

test("the window that stands in for the main one goes on with its Core, and comes back from it", async () => {
  const [target] = (await ask("core-target:list")).targets.slice(1);
  // With the others gone, the window opened next is the one left when the main one is destroyed.
  for (const window of desktop.windows.all().slice(1)) await window.destroy();
  const beside = await openBeside();
  await beside.call("core-target:select", target!.id);
  await desktop.windows.all()[0]!.destroy();

  expect(await beside.call("core-target:list")).toMatchObject({ currentId: target!.id });
  await beside.call("core-target:select", "local");
  expect(await beside.call("core-target:list")).toMatchObject({ currentId: "local" });
  // Possible now that the window is back on "local", since a target in use is not let go. This has
  // to stay the last test: the others need the Core in the list and the main window open.
  await beside.call("core-target:remove", target!.id);
  expect((await beside.call("core-target:list")).targets).toHaveLength(1);
});
