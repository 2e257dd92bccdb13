/*
 * Builds the page's operations from the message catalog and sets them against a fake line. `sent`
 * records what goes out, `answers` holds replies that the test gives when it chooses, and `pushed`
 * lets it speak as the host. Many of the tests turn on timing: the target may become known, change
 * or fail to arrive before a scoped call is sent, or change while its answer is under way.
 * Operations are made anew for each test, since they remember the target and a running read of the
 * settings.
 */
import { coreScopeKey } from "@riziro/shared/core-target";
import { messageCatalog, type AgentPreviewApi, type DesktopApi } from "@riziro/shared/messages";
import { beforeEach, expect, test, vi } from "vitest";
import { createOperations } from "./operations";

const atHome = { targetId: "local", generation: 1 };
const away = { targetId: "remote", generation: 2 };
/**
 * Gives the snapshot in which this scope is the current one.
 */
const snapshotOf = ({ targetId, generation }: typeof atHome) => ({ currentId: targetId, generation, targets: [] });
/**
 * `never` fits the parameter of both operations that take it, so one value serves them.
 */
const input = { text: "你好" } as never;
const switchedBeforeSending = "Core 已切换，请重新操作";
const switchedBeforeAnswer = "Core 已切换，忽略旧资源响应";

/** The host as the bridge sees it: what was sent, and answers that the test gives when it likes. */
const sent: [name: string, ...args: unknown[]][] = [];
/**
 * Kept by message name, so calls of one message share an answer until the map is cleared.
 */
const answers = new Map<string, Answer>();
const pushed = new Map<string, (payload: unknown) => void>();
let operations: ReturnType<typeof createOperations>;
let api: DesktopApi;

interface Answer {
  promise: Promise<unknown>;
  resolve(value: unknown): void;
  reject(error: Error): void;
}

/**
 * Makes the answer for whoever comes first, the call or the test, so a test may resolve it before
 * the message is sent.
 */
function answerTo(name: string): Answer {
  const known = answers.get(name);
  if (known) return known;
  const answer = {} as Answer;
  // The executor runs at once, so `resolve` and `reject` are there before `answerTo` returns.
  answer.promise = new Promise((resolve, reject) => Object.assign(answer, { resolve, reject }));
  answers.set(name, answer);
  return answer;
}

beforeEach(() => {
  sent.length = 0;
  answers.clear();
  operations = createOperations({
    line: {
      call: (name, args) => {
        sent.push([name, ...args]);
        return answerTo(name).promise;
      },
      notify: (name, args) => sent.push([name, ...args]),
    },
    subscribe(name, callback) {
      pushed.set(name, callback);
      return () => void pushed.delete(name);
    },
    callSynchronously: (name, ...args) => sent.push([name, ...args]),
  });
  api = operations.operationsOf(messageCatalog, "app") as unknown as DesktopApi;
});

test("parameters become the message's arguments, also in groups and with defaults", () => {
  void api.auth.listDevices();
  // The page gives no second argument; the catalog's row adds the false.
  void api.installSkinZip("/skin.zip");
  void api.updateSettings({ themeMode: "dark" });
  api.notifyRendererReady();
  expect(sent).toEqual([
    ["auth:list-devices"],
    ["skins:install-zip", "/skin.zip", false],
    ["settings:update", { themeMode: "dark" }],
    ["settings:renderer-ready"],
  ]);
  // A page gets the rows of its own sender: `capture` belongs to the preview and is absent from
  // the app.
  const preview = operations.operationsOf(messageCatalog, "agent-preview") as unknown as AgentPreviewApi;
  expect(Object.keys(preview).sort()).toEqual(["capture", "notifyReady", "onRender", "sendError", "sendResult"]);
  expect(api).not.toHaveProperty("capture");
});

