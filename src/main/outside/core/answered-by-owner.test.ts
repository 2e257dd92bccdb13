/*
 * Sends requests through a memory desktop's page and checks who answers them and with which
 * arguments. The handler and the echoing Core return what reaches them, so most expected values
 * are the arguments after the scope was taken off and names were changed. The tables go from a
 * desktop that owns its data, through scopes it refuses and a Core without a connection, to a
 * connected Core. The tests after them use clients with answers of their own or change the
 * selection during a call. Each request gets a new desktop, while a test may keep one set of
 * targets for several requests.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { coreScopeKey, type CoreTarget } from "@riziro/shared/core-target";
import type { RequestName } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { answeredByOwner } from "./answered-by-owner";
import type { CoreCall } from "./wire/calls";
import type { CoreClient, CoreSelection, CoreTargets } from "./selection";

const current = { targetId: "local", generation: 0 };
/**
 * Differs from the selection by generation alone, so its refusal shows that a matching target id
 * is not enough.
 */
const stale = { targetId: "local", generation: 1 };
/**
 * Takes any value, so that malformed scopes can be sent as well. `takeScope` recognizes the
 * wrapper by its own key, and only on the last argument that is not undefined.
 */
const wrapped = (scope: unknown) => ({ [coreScopeKey]: scope });

/**
 * `askCore` collects the known Core ids from the snapshot's targets: "other" is known there, and
 * "db" is not.
 */
const other = { id: "r", name: "", kind: "remote", coreId: "other" } as CoreTarget;
/**
 * A function, not a value: the selection is read anew at each look, so a test can change it while
 * a request is under way.
 */
const selecting = (selection: () => CoreSelection): CoreTargets => ({
  selection,
  snapshot: () => ({ currentId: "local", generation: 0, targets: [other] }),
});
const desktopAlone = selecting(() => ({ ...current, owner: "desktop" }));
/**
 * Without a client this is a Core that is selected but not connected. Tests that need answers
 * spread a client over it.
 */
const owned = { ...current, owner: "local-core", coreId: "here" } as const;

/** A Core that answers with what it was asked. */
function coreWith(capabilities: string[]) {
  // Both the client and the selection read this object at each use. `meanwhile` runs inside `ask`,
  // after the checks before sending and before those on the answer.
  const state = { generation: 0, capabilities, meanwhile() {} };
  const client = {
    // Must stay a getter: the capabilities are read again after the answer, and a copied list
    // would hide their withdrawal.
    get capabilities() {
      return state.capabilities;
    },
    // The echo begins with the call's id, which is why expected answers start with words such as
    // "resource" or "session".
    async ask({ id, body }: CoreCall) {
      state.meanwhile();
      const { operation, args } = body as { operation: string; args: unknown[] };
      return [id, operation, args];
    },
  } satisfies CoreClient;
  return { state, targets: selecting(() => ({ ...owned, generation: state.generation, client })) };
}

/** Sends a request as the bridge does. What reaches its handler comes back. */
async function askDesktop(name: RequestName, args: unknown[], targets = desktopAlone): Promise<unknown> {
  const desktop = createMemoryDesktop();
  const { page } = await desktop.windows.open({ address: "app:///index.html" });
  // Drops the request itself, which comes first, and returns only the arguments after it.
  const seen = (_: unknown, ...rest: unknown[]) => rest;
  answeredByOwner(desktop.messages, targets).handle(name, seen as never);
  // The cast lets a test send arguments that the message's type would forbid, malformed scopes
  // among them.
  return (page.call as (name: string, ...args: unknown[]) => Promise<unknown>)(name, ...args);
}

