/** What plugins do among agents and conversations, on the whole host. Their pages are played: `e2e` has real ones. */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { MemoryHiddenPage } from "@riziro/desktop/memory";
import {
  PLUGIN_PROTOCOL,
  type PluginHostResponse,
  type PluginManifest,
  type PluginSessionSummary,
} from "@riziro/shared/plugins";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { expect, onTestFinished, test } from "vitest";
import { knowsLinks } from "../../../tools/testing/wine";
import { startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/** A Core knows nothing of the plugins here. */
const atWork = test.skipIf(process.env.ON_CORE);

const ID = "com.example.weather";
/**
 * Only `city` has to be given. The agent test leaves out `days`, and adds an undeclared `street`
 * to be refused.
 */
const forecast = {
  id: "forecast",
  title: "查询天气",
  description: "某地明天的天气",
  pageId: "main",
  parameters: { city: { type: "string", required: true }, days: { type: "number" } },
} as const;

/** Put there by hand, switched on and allowed. */
async function addPlugin({ layout, page, desktop }: AgentHost, changes: Partial<PluginManifest>): Promise<void> {
  // `changes` comes last and so replaces the defaults. A plugin has no permissions unless the test
  // names them.
  const manifest = { schemaVersion: 1, id: ID, name: "天气", version: "1.0.0", contributes: {}, ...changes };
  mkdirSync(join(layout.pluginsDir, ID), { recursive: true });
  writeFileSync(join(layout.pluginsDir, ID, "plugin.json"), JSON.stringify(manifest));
  writeFileSync(join(layout.pluginsDir, ID, "index.html"), "<!doctype html>");
  expect(await page.call("plugin:set-enabled", ID, true)).toMatchObject({ ok: true });
  // The answer has to be queued before the call that asks. It is the index of the button, and 1
  // agrees. This dialog counts among those asked, which tests that list questions must allow for.
  desktop.dialogs.answerNext("showMessage", 1);
  expect(await page.call("plugin:authorize", ID)).toBe(true);
}

const pages = [{ id: "main", title: "天气", entry: "index.html" }];

/** A page of the plugin in the main window, which asks for operations. */
async function openPage(host: AgentHost) {
  const { id } = await host.page.call("plugin:open-view", ID, "main", { kind: "tab" }, "load");
  return asking(host, id);
}
/** Answers with the result, or with what the page is told instead. */
function asking({ page }: AgentHost, id: string) {
  let count = 0;
  return async (operation: string, payload?: unknown) => {
    const request = { protocol: PLUGIN_PROTOCOL, requestId: `r${++count}`, operation, payload };
    const answer = await page.call("plugin:page-request", id, "plugin-host:call", [request]);
    const response = answer as PluginHostResponse;
    if (response.ok) return response.value;
    // Joined with commas, so a message with one problem reads like "插件宿主操作失败,文件不存在". Refusals come
    // back as values instead of being thrown, which lets tests compare them directly.
    return [response.error.message, ...((response.error.details?.["problems"] as string[]) ?? [])].join();
  };
}

atWork("a plugin chooses who answers a conversation, as long as it may and the person lets it", async () => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { page, provider, channelId, sessionId } = host;
  // Two models are needed, so that the one a rule picks can be told from the one the person chose.
  const models = ["riziro-small", "riziro-large"].map((id) => ({ id, name: id, enabled: true }));
  await page.call("channel:update", channelId, { models });
  await addPlugin(host, {
    permissions: ["modelRouting.rules.write"],
    contributes: { pages, modelRoutingPolicies: [{ id: "a", kind: "model-routing.rules.v1" }] },
  });
  const ask = await openPage(host);
  // Start and end are both 00:00, which covers the whole day, so the result does not depend on
  // when the test runs.
  const rule = { id: "all-day", title: "全天", channelId, modelId: "riziro-large", start: "00:00", end: "00:00" };
  expect(await ask("models.list")).toMatchObject([{ canGenerate: true }, { modelId: "riziro-large" }]);
  expect(await ask("routing.set", [{ ...rule, modelId: "gone" }])).toContain("规则「全天」的模型不可用");
  expect(await ask("routing.set", [rule, rule])).toContain("路由规则 id 不能重复");
  // The two refused sets have left nothing behind: reading the rules back gives exactly this one.
  await ask("routing.set", [rule]);
  expect(await ask("routing.get")).toEqual([rule]);

  const { id: conversationId } = await page.call("chat:create-conversation", "问答", "riziro-small", channelId);
  const modelsAsked = () => provider.requests.map(({ body }) => (body as { model: string }).model);
  async function chat(): Promise<string> {
    provider.play({ steps: [{ say: "好" }] });
    // Counted before sending, because earlier runs have left their own events. Waiting for any
    // event at all would return at once on the second call.
    const before = page.received("chat:stream:complete").length;
    const run = { conversationId, runId: crypto.randomUUID(), channelId, modelId: "riziro-small" };
    // The small model is named each time, while the function returns the model that the provider
    // was really asked for. A difference between the two is the plugin's doing.
    await page.call("chat:send-message", { ...run, messageHistory: [], userMessage: "你好" });
    await until(() => page.received("chat:stream:complete").length > before);
    return modelsAsked().at(-1)!;
  }
  expect(await chat()).toBe("riziro-small");
  // The key is the kind of conversation, a colon and its id. Chats and agent sessions share these
  // calls and differ in the prefix alone.
  await page.call("plugin:routing-set", `chat:${conversationId}`, ID);
  expect(await chat()).toBe("riziro-large");
  expect(await page.call("plugin:routing-get", `chat:${conversationId}`)).toMatchObject({
    pluginId: ID,
    lastDecision: { modelId: "riziro-large", reason: "天气 · 全天" },
  });
  const [conversation] = await page.call("chat:list-conversations");
  // Routing changes the request but not the choice that is stored, so the person's own model is
  // there to fall back on.
  expect(conversation!.modelId).toBe("riziro-small");

  await page.call("plugin:routing-set", `agent:${sessionId}`, ID);
  provider.play({ steps: [{ say: "好" }] });
  await host.turn("准备工具，写一份说明");
  expect(JSON.parse(host.asked().at(-1)!)).toMatchObject({ model: "riziro-large" });
  expect((await host.record()).modelId).toBe("riziro-small");
  // Looks at the latest request as a whole, history included, and not just at the newest message.
  const isRefused = () => host.asked().at(-1)!.includes("禁忌");
  const refusal = { refusal: { status: 400, message: "inappropriate content" }, when: isRefused };
  provider.play(refusal, refusal);
  expect((await host.turn("说说禁忌")).errorCode).toBe("content_refused");
  // This answer is played only if the request no longer contains the refused message. The turn can
  // therefore complete only when that message has been left out of the history.
  provider.play({ steps: [{ say: "好" }], when: () => !isRefused() });
  expect((await host.turn("再写一份")).outcomeStatus).toBe("completed");
  const { messages } = await page.call("agent:get-sdk-messages", sessionId, { tail: 1 });
  const fork = await page.call("agent:fork-session", { sessionId, upToMessageUuid: messages[0]!.uuid! });
  // The fork takes over the choice of plugin but not the last decision, which was made in the
  // other session.
  expect(await page.call("plugin:routing-get", `agent:${fork.id}`)).toEqual({ pluginId: ID });

  await host.restart();
  // Calls go through `host.page` from here on, because the `page` taken at the start belongs to
  // the host before the restart.
  await host.page.call("plugin:revoke", ID);
  await until(() => host.page.received("plugin:changed").length > 0);
  const again = { conversationId, runId: "last", channelId, modelId: "riziro-small" };
  provider.play({ steps: [{ say: "在" }] });
  await host.page.call("chat:send-message", { ...again, messageHistory: [], userMessage: "还在吗" });
  await until(() => host.page.received("chat:stream:complete").length > 0);
  // Without its permission the plugin decides nothing, and the model named in the message is used
  // again.
  expect(modelsAsked().at(-1)).toBe("riziro-small");
  const state = await host.page.call("plugin:routing-get", `chat:${conversationId}`);
  expect(state.lastDecision!.reason).toBe("插件不可用，使用手动选择的模型");

  // Nobody follows what is gone.
  await host.page.call("chat:delete-conversation", conversationId);
  expect(await host.page.call("plugin:routing-get", `chat:${conversationId}`)).toEqual({ pluginId: null });
  // Revoking has left the session's choice in place, and only removing the plugin clears it.
  expect(await host.page.call("plugin:routing-get", `agent:${sessionId}`)).toMatchObject({ pluginId: ID });
  await host.page.call("plugin:remove", ID);
  expect(await host.page.call("plugin:routing-get", `agent:${sessionId}`)).toEqual({ pluginId: null });
});

