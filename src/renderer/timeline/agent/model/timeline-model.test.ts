/*
 * Tests the models behind the timeline with small hand-made logs: rows, the layout of turns,
 * prompts, recovery actions, figures and task history. The helpers at the top make one message
 * each and reuse its text or name as its id, so expected rows can be read as plain words. Most
 * checks go through `createItemBuilder`, whose rows are then handed to the function under test.
 */
import type { SDKAssistantMessage, SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import { expect, test } from "vitest";
import { parseUserPromptParts } from "./prompt-parts";
import { recoveryActionsOf } from "./recovery-actions";
import { formatRunDuration, formatStopwatch, runFiguresOf } from "./run-figures";
import { collectTaskHistory } from "./task-list";
import { createItemBuilder, type TurnItem } from "./timeline-items";
import { layoutTurn } from "./turn-layout";
import { turnSteps, type TurnStep } from "./turn-steps";

/**
 * The text is also the uuid and so becomes the row's key, which `shown` prints. Two messages of
 * one log need different texts to keep readable keys.
 */
const prompt = (text: string, fields = {}): SDKMessage => ({
  type: "user",
  uuid: text,
  message: { content: [{ type: "text", text }] },
  ...fields,
});
const reply = (uuid: string, block: SDKContentBlock, fields = {}): SDKAssistantMessage => ({
  type: "assistant",
  uuid,
  message: { content: [block] },
  ...fields,
});
const say = (text: string, fields = {}) => reply(text, { type: "text", text }, fields);
const think = (thinking: string) => reply(thinking, { type: "thinking", thinking });
/**
 * One name serves as uuid, call id and tool name, so `result("A")` answers `call("A")`, and a
 * sub-agent's message can name its parent the same way.
 */
const call = (name: string) => reply(name, { type: "tool_use", id: name, name, input: {} });
const result = (id: string): SDKMessage => ({
  type: "user",
  message: { content: [{ type: "tool_result", tool_use_id: id, content: "好" }] },
});
/**
 * The subtype is the key of the row. An interruption that is folded into a turn uses up no key, so
 * a second one behind it still gets this id.
 */
const notice = (subtype: string, fields = {}): SDKMessage => ({ type: "system", subtype, uuid: subtype, ...fields });
/**
 * Shared by a notice and a prompt: the same run and trigger ids make the builder drop the notice.
 */
const relayed = {
  _provenance: { schemaVersion: 1, messageId: "m", runId: "r", triggerId: "t", author: { type: "agent" } },
};

/**
 * A question mark stands for a call without a result, and the steps inside a call follow behind
 * ">".
 */
const named = (step: TurnStep): string =>
  step.type === "tool"
    ? [step.call.toolName + (step.call.result ?? "?"), ...step.steps.map(named)].join(">")
    : step.text;

/**
 * Writes a turn as its process in brackets, then its answer, then the reason for its early end;
 * any other row as its key. The arrays become text with commas between their members.
 */
function shown(messages: SDKMessage[]): string[] {
  return createItemBuilder()(messages).map((item) => {
    if (item.type !== "assistant-turn") return item.key;
    const { process, answer } = layoutTurn(turnSteps(item, false));
    return `[${process.map(named)}]${answer.map(named)}${item.interruption ?? ""}`;
  });
}

// The rows also fix which notices part a turn: `compacting` leaves 甲 and 乙 in one, while
// `compact_boundary` stands between two.
test.each<[string, SDKMessage[], string[]]>([
  ["remarks fold with the calls", [say("甲"), call("A"), result("A"), say("乙"), say("丙")], ["[甲,A好]乙,丙"]],
  ["an end in a call has no answer", [say("甲"), call("A")], ["[甲,A?]"]],
  ["a task ticked off keeps the answer", [say("甲"), call("TaskUpdate"), think("想")], ["[TaskUpdate?,想]甲"]],
  ["a thought alone is the answer", [think("想")], ["[]想"]],
  ["a sub-agent speaks inside its call", [call("Agent"), say("子", { parent_tool_use_id: "Agent" })], ["[Agent?>子]"]],
  ["an error is no text", [say("甲"), say("错", { error: { message: "错" } })], ["[]甲"]],
  ["a result behind a prompt", [call("A"), prompt("问"), result("A"), say("甲")], ["[A好]", "问", "[]甲"]],
  ["a result behind a notice", [call("A"), notice("permission_denied"), result("A")], ["[A好]", "permission_denied"]],
  ["a compaction that runs", [say("甲"), notice("compacting"), say("乙")], ["[]甲,乙"]],
  ["one that has ended", [say("甲"), notice("compact_boundary"), say("乙")], ["[]甲", "compact_boundary", "[]乙"]],
  ["one that was not needed", [prompt("/compact"), notice("compact_noop")], ["/compact", "compact_noop"]],
  ["a stop", [say("甲"), notice("interruption_record", { message: "停" })], ["[]甲停"]],
  [
    "news behind a stop",
    [say("甲"), notice("interruption_record", { message: "停" }), notice("interruption_record")],
    ["[]甲停", "interruption_record"],
  ],
  ["a stop before any word", [prompt("问"), notice("interruption_record")], ["问", "interruption_record"]],
  ["a relayed prompt with its notice", [notice("task_trigger", relayed), prompt("问", relayed)], ["问"]],
])("%s", (_, messages, rows) => expect(shown(messages)).toEqual(rows));

test("a growing reply leaves earlier rows and calls the objects that they were", () => {
  // One builder must make both lists, since its memory of the former rows is what keeps them the
  // same objects.
  const build = createItemBuilder();
  const settled = [prompt("一"), say("甲"), prompt("二"), call("A"), result("A")];
  // Both replies carry the uuid "live", so the last row keeps its key while its message is another
  // object.
  const [before, after] = ["乙", "乙丙"].map((text) => build([...settled, say(text, { uuid: "live" })]));
  expect(after!.map((item, index) => item === before![index])).toEqual([true, true, true, false]);
  // The fourth row is a new object, yet its first step, the answered call A, must still hold the
  // same `call`.
  const [first, second] = [before, after].map((items) => turnSteps(items![3] as TurnItem, true)[0] as { call: object });
  expect(second!.call).toBe(first!.call);
});

test("a prompt is parted into files and all of its words", () => {
  const words = "字".repeat(100_001);
  // The line 杂 is no entry of the list and is passed over, and the extension JPG is matched in
  // lower case.
  const { files, text } = parseUserPromptParts(
    prompt(`<attached_files>\n- 图.JPG: C:\\图.JPG\n杂\n</attached_files>\n${words}`),
  );
  expect(files).toEqual([{ filename: "图.JPG", localPath: "C:\\图.JPG", mediaType: "image/jpeg" }]);
  expect(text).toBe(words);
});

// Remedies for the code come before the host's offers, and `settings` goes last: `invalid_request`
// gives its three remedies, then 设置. An offer that cannot be taken up counts as none, so 充值 gives
// way to the usual two.
test.each([
  [{ _errorActions: [{ label: "换模型", action: "select_model" }] }, ["换模型"]],
  [{ _errorActions: [{ label: "充值", action: "unknown" }] }, ["重试", "在新会话中重试"]],
  [{ _errorCode: "invalid_api_key", _errorActions: [{ label: "重试", action: "retry" }] }, ["打开渠道设置", "重试"]],
  [
    { _errorCode: "invalid_request", _errorActions: [{ label: "设置", action: "settings" }] },
    ["重新选择模型", "重试", "在新会话中重试", "设置"],
  ],
  [{ _errorCode: "prompt_too_long" }, ["压缩上下文", "重试", "在新会话中重试"]],
  [{ _errorCode: "thinking_signature_invalid" }, ["在新对话继续", "重试"]],
])("what helps after %j", (fields, labels) => {
  const actions = recoveryActionsOf(say("错", fields), (action) => action !== "unknown");
  expect(actions.map(({ label }) => label)).toEqual(labels);
});

test("times", () => {
  // Tenths are cut off, not rounded: 119,980 ms are 1,199 tenths, which is one minute and 59.9
  // seconds, and never "60.0s".
  expect([12_340, 60_000, 119_980].map(formatStopwatch)).toEqual(["12.3s", "1m 0.0s", "1m 59.9s"]);
  expect([800, 59_600, 3_720_000].map(formatRunDuration)).toEqual(["0.8 秒", "1 分钟", "1 小时 2 分"]);
});

test.each([
  [0.004, "2.0 秒 · 不到 $0.01"],
  [0.352, "2.0 秒 · 约 $0.35"],
  // A model on this machine; one whose price nobody knows.
  [0, "2.0 秒"],
  [undefined, "2.0 秒"],
])("what a turn has cost: %s dollars", (cost, gist) => {
  const end = { type: "result", subtype: "success", _durationMs: 2_000, total_cost_usd: cost } as SDKMessage;
  expect(runFiguresOf([end])?.gist).toBe(gist);
});

test("a turn that was stopped has its figures, too", () => {
  // Found by its `_usage`, as it is no `result` message; its cost is then read from `_costUsd`
  // instead of `total_cost_usd`.
  const end = { type: "system", _usage: { input_tokens: 5 }, _costUsd: 0.2, _durationMs: 2_000 } as SDKMessage;
  expect(runFiguresOf([end])).toMatchObject({
    gist: "2.0 秒 · 约 $0.20",
    lines: ["耗时: 2.0 秒", "输入: 5", expect.any(String)],
  });
});

test("work that a compaction has parted goes on, and an answer before one does not", () => {
  const compaction = [notice("compacting"), notice("compact_boundary")];
  // Looks at the first row alone, so `before` has to form a single turn. The reply behind the
  // compaction is needed, since a turn is marked only when another one follows.
  const isContinued = (...before: SDKMessage[]) =>
    (createItemBuilder()([...before, ...compaction, say("然后")])[0] as TurnItem).isContinued;
  // Read ends in a tool result, so the work was still under way; 好了 is the assistant's own last
  // word, and nothing is marked.
  expect([isContinued(call("Read"), result("Read")), isContinued(say("好了"))]).toEqual([true, undefined]);
  // A sub-agent in the background works on in the turn that called it.
  expect(isContinued(call("Agent"), call("Read"), result("Read"))).toBe(undefined);
});

// The `task_id` of the notice cancels the prompt before it, so the list goes on. A compaction has
// none, and the prompt 换件事 still starts afresh.
test.each([
  ["a background task's end", [prompt("到哪了"), say("还在等"), notice("task_trigger", { task_id: "t" })], ["构建"]],
  ["a compaction", [notice("compact_boundary")], ["构建"]],
  ["a prompt", [prompt("换件事"), notice("compact_boundary")], undefined],
])("the task list that goes on after %s", (_, between, subjects) => {
  // The result 好 names no task, so the call's own id "c" becomes the id of the task.
  const create = reply("c", { type: "tool_use", id: "c", name: "TaskCreate", input: { subject: "构建" } });
  const items = createItemBuilder()([prompt("开始"), create, result("c"), ...between, say("接着做")]);
  // The newest turn is known to the history only once something follows it.
  for (const known of [items, items.slice(0, -1)]) {
    // With all items the key is known; without the last one it is not, and the answer for the turn
    // to come is given. Both must agree.
    const tasks = collectTaskHistory(known).continuedBy("接着做");
    expect(tasks?.map(({ subject }) => subject)).toEqual(subjects);
  }
});