// Only undefined counts as absent. For "agent:get-sdk-messages" the trailing undefined goes, then
// the wrapper, and null stays: ["s1", null]. In "agent:search-messages" the two gaps before the
// wrapper go too. The "chat-tool" requests carry a bare scope at a fixed place, where null means
// that none was given. "settings:update" reaches its handler with the wrapper still on.
test.each<[RequestName, unknown[], unknown[]]>([
  ["agent:get-skills", ["ws", wrapped(current)], ["ws"]],
  ["agent:search-messages", ["词", undefined, undefined, wrapped(current)], ["词"]],
  ["agent:get-sdk-messages", ["s1", null, wrapped(current), undefined], ["s1", null]],
  ["chat:list-conversations", [wrapped(current)], []],
  ["storage:get-stats", [], []],
  ["chat-tool:test", ["search", current], ["search"]],
  ["chat-tool:update-state", ["search", stale, null], ["search", stale]],
  ["settings:update", [wrapped(stale)], [wrapped(stale)]],
])("%s: the handler sees plain arguments", async (name, sent, seen) => {
  expect(await askDesktop(name, sent)).toEqual(seen);
});

// The desktop refuses bad scopes for its own data too, in the words of the request's family. Shape
// is checked before currency: generation -1 is malformed, generation 1 is well formed but stale. A
// wrapped null becomes {} and is malformed. Rows with a current scope or none fail on an id that
// belongs to another Core, or on an empty one.
test.each<[RequestName, unknown[], string]>([
  ["agent:get-skills", ["ws", wrapped(stale)], "Core 已切换，资源请求目标已过期"],
  ["agent:get-skills", ["ws", wrapped("local")], "Core 资源目标 scope 无效"],
  ["global-skill:list", [wrapped({ targetId: 1, generation: 0 })], "Core 资源目标 scope 无效"],
  ["user-profile:get", [wrapped(stale)], "Core 已切换，拒绝旧维护请求"],
  ["storage:cleanup", [{}, wrapped({ ...current, generation: -1 })], "Core 维护请求 scope 无效"],
  ["storage:cleanup", [{}, wrapped(null)], "Core 维护请求 scope 无效"],
  ["agent:get-sdk-messages", ["s1", wrapped({ ...current, targetId: "x" })], "Core payload scope 无效或已过期"],
  ["agent:get-sdk-messages", ["", wrapped(current)], "会话标识不能为空"],
  ["agent:get-sdk-messages", ["core:x:s1", wrapped(current)], "会话不属于当前本机 Core"],
  ["chat:get-branch", ["c1", wrapped({})], "Core Chat目标scope无效"],
  ["chat:get-branch", ["c1", wrapped(stale)], "Core已切换，Chat请求目标已过期"],
  ["chat:get-branch", ["core-chat:x:c1", wrapped(current)], "Chat对话所属Core与当前目标不一致"],
  ["chat:send-message", [{ conversationId: "core-chat:x:c1" }], "Chat对话所属Core与当前目标不一致"],
  ["chat-tool:update-state", ["search", {}, stale], "Core 已切换，请重试工具操作"],
  ["file:write-text", ["/a", "b", { sessionId: "core:x:s1" }], "会话不属于当前 Core"],
  ["chat:submit-request", [{}, wrapped(stale)], "CHAT_SUBMIT_REJECTED: Core已切换，Chat请求目标已过期"],
])("%s %j is refused", async (name, sent, refusal) => {
  // A string given to `toThrow` need only be part of the message.
  await expect(askDesktop(name, sent)).rejects.toThrow(refusal);
});

test.each<[RequestName, string]>([
  ["agent:get-skills", "当前 Core 未连接，不能访问资源；不会回退本机"],
  ["agent:search-messages", "当前 Core 未连接，无法读取所属领域数据"],
  ["agent:get-sdk-messages", "当前 Core 未连接，不能访问会话历史"],
  ["chat:list-conversations", "当前Core未连接，Chat不会回退本机"],
  ["chat-tool:get-all-tools", "当前 Core 未连接"],
  ["planning:list-todos", "当前 Core 未连接，不能访问任务/日程"],
  ["agent:create-session", "本地Core未就绪"],
])("%s is never answered from the desktop's data while a Core owns it", async (name, refusal) => {
  // No arguments and no scope are sent. The missing connection is looked at before the missing
  // scope, so that is the refusal heard.
  await expect(
    askDesktop(
      name,
      [],
      selecting(() => owned),
    ),
  ).rejects.toThrow(refusal);
});