test("a page gets the message for which it was opened, however long ago that was", async () => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { page, provider, channelId } = host;
  await addPlugin(host, { permissions: ["context.read"], contributes: { pages } });
  const { id: sessionId } = await page.call("chat:create-conversation", "问答", "riziro-small", channelId);
  provider.play({ steps: [{ say: "值得留下" }] });
  const run = { conversationId: sessionId, runId: "run", channelId, modelId: "riziro-small" };
  await page.call("chat:send-message", { ...run, messageHistory: [], userMessage: "说吧" });
  await until(() => page.received("chat:stream:complete").length > 0);
  const messageId = (await page.call("chat:get-branch", sessionId)).at(-1)!.id;
  // Activating records what the page is about, down to the message, so it comes before the view is
  // opened. Opening names the session alone, yet the page is told the message.
  await page.call("plugin:activate", ID, "main", { kind: "chat", sessionId, messageId });
  const { id } = await page.call("plugin:open-view", ID, "main", { kind: "tab", sessionId }, "load");
  // An exact comparison: the person's "说吧" is in the same conversation but is not handed over.
  expect(await asking(host, id)("context.read")).toEqual({
    kind: "chat",
    sessionId,
    messageId,
    messages: [{ id: messageId, role: "assistant", text: "值得留下" }],
  });
});