test("readers of the settings share one request while it runs, and its failure", async () => {
  const reads = [api.getSettings(), api.getSettings()];
  answerTo("settings:get").reject(new Error("损坏"));
  expect((await Promise.allSettled(reads)).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  // Without this the next read would be handed the rejected promise again.
  answers.clear();
  const next = api.getSettings();
  answerTo("settings:get").resolve("settings");
  expect(await next).toBe("settings");
  // One request for the pair, one for the read after the failure.
  expect(sent).toHaveLength(2);
});

test("the first scoped calls ask for the target once, then name it after their last present argument", async () => {
  // The undefined at the end counts as absent: the target takes its place in the message.
  const calls = [api.listConversations(), api.getRecentMessages("chat", undefined as never)];
  // Both scoped messages are held back until the target is known, and the question is asked once
  // for the two.
  expect(sent).toEqual([["core-target:list"]]);
  answerTo("core-target:list").resolve(snapshotOf(atHome));
  // Resolved ahead of its call, which goes out once the target's answer has been handled.
  answerTo("chat:list-conversations").resolve("conversations");
  answerTo("chat:get-recent-messages").resolve("messages");
  expect(await Promise.all(calls)).toEqual(["conversations", "messages"]);
  expect(sent.slice(1)).toEqual([
    ["chat:list-conversations", { [coreScopeKey]: atHome }],
    ["chat:get-recent-messages", "chat", { [coreScopeKey]: atHome }],
  ]);
});

test("a page that has asked for the target needs no second question before its calls", async () => {
  const asked = api.listCoreTargets();
  answerTo("core-target:list").resolve(snapshotOf(atHome));
  expect(await asked).toEqual(snapshotOf(atHome));
  void api.listConversations();
  // Checked in the same turn: with the target known, the call goes out without waiting.
  expect(sent).toEqual([["core-target:list"], ["chat:list-conversations", { [coreScopeKey]: atHome }]]);
});

test("a switch that overtakes the first answer wins, and the waiting call is not sent", async () => {
  const call = api.listConversations();
  // Generation 2 is known before the answer with generation 1 arrives; that late answer must not
  // set the target back.
  operations.coreTargetChanged(snapshotOf(away));
  answerTo("core-target:list").resolve(snapshotOf(atHome));
  await expect(call).rejects.toThrow(switchedBeforeSending);
  void api.listConversations();
  expect(sent.at(-1)).toEqual(["chat:list-conversations", { [coreScopeKey]: away }]);
});

test("after a failure to learn the target the next call asks again", async () => {
  const call = api.listConversations();
  answerTo("core-target:list").reject(new Error("读取失败"));
  await expect(call).rejects.toThrow("读取失败");
  // Forgets the rejected answer, so that the second question stays open.
  answers.clear();
  void api.listConversations();
  expect(sent).toEqual([["core-target:list"], ["core-target:list"]]);
});

// A chat submission fails with a text of its own that begins with a code; the other operation
// gives the general one.
test.each([
  ["submitChatRequest", "CHAT_SUBMIT_REJECTED: Core 已切换，未派发请求"],
  ["sendMessage", switchedBeforeSending],
] as const)("%s for a Core that is no longer current is not sent", async (name, message) => {
  operations.coreTargetChanged(snapshotOf(away));
  await expect(api[name](input, atHome)).rejects.toThrow(message);
  expect(sent).toEqual([]);
  // Null stands for the current target, here `away`.
  void api[name](input, null);
  expect(sent).toEqual([[expect.any(String), input, { [coreScopeKey]: away }]]);
});

test("an answer that comes after a switch is dropped, except that of a chat submission", async () => {
  operations.coreTargetChanged(snapshotOf(atHome));
  // Both go out in this turn, as the target is known. Were they still waiting, the switch would
  // stop them with the message for calls not yet sent.
  const calls = [api.stopGeneration("chat"), api.submitChatRequest(input)];
  operations.coreTargetChanged(snapshotOf(atHome));
  operations.coreTargetChanged(snapshotOf(away));
  answerTo("chat:stop-generation").resolve(true);
  answerTo("chat:submit-request").resolve("accepted");
  const [stopped, submitted] = await Promise.allSettled(calls);
  expect(stopped).toMatchObject({ reason: { message: switchedBeforeAnswer } });
  expect(submitted).toMatchObject({ value: "accepted" });
});

test.each([
  ["an answer", async () => ({ tab: "tab" }), { tab: "tab" }],
  ["nothing", () => undefined, undefined],
  [
    "a failure",
    () => {
      // Thrown in the call itself, while the first case gives a promise: the reply must cover
      // both.
      throw new TypeError("没有此标签");
    },
    { ok: false, error: "TypeError: 没有此标签" },
  ],
])("a window request gets its reply: %s", async (_, callback, result) => {
  api.onPrepareWindowSessionMove(callback as never);
  pushed.get("window:move-prepare")!({ handoffId: "handoff" });
  // The callback's result is awaited even where it is a plain value, so the reply is not there yet
  // in this turn.
  await vi.waitFor(() => expect(sent).toEqual([["window:move-reply", "handoff", result]]));
});