const manage = "resources.manage";
/**
 * Pages see a session as "core:here:s1"; the Core "here" is asked about "s1".
 */
const ofCore = { sessionId: "core:here:s1" };
const preset = { presetScope: "user-global", presetId: "p" };
// An array is the expected echo, a string the expected refusal. An echo without an operation in
// front, as for "file:resolve-and-read", came from the desktop's handler although a Core is
// selected. "core:a: b" passes as plain text because only a `sessionId` inside a record is taken
// for a session's name. In "agent:kill-process" the session's id is renamed and moved out of the
// record, giving ["s1", { pid: 7, startTime: 1 }].
test.each<[RequestName, unknown[], capabilities: string[], answer: unknown]>([
  ["agent:list-presets", ["ws"], [manage], ["resource", "listAgentPresets", ["ws"]]],
  ["agent:get-skills", ["ws"], [manage], ["resource", "getAllWorkspaceSkills", ["ws", true]]],
  ["agent:create-global-preset", [{}], [manage], ["resource", "createAgentPreset", [null, {}]]],
  ["agent:delete-global-preset", [preset], [manage], ["resource", "deleteAgentPreset", [null, "p"]]],
  ["agent:delete-global-preset", [{ presetId: "p" }], [manage], "只允许删除明确引用的用户全局预设"],
  ["skill-master:read", ["s"], [manage], "当前 Core 不支持资源操作: readMasterSkillContent；不会回退本机"],
  ["agent:list-presets", ["ws"], [], "当前 Core 不支持 resources.manage；不会回退本机"],
  ["agent:search-messages", ["词"], ["domain.sessionMessageSearch.v1"], ["domain", "sessionMessageSearch", ["词"]]],
  [
    "agent:search-messages",
    ["core:db:connect"],
    ["domain.sessionMessageSearch.v1"],
    ["domain", "sessionMessageSearch", ["core:db:connect"]],
  ],
  ["agent:search-messages", ["词"], [], "当前 Core 未向本连接开放领域操作：sessionMessageSearch"],
  ["agent:toggle-pin", ["s1"], [], ["session", "agent:toggle-pin", ["s1"]]],
  ["planning:delete-todo", ["t1", "ws"], ["planning"], ["planning", "deleteTodo", ["t1"]]],
  [
    "planning:snooze-reminder",
    [{ id: "r1", minutes: 5 }, "ws"],
    ["planning"],
    ["planning", "snoozePlanningReminder", ["r1", 5]],
  ],
  ["planning:create-todo", [{}], [], "当前 Core 尚不支持任务/日程，请更新 Core；不会回退到本机数据"],
  [
    "agent:delete-attached-file",
    ["/a", ofCore],
    [],
    ["session", "agent:delete-attached-file", ["/a", { sessionId: "s1" }]],
  ],
  [
    "agent:kill-process",
    [{ ...ofCore, pid: 7, startTime: 1 }],
    [],
    ["session", "kill_session_process", ["s1", { pid: 7, startTime: 1 }]],
  ],
  [
    "visualization:read",
    [{ ...ofCore, id: "v", revision: "r" }],
    ["domain.readVisualization.v1"],
    ["domain", "readVisualization", ["s1", "v", "r"]],
  ],
  ["file:resolve-and-read", ["/a"], [], ["/a"]],
  ["file:write-text", ["/a", "core:a: b"], [], ["/a", "core:a: b"]],
  ["agent:show-attached-in-folder", ["/a", ofCore], [], "文件在另一台设备上"],
  ["automation:toggle", ["a1", "true"], [], "active必须是boolean"],
  ["automation:delete", ["core:other:a1"], [], "Automation或关联会话不属于当前Core"],
  ["chat:list-conversations", [], [], "当前Core不支持Chat，请更新Core；不会回退本机"],
  ["chat:send-message", [{ enabledToolIds: ["search"] }], ["chat"], "当前Core不支持Chat工具；不会发送工具请求"],
  [
    "chat:send-message",
    [{ conversationId: "c1", systemMessage: "甲", tellsTime: true }],
    ["chat"],
    [
      "chat",
      "chat:send-message",
      [{ conversationId: "c1", systemMessage: expect.stringMatching(/^甲\n\n当前日期：/) }],
    ],
  ],
  [
    "chat:save-attachment",
    [{ conversationId: "c1", filename: "长.png", mediaType: "image/png", data: "大", forModels: "小" }],
    ["chat"],
    [
      "chat",
      "chat:save-attachment",
      [{ conversationId: "c1", filename: "长.jpg", mediaType: "image/jpeg", data: "小" }],
    ],
  ],
  ["chat:stop-generation", ["c1"], ["chat", "chat.stop.run.v1"], "未提供安全的按轮停止能力"],
  ["chat:submit-request", [{}], ["chat"], "CHAT_SUBMIT_REJECTED: 当前Core不支持持久Chat请求；不会回退旧入口"],
  ["chat:submit-request", [{}], ["chat", "chat.requests.v1"], "Core Chat受理回执无效；请查询原请求状态"],
])("%s %j goes to a Core that owns the data and has %j", async (name, sent, capabilities, answer) => {
  const { targets } = coreWith(capabilities);
  // The scope is added here for all rows. It is taken off again before the call, so no expected
  // answer contains it.
  const asked = askDesktop(name, [...sent, wrapped(current)], targets);
  if (typeof answer === "string") await expect(asked).rejects.toThrow(answer);
  else expect(await asked).toEqual(answer);
});

