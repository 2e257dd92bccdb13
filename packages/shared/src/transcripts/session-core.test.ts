/*
 * Follows messages on their way to a transcript: groupSdkMessages makes groups,
 * buildTranscriptRows makes rows of them, and renderTranscriptMarkdown writes the rows. Small
 * builders make the messages, and draw writes groups as one line so that a table of cases can
 * compare them. The summaries of tool calls are checked by themselves.
 */
import type { SDKAssistantMessage, SDKContentBlock, SDKMessage } from "@riziro/shared/agent-messages";
import { describe, expect, it } from "vitest";
import {
  buildTranscriptRows,
  collectAssistantText,
  groupSdkMessages,
  renderTranscriptMarkdown,
  summarizeToolUse,
  userMessageTitleText,
  type MessageGroup,
} from ".";

/**
 * The extra fields are spread last, so a case can add marks or replace a default.
 */
const prompt = (text: string, more: object = {}): SDKMessage => {
  return { type: "user", uuid: `u-${text}`, message: { content: [{ type: "text", text }] }, _createdAt: 7, ...more };
};
/**
 * Replies share the model "m" unless told otherwise; turns are joined again only when their models
 * are equal.
 */
const reply = (content: string | SDKContentBlock[], model = "m", more: object = {}): SDKAssistantMessage => {
  const blocks: SDKContentBlock[] = typeof content === "string" ? [{ type: "text", text: content }] : content;
  return { type: "assistant", message: { content: blocks, model }, _createdAt: 8, ...more };
};
const notice = (subtype: string, message?: string): SDKMessage => ({ type: "system", subtype, message, _createdAt: 9 });
const toolResult: SDKMessage = {
  type: "user",
  message: { content: [{ type: "tool_result", tool_use_id: "t" }] },
};

/** "user(a) turn(b c) compacting" */
function draw(groups: MessageGroup[]): string {
  const textOf = (messages: SDKAssistantMessage[]) => collectAssistantText(messages).text.replaceAll("\n\n", " ");
  return groups
    .map((group) => {
      if (group.type === "user") return `user(${userMessageTitleText(group.message)})`;
      if (group.type === "system") return group.message.subtype;
      return `${group.startsAfterWake ? "woken" : "turn"}(${textOf(group.assistantMessages)})`;
    })
    .join(" ");
}

describe("groupSdkMessages", () => {
  // In the case of the passing notice, "compacting" first closes the turn, which gives turn(a)
  // compacting turn(b). The merge then looks back past that notice, finds a turn of the same model
  // and adds b to it, so the notice ends up last. A boundary, another model or a wake each prevent
  // this.
  it.each<[string, SDKMessage[], string]>([
    ["a suggestion and a replay", [{ type: "prompt_suggestion" }, reply("a", "m", { isReplay: true })], ""],
    ["a result before any reply", [toolResult, reply("a")], "turn(a)"],
    ["a result within a turn", [prompt("q"), reply("a"), toolResult, reply("b")], "user(q) turn(a b)"],
    ["a turn around a passing notice", [reply("a"), notice("compacting"), reply("b")], "turn(a b) compacting"],
    [
      "turns around a boundary",
      [reply("a"), notice("compact_boundary"), reply("b")],
      "turn(a) compact_boundary turn(b)",
    ],
    ["turns of two models", [reply("a"), notice("compacting"), reply("b", "n")], "turn(a) compacting turn(b)"],
    [
      "a turn that a task woke",
      [reply("a"), notice("compacting"), notice("task_notification"), reply("b")],
      "turn(a) compacting woken(b)",
    ],
    ["a prompt after a notification", [notice("task_notification"), prompt("q"), reply("a")], "user(q) turn(a)"],
    ["a text that no person wrote", [reply("a"), prompt("x", { isSynthetic: true }), reply("b")], "turn(a b)"],
    ["a task's origin", [notice("task_trigger", "定时任务"), reply("a")], "task_trigger turn(a)"],
  ])("%s", (_, messages, expected) => {
    expect(draw(groupSdkMessages(messages))).toBe(expected);
  });

  it("keeps all messages of a turn in order, and the model that the user chose", () => {
    // A "status" notice ends no turn by default, so all four messages stay together.
    const messages = [reply("a", "api-name", { _channelModelId: "chosen" }), toolResult, notice("status"), reply("b")];
    expect(groupSdkMessages(messages)).toMatchObject([{ turnMessages: messages, model: "chosen", createdAt: 8 }]);
    // An empty model name counts as none.
    expect(groupSdkMessages([reply("a", "")], "default")).toMatchObject([{ model: "default" }]);
  });

  it("leaves a sub-agent's work with the turn that called it, when the person has asked something else meanwhile", () => {
    const call = reply([{ type: "tool_use", id: "t", name: "Agent", input: {} }]);
    // This step answers to call "t" and makes a call "s" of its own, as a working sub-agent does.
    const step = reply([{ type: "tool_use", id: "s", name: "Read", input: {} }], "m", { parent_tool_use_id: "t" });
    const [question, answer, summary] = [prompt("q"), reply("b"), reply("c")];
    // The question closes the first turn and the answer opens a second. The step and the tool
    // result still reach the first through the id "t"; the summary names no call and joins the
    // turn that is open.
    expect(groupSdkMessages([call, question, answer, step, toolResult, summary])).toMatchObject([
      { assistantMessages: [call, step], turnMessages: [call, step, toolResult] },
      { message: question },
      { turnMessages: [answer, summary] },
    ]);
  });
});