test("a page reads and changes the files that it was allowed, as it has seen them and when the person agrees", async () => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  const { desktop, cwd, workspace } = host;
  const { id: workspaceId } = workspace;
  mkdirSync(join(cwd, "notes"));
  // Four bytes that are not valid UTF-8, since c4 would need a following byte from 80 to bf and
  // gets e3. The write further down must keep to this encoding.
  writeFileSync(join(cwd, "notes/a.md"), Buffer.from("c4e3bac3", "hex"));
  writeFileSync(join(cwd, "secret.md"), "密");
  // Both links lie within the allowed prefix and lead out of it. They are made only where the
  // platform has symbolic links, and the cases about them are left out elsewhere.
  if (knowsLinks) {
    symlinkSync(join(cwd, "secret.md"), join(cwd, "notes/link.md"));
    symlinkSync("/etc", join(cwd, "notes/etc"));
  }
  await addPlugin(host, {
    permissions: ["workspace.files.read", "workspace.files.write"],
    workspaceScopes: [{ workspaceId, prefixes: ["notes"] }],
    contributes: { pages },
  });
  const ask = await openPage(host);
  const read = (path: string, more = {}) => ask("workspace.files.read", { workspaceId, path, ...more });

  expect(await ask("workspace.list")).toEqual({ items: [{ workspaceId, name: workspace.name }] });
  // `toMatchObject` wants arrays of equal length, so this also shows that neither link is listed.
  expect(await ask("workspace.files.list", { workspaceId, path: "notes", depth: 2 })).toMatchObject({
    items: [{ path: "notes/a.md", kind: "file", size: 4 }],
  });
  expect(await ask("workspace.files.list", { workspaceId })).toBe("插件必须指定已授权的资源前缀");
  // Prefixes are compared by whole path segments: `notes2/a.md` begins with the letters of `notes`
  // but is not inside it. Paths that climb up or start at the root are refused for their form,
  // before anything is said of a file.
  for (const [path, refusal] of [
    ["notes2/a.md", "插件未获准访问该资源路径"],
    ...(knowsLinks ? ["notes/link.md", "notes/etc/hostname"] : []).map((path) => [path, "插件未获准访问该资源路径"]),
    ["notes/../secret.md", "资源 scope 前缀必须是相对路径"],
    ["/etc/hostname", "资源 scope 前缀非法"],
    ["notes/none.md", "插件宿主操作失败,文件不存在"],
    ["notes", "插件宿主操作失败,不是普通文件"],
  ]) {
    // The path is compared along with the answer, so that a failure says which case it was.
    expect([path, await read(path!)]).toEqual([path, refusal]);
  }
  expect(await read("notes/a.md", { workspaceId: "other" })).toBe("插件未获准访问该工作区");

  // A leading `./` is accepted and means the same file. The revision from this read is what a
  // later write must present, as proof that the page knows the current content.
  const { revision } = (await read("./notes/a.md")) as { revision: number };
  const change = { workspaceId, path: "notes/a.md", content: "再见", mode: "replace", expectedRevision: revision };
  const write = (confirmationId: string, more = {}) =>
    ask("workspace.files.write", { ...change, confirmationId, ...more });
  // These four fail on the revision's form, the mode, a stale revision and a protected path. None
  // of them may reach the person, as the empty list of questions shows below.
  expect(await write("a", { expectedRevision: 1.5 })).toBe("expectedRevision 必须是非负整数");
  expect(await write("a", { mode: "append" })).toBe("write mode 非法");
  expect(await write("a", { expectedRevision: revision + 1 })).toContain("文件已在别处改动");
  expect(await write("a", { path: "notes/.git/config", mode: "create", expectedRevision: 0 })).toContain("未获准");
  const questions = () =>
    desktop.dialogs
      .asked("showMessage")
      .slice(1)
      .map(({ text }) => text.split("\n")[0]);
  expect(questions()).toEqual([]);
  // Button 0 refuses, 1 agrees to this change, and 2 also covers later ones.
  desktop.dialogs.answerNext("showMessage", 0);
  expect(await write("a")).toBe("用户没有允许这项更改");
  desktop.dialogs.answerNext("showMessage", 1);
  expect(await write("b")).toMatchObject({ path: "notes/a.md" });
  // In the encoding that it has had.
  expect(readFileSync(join(cwd, "notes/a.md")).toString("hex")).toBe("d4d9bcfb");
  expect(questions()).toEqual(Array(2).fill("「天气」想要修改文件：notes/a.md"));
  const created = { path: "notes/new/b.md", mode: "create", expectedRevision: 0 };
  // "b" already stands for the change to `a.md`, so it cannot confirm a different one, and no
  // question is asked.
  expect(await write("b", created)).toBe("confirmationId 已用于另一项更改");
  desktop.dialogs.answerNext("showMessage", 2);
  await write("c", created);
  await write("d", { ...created, path: "notes/new/c.md" });
  expect(readFileSync(join(cwd, "notes/new/c.md"), "utf8")).toBe("再见");
  // One question each for "a", "b" and "c". After the answer 2, "d" goes through without one.
  expect(questions()).toHaveLength(3);
});