test("a Core knows a change of an automation again by its id", async () => {
  const { targets } = coreWith([]);
  const asked = (name: RequestName, ...args: unknown[]) => askDesktop(name, args, targets);
  // The given operation id is trimmed, and the time zone is filled in because the page sent none.
  expect(await asked("automation:create", { name: "n", operationId: " o1 " })).toEqual([
    "automation",
    "create",
    [{ input: { name: "n", timeZone: expect.any(String) as string }, operationId: "o1" }],
  ]);
  // The toggle carries no operation id, so one of 36 characters is made for it.
  const operationId = expect.stringMatching(/^[\w-]{36}$/) as string;
  expect(await asked("automation:toggle", "core:here:a1", false)).toEqual([
    "automation",
    "update",
    [{ input: { id: "a1", active: false }, operationId }],
  ]);
});

test("a Core knows a session's goal by an id of its own, and its overview is put together here", async () => {
  const asked: unknown[] = [];
  const now = { id: "g2", sessionId: "s1", goal: "写", status: "paused" };
  const before = { id: "g1", sessionId: "s1", goal: "读", status: "completed" };
  // Each call is recorded under its operation, so the order in which a request asks can be checked
  // as well.
  const client: CoreClient = {
    capabilities: [],
    async ask({ body }: CoreCall) {
      const { operation, args = [] } = body as { operation: string; args?: unknown[] };
      asked.push([operation, ...args]);
      if (operation === "agent:list-sessions") return [{ id: "s1", title: "说明" }];
      if (operation === "history") return [before];
      // The goal of s3 comes first, so taking the first entry instead of matching the session
      // would pick g3.
      return operation === "list" ? [{ ...now, id: "g3", sessionId: "s3" }, now] : [];
    },
  };
  const targets = selecting(() => ({ ...current, owner: "remote-core", coreId: "other", client }));
  const ask = (name: RequestName, ...args: unknown[]) => askDesktop(name, args, targets);
  const sessionId = "core:other:s1";

  await ask("agent:goal-start", sessionId, "写", { stopWhen: "晚上" });
  await ask("agent:goal-update", sessionId, { goal: "再写" });
  // Starting needs one call. Updating first lists the goals to find g2 by its session s1, and only
  // then sends the patch.
  expect(asked).toEqual([
    ["start", { sessionId: "s1", goal: "写", contract: { stopWhen: "晚上" } }],
    ["list"],
    ["update", { goalId: "g2", patch: { goal: "再写" } }],
  ]);
  expect(await ask("agent:goal-get", "core:other:s2")).toBeNull();
  // Reading a missing goal gives null, but changing one is an error.
  await expect(ask("agent:goal-pause", "core:other:s2")).rejects.toThrow("此Core会话没有Goal");
  await expect(ask("agent:goal-get", "s1")).rejects.toThrow("Goal会话不属于当前Core");
  const entry = { sessionTitle: "说明" };
  // Session ids come back in the page's form. Only s1 has a title in the session list, so the
  // entry for s3 has none.
  expect(await ask("agent:goal-overview")).toEqual({
    live: [
      { goal: { ...now, id: "g3", sessionId: "core:other:s3" }, archived: false },
      { ...entry, goal: { ...now, sessionId }, archived: false },
    ],
    history: [{ ...entry, goal: { ...before, sessionId }, archived: true }],
  });
});