// Zero and false are values and stay; empty ones go. A long value keeps 77 characters and three
// dots. In the emoji case the 77th would be half of a surrogate pair, so only 76 remain.
it.each<[unknown, string]>([
  [{ file_path: "a.txt", limit: null }, "Read file_path=a.txt"],
  [{ a: "", b: [], c: {}, d: false, e: 0 }, "Read d=false e=0"],
  [{ a: "x\n  y", b: ["p", 1] }, 'Read a=x y b=["p",1]'],
  [{ a: "x".repeat(100) }, `Read a=${"x".repeat(77)}...`],
  [{ a: "x".repeat(76) + "😀".repeat(9) }, `Read a=${"x".repeat(76)}...`],
  ["text", "Read"],
  [{}, "Read"],
])("summarises %j", (input, expected) => {
  expect(summarizeToolUse("Read", input)).toBe(expected);
});

describe("transcript", () => {
  const provenance = { schemaVersion: 1, messageId: "m", runId: "r", author: { type: "agent", id: "s1" } };
  // The half-streamed reply and the sub-agent's are in the turn's messages, but their texts must
  // not reach the rows.
  const rows = buildTranscriptRows(
    groupSdkMessages([
      prompt("<quoted_file path='a'>\n引文\n</quoted_file>\n\n改一下 <!--RIZIRO_SCHEDULED_RUN-->"),
      prompt("再短些"),
      reply("half", "m", { _partial: true }),
      reply([
        { type: "thinking", thinking: "……" },
        { type: "text", text: "<think>嗯</think>\n改好了\n\n\n\n请看" },
        { type: "tool_use", id: "t", name: "Edit", input: { file_path: "a.md" } },
      ]),
      reply("子代理", "m", { parent_tool_use_id: "t" }),
      reply("完", "m", { _provenance: provenance }),
      notice("compact_boundary"),
    ]),
  );

  it("renders the passages that a question is about", () => {
    // The blank line within the passage must come out as a bare quote mark, or the quote would
    // break in two.
    const quote = '<quoted_file ref="1" path="a.md" start_line="3">\n甲\n\n乙\n</quoted_file>\n\n为什么？';
    const text = renderTranscriptMarkdown(buildTranscriptRows(groupSdkMessages([prompt(quote)])));
    expect(text).toBe("## 用户\n\n> 引用 1：a.md · 3 行\n>\n> 甲\n>\n> 乙\n\n为什么？\n");
  });

  it("renders as Markdown", () => {
    // Two prompts in a row share a heading. The author comes from the last reply, and the tool
    // line follows all the texts although the call came before the last of them.
    expect(renderTranscriptMarkdown(rows)).toBe(`## 用户

改一下

再短些

## 助手

> 来源作者: agent (s1)

改好了

请看

完

> [工具: Edit file_path=a.md]

## 系统

上下文已压缩
`);
  });
});