test("a page sees and changes sessions of its workspace alone, and reads what it was opened for", async () => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { page, desktop, provider, sessionId, workspace } = host;
  const { id: workspaceId } = workspace;
  await addPlugin(host, {
    permissions: [
      ...(["sessions.read", "sessions.create", "sessions.configure", "sessions.control", "presets.read"] as const),
      ...(["presets.switch", "runtime.capabilities.read", "secrets.readMetadata", "context.read"] as const),
    ],
    workspaceScopes: [{ workspaceId }],
    providerScopes: [{ providerId: "anthropic-compatible" }],
    contributes: { pages },
  });
  provider.play({ steps: [{ say: "写好了" }] });
  await host.turn("准备工具，写一份说明");
  // No message is named here, so the page gets the whole exchange and not a single message.
  await page.call("plugin:activate", ID, "main", { kind: "agent", sessionId });
  const { id: viewId } = await page.call("plugin:open-view", ID, "main", { kind: "tab", sessionId }, "load");
  const ask = asking(host, viewId);
  expect(await ask("context.read")).toMatchObject({
    messages: [
      { role: "user", text: "准备工具，写一份说明" },
      { role: "assistant", text: "写好了" },
    ],
  });

  const inSession = { workspaceId, sessionId };
  const seen = (await ask("sessions.get", inSession)) as PluginSessionSummary;
  expect(seen).toMatchObject({ ...inSession, status: "completed", runtime: "pi" });
  expect(await ask("sessions.get", { ...inSession, workspaceId: "other" })).toBe("插件未获准访问该工作区");
  expect(await ask("sessions.get", { ...inSession, sessionId: "other" })).toContain("会话不存在");
  // A session yet to be made has no revision, so creating one is checked against the revision of
  // the list.
  const { revision } = (await ask("sessions.list", { workspaceId })) as { revision: number };
  // Queued ahead, since the calls below are awaited and nobody could answer a dialog while they
  // wait.
  for (const answer of [1, 1, 1]) desktop.dialogs.answerNext("showMessage", answer);
  const made = await ask("sessions.create", {
    workspaceId,
    title: "新的",
    runtime: "pi",
    expectedRevision: revision,
    confirmationId: "a",
  });
  expect(made).toMatchObject({ title: "新的", workspaceId });
  // Holds the revision from before the renaming. Once the title has changed, cancelling with it is
  // refused as out of date.
  const change = { ...inSession, expectedRevision: seen.revision };
  expect(await ask("sessions.configure", { ...change, title: "改名", confirmationId: "b" })).toMatchObject({
    title: "改名",
  });
  expect(await ask("sessions.cancel", { ...change, confirmationId: "c" })).toContain("会话已有变化");

  const presets = (await ask("sessions.presets.list", { workspaceId })) as { presetId: string }[];
  const { presetId } = presets.at(-1)!;
  // Read afresh, because the renaming has made the earlier revision stale.
  const { revision: expectedRevision } = (await ask("sessions.get", inSession)) as PluginSessionSummary;
  const request = { ...inSession, presetId, expectedRevision, confirmationId: "d" };
  expect(await ask("sessions.preset.request", request)).toMatchObject({ presetId, effectiveFrom: "next_turn" });
  // The preset is stored at once, although it takes effect only with the next turn.
  expect((await host.record()).presetId).toBe(presetId);

  // The model says nothing, so the turn stays open and there is something to cancel.
  provider.play({ steps: ["silence"] });
  // `send` hands back the turn while it still runs. Waiting for its end here would leave nothing
  // for the page to cancel.
  const turn = await host.send("再写一份");
  // Polled, because the session may not yet count as running when the message has just been sent.
  await expect.poll(() => ask("sessions.get", inSession)).toMatchObject({ status: "running" });
  desktop.dialogs.answerNext("showMessage", 1);
  expect(await ask("sessions.cancel", { ...change, confirmationId: "e" })).toMatchObject({ status: "cancelled" });
  await turn.end();

  const references = [
    { kind: "preset", id: presetId },
    { kind: "skill", id: "none" },
  ];
  // The unknown skill is dropped from the references, and the rest is committed all the same.
  expect(
    await ask("runtime.capabilities.resolve", { workspaceId, runtime: "pi", declaration: { references } }),
  ).toMatchObject({ references: [references[0]], outcome: "committed" });

  // The provider scope narrows the list to a single entry, which tells that a key is set. Asking
  // for another provider by name is refused.
  expect(await ask("secrets.metadata.list", {})).toMatchObject({
    items: [{ providerId: "anthropic-compatible", field: "apiKey", isSet: true }],
  });
  expect(await ask("secrets.metadata.list", { providerId: "openai" })).toBe("插件未获准访问该 provider");
  // `network.fetch` is not among the permissions given above, so the page is told where the person
  // can allow it.
  expect(await ask("network.fetch", { requestId: "x", url: "https://a.example" })).toContain("请在插件设置中授权");
});