test("a Core gets the whole configuration of a workspace's servers, with what others have changed meanwhile", async () => {
  const server = (command: string) => ({ type: "stdio", enabled: true, command });
  const asked: unknown[] = [];
  const client: CoreClient = {
    capabilities: [manage],
    async ask({ body }: CoreCall) {
      const { operation, args } = body as { operation: string; args: unknown[] };
      // Answered before the recording below, so `asked` holds only what was written.
      if (operation === "getWorkspaceMcpConfig") return { servers: { a: server("a"), b: server("b"), c: server("c") } };
      asked.push(args);
    },
  };
  const targets = selecting(() => ({ ...owned, client }));
  // `seen` is what the page knew when editing began. Comparing it with `config` separates the
  // page's own changes from those it never saw.
  const save = (config: object, seen: object) =>
    askDesktop("agent:save-mcp-config", ["ws", config, seen, wrapped(current)], targets);
  // The page adds a "c" it had not seen, while the Core already has one. Nothing is written, as
  // the two entries expected below confirm.
  await expect(save({ servers: { c: server("new") } }, { servers: {} })).rejects.toThrow("已经有名为「c」");
  // "b" was seen and is now gone, so it is removed; "a" and "c" were not seen and stay.
  await save({ servers: {} }, { servers: { b: server("b") } });
  await save({ servers: { b: server("b2") } }, { servers: { b: server("b") } });
  expect(asked).toEqual([
    ["ws", { servers: { a: server("a"), c: server("c") } }],
    ["ws", { servers: { a: server("a"), b: server("b2"), c: server("c") } }],
  ]);
});

test("a Core says that a plan was answered before", async () => {
  // Exactly false is the answer that `askCore` turns into the error for something already settled.
  const client: CoreClient = { capabilities: [], ask: async () => false };
  const answer = { sessionId: "s1", requestId: "r1", action: "approve_auto" };
  const asked = askDesktop(
    "agent:exit-plan-mode:respond",
    [answer],
    selecting(() => ({ ...owned, client })),
  );
  await expect(asked).rejects.toThrow("Core计划审批已失效");
});

test("a Core's answer is dropped when it was left meanwhile, or may no longer give it", async () => {
  for (const [change, refusal] of [
    [{ generation: 1 }, "Core 已切换，忽略旧 Core 资源响应"],
    [{ capabilities: [] }, "Core 资源权限已变化，忽略旧资源响应"],
  ] as const) {
    const { targets, state } = coreWith([manage]);
    // Changes the shared state during the call, so the request passes the first checks and fails
    // those on its answer.
    state.meanwhile = () => Object.assign(state, change);
    await expect(askDesktop("agent:get-skills", ["ws", wrapped(current)], targets)).rejects.toThrow(refusal);
  }
  // With a connected Core, the lack of a scope is itself refused.
  await expect(askDesktop("agent:get-skills", ["ws"], coreWith([manage]).targets)).rejects.toThrow("缺少目标 scope");
});