atWork("a page says what the agent is to use next, when the person agrees", async () => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { desktop, provider, sessionId, workspace } = host;
  const { id: workspaceId } = workspace;
  await addPlugin(host, {
    permissions: ["runtime.capabilities.read", "runtime.capabilities.inject"],
    workspaceScopes: [{ workspaceId }],
    contributes: { pages },
  });
  const ask = await openPage(host);
  const declaration = { references: [{ kind: "tool", id: "Bash" }] };
  const wanted = { workspaceId, sessionId, runtime: "pi", declaration };
  // Resolving changes nothing but yields the revision that the injection must present.
  const { revision: expectedRevision } = (await ask("runtime.capabilities.resolve", wanted)) as { revision: number };
  desktop.dialogs.answerNext("showMessage", 1);
  const injected = { ...wanted, expectedRevision, confirmationId: "a" };
  expect(await ask("runtime.capabilities.inject", injected)).toMatchObject({ outcome: "committed" });
  provider.play({ steps: [{ say: "好" }] });
  await host.turn("继续写那份说明");
  // What was declared reaches the agent as a sentence in the next request to the model.
  expect(host.asked().at(-1)).toContain("请在本轮使用 工具 Bash");
});

atWork.each<AgentRuntime>(["pi", "claude"])("an agent on %s uses the tool of a plugin", async (runtime) => {
  const host = await startAgentHost(runtime);
  onTestFinished(host.end);
  const { page, provider, sessionId, desktop } = host;
  await addPlugin(host, {
    permissions: ["agent.tools"],
    contributes: { pages, tools: [forecast] },
  });
  // Plays the plugin's page inside the hidden window: it opens the view, listens for calls and
  // registers the tool last, so that no call can come before there is someone to answer it.
  async function play({ page: hidden }: MemoryHiddenPage): Promise<void> {
    const { id } = await hidden.call("plugin:open-view", ID, "main", { kind: "tool" }, "load");
    const ask = (name: string, ...args: unknown[]) => hidden.call("plugin:page-request", id, name, args);
    hidden.on("plugin:page-push", (_, name, [call]) => {
      if (name !== "plugin-host:tool-call") return;
      const { callId, args } = call as { callId: string; args: { city: string } };
      // An answer carries the id of its call, then a result or, with null in its place, an error.
      // "火星" is there to take the second way.
      if (args.city === "火星") void ask("plugin-host:tool-result", callId, null, "没有这个城市");
      else void ask("plugin-host:tool-result", callId, { 天气: `${args.city}有雨` });
    });
    await ask("plugin-host:tool-register", "forecast");
  }
  // Set up before the first turn, because the hidden page opens during the agent's work and would
  // otherwise find nobody to play it.
  desktop.hiddenPages.onOpened((opened) => void play(opened));

  provider.play({ steps: [{ say: "好" }] });
  await host.turn("准备工具，写一份说明");
  // The name contains 16 hex digits that the test does not work out itself, so it is read from the
  // tools offered to the model.
  const [tool] = /mcp__plugin-[0-9a-f]{16}__forecast/.exec(host.asked().at(-1)!)!;
  const call = (input: object) => ({ steps: [{ call: tool, with: input }] });
  await page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
  // One call succeeds, one is refused by the plugin, and one has a parameter that was never
  // declared. The model must hear of all three within the same turn.
  provider.play(call({ city: "上海" }), call({ city: "火星" }), call({ city: "上海", street: "x" }), {
    steps: [{ say: "好" }],
  });
  await host.turn("明天天气如何");
  const asked = host.asked().at(-1)!;
  expect(asked).toContain("上海有雨");
  expect(asked).toContain("没有这个城市");
  expect(asked).toContain("street");
  // The calls have shared one hidden page instead of opening one each.
  expect(desktop.hiddenPages.all()).toHaveLength(1);

  // Revoking closes the hidden page right away, and the next request no longer offers the tool.
  await page.call("plugin:revoke", ID);
  expect(desktop.hiddenPages.all()).toEqual([]);
  provider.play({ steps: [{ say: "好" }] });
  await host.turn("再看看，写一份说明");
  expect(JSON.parse(host.asked().at(-1)!).tools.map(({ name }: { name: string }) => name)).not.toContain(tool);
});
