// The library's messages in the vocabulary of the stream.
import { randomUUID } from "node:crypto";
import type { AssistantMessage, ToolResultMessage, Usage } from "@earendil-works/pi-ai";
import { isNetworkFailureText } from "@riziro/agent-core/errors";
import { textsIn } from "@riziro/shared";
import type {
  SDKAssistantMessage,
  SDKContentBlock,
  SDKResultMessage,
  SDKTokenUsage,
  SDKUserMessage,
} from "@riziro/shared/agent-messages";
import { failureIn } from "../query/told-failures";
import { piToolDisplayName, toDisplayToolInput } from "../tools/vocabulary";

const EMPTY_OUTPUT = "模型未生成可见回复";

/** Lines in which a model tells itself to begin its answer, how long it shall be, or what to leave out of it. */
const NOTE_TO_SELF =
  /^(?:[ \t]*(?:写|开始写|直接写|输出|汇报|答复|正文).{0,8}[。：:][ \t]*$|.{0,8}(?:篇幅|长度).{0,24}字.{0,12}[。.][ \t]*$|不要(?:以|问|复述).*)/gm;
const FINISHED = /[。！？.!?）)」』”"'`~|]$/;
/**
 * Tested against each line, not only the first, so a list that follows a sentence counts too.
 */
const BLOCK_START = /^(?:#{1,6} |[-*+] |\||>|\d+[.、] )/m;
/**
 * In characters. Text below this length is accepted only if one of its lines starts like a
 * heading, list item, quote or table row.
 */
const SHORTEST_PROSE = 120;

export function toPartialMessage(reply: AssistantMessage, uuid: string): SDKAssistantMessage {
  // Tool calls appear with an empty input until the final message. Errors and empty replies are
  // not judged here either.
  return { ...assistantMessage(reply, uuid, blocksOf(reply, { withInputs: false })), _partial: true };
}

export function toFinalMessage(reply: AssistantMessage, uuid: string): SDKAssistantMessage {
  // Asking this first cannot hide a failure: a reply that stopped with an error or was aborted
  // never counts as empty, and only an empty one is promoted. The promoted text replaces all
  // blocks, so it is not shown a second time as thinking.
  const promoted = promotedReply(reply);
  if (promoted) {
    return { ...assistantMessage(reply, uuid, [{ type: "text", text: promoted }]), _promotedFromThinking: true };
  }
  const message = assistantMessage(reply, uuid, blocksOf(reply, { withInputs: true }));
  const failure = failureOf(reply);
  if (failure) {
    const errorType = isNetworkFailureText(failure) ? "network_error" : "provider_error";
    return { ...message, error: { message: failure, errorType } };
  }
  // An aborted reply leaves here without an error, even if it has no content.
  if (!isEmpty(reply)) return message;
  return { ...message, error: { message: EMPTY_OUTPUT, errorType: "empty_output" }, _emptyOutput: true };
}

export function toToolResultMessage({ toolCallId, content, isError, details }: ToolResultMessage): SDKUserMessage {
  const blocks = content.map((block) =>
    block.type === "text"
      ? { type: "text", text: block.text }
      : { type: "image", source: { type: "base64", media_type: block.mimeType, data: block.data } },
  );
  return {
    type: "user",
    message: {
      role: "user",
      content: [{ type: "tool_result", tool_use_id: toolCallId, content: blocks, is_error: isError }],
    },
    tool_use_result: details,
    parent_tool_use_id: null,
    uuid: randomUUID(),
  };
}

/** How the last reply of a query ended. */
export function toResultMessage(
  replies: readonly AssistantMessage[],
  model: { id: string; contextWindow: number },
): SDKResultMessage {
  // Starts as a success and is copied with changes below. A query without replies stays a success,
  // with `num_turns` 0.
  const result: SDKResultMessage = {
    type: "result",
    subtype: "success",
    terminal_reason: "completed",
    num_turns: replies.length,
    modelUsage: { [model.id]: { contextWindow: model.contextWindow } },
  };
  const last = replies.at(-1);
  if (!last) return result;
  const failure = failureOf(last);
  if (failure) return asFailure(result, failure);
  // Comes before the length check: a reply cut off with nothing to show is reported as empty
  // output, one cut off after some text as `max_tokens`.
  if (isEmpty(last) && !promotedReply(last)) return asFailure(result, EMPTY_OUTPUT, "empty_output");
  return last.stopReason === "length" ? { ...result, subtype: "max_tokens", terminal_reason: "max_tokens" } : result;
}

/** What the reply says to the person. */
export function answerOf(reply: AssistantMessage | undefined): string {
  if (!reply) return "";
  return promotedReply(reply) ?? textsIn(reply.content).join("");
}

/**
 * Returns a changed copy. Without a `reason` the `terminal_reason` of the given result is kept, so
 * the failure has to be read from `subtype` and `is_error`.
 */
export function asFailure(result: SDKResultMessage, error: string, reason = result.terminal_reason): SDKResultMessage {
  return { ...result, subtype: "error_during_execution", is_error: true, terminal_reason: reason, errors: [error] };
}

function assistantMessage(reply: AssistantMessage, uuid: string, content: SDKContentBlock[]): SDKAssistantMessage {
  const { model, stopReason, usage } = reply;
  return {
    type: "assistant",
    message: { role: "assistant", content, model, stop_reason: stopReason, usage: tokensOf([usage]) },
    parent_tool_use_id: null,
    uuid,
  };
}

function blocksOf({ content, stopReason }: AssistantMessage, { withInputs }: { withInputs: boolean }) {
  // The calls of a reply that broke off are never run, and would wait for their results for ever.
  const isBrokenOff = withInputs && (stopReason === "error" || stopReason === "aborted");
  return content.flatMap((block): SDKContentBlock[] => {
    if (block.type === "text") return [{ type: "text", text: block.text }];
    if (block.type === "thinking") return [{ type: "thinking", thinking: block.thinking }];
    // Block types not handled above are dropped as well. Partial messages keep their calls even
    // when the reply broke off, because `isBrokenOff` needs `withInputs`.
    if (block.type !== "toolCall" || isBrokenOff) return [];
    const input = withInputs ? toDisplayToolInput(block.name, block.arguments) : {};
    return [{ type: "tool_use", id: block.id, name: piToolDisplayName(block.name), input }];
  });
}

function failureOf(reply: AssistantMessage): string | undefined {
  // With `||` an empty text is replaced too, so the result is truthy for a failed reply and
  // callers can test it plainly.
  return reply.stopReason === "error" ? failureIn(reply) || "未知错误" : undefined;
}

/** The reply ended by itself, and has neither said nor called anything. */
function isEmpty({ content, stopReason }: AssistantMessage): boolean {
  if (stopReason === "aborted" || stopReason === "error") return false;
  return !content.some((block) => block.type === "toolCall" || (block.type === "text" && block.text.trim()));
}

function promotedReply(reply: AssistantMessage): string | undefined {
  // A reply that hit the length limit was cut off, so the end of its thinking is not taken for an
  // answer.
  if (!isEmpty(reply) || reply.stopReason === "length") return undefined;
  // Line breaks between the blocks let the `^` and `$` of the note pattern match at their edges.
  return replyWithinThinking(
    reply.content.map((block) => (block.type === "thinking" ? block.thinking : "")).join("\n"),
  );
}

/**
 * Some models write their answer at the end of their thinking and then say nothing. What follows their last note to
 * themselves is taken for the answer, if it is finished and looks like one.
 */
function replyWithinThinking(thinking: string): string | undefined {
  const note = [...thinking.matchAll(NOTE_TO_SELF)].at(-1);
  if (!note) return undefined;
  // For thinking that ends with the lines "正文：", "# 标题" and "完成。", the last note is "正文：" and the
  // rest is "# 标题" and "完成。". That is far below 120 characters, but it ends in "。" and has a
  // heading, so it is promoted. A lone "好的。" after the note would not be.
  const reply = thinking.slice(note.index + note[0].length).trim();
  return FINISHED.test(reply) && (reply.length >= SHORTEST_PROSE || BLOCK_START.test(reply)) ? reply : undefined;
}

export function tokensOf(usages: readonly Usage[]): SDKTokenUsage {
  return {
    input_tokens: sum(usages, (usage) => usage.input),
    output_tokens: sum(usages, (usage) => usage.output),
    cache_read_input_tokens: sum(usages, (usage) => usage.cacheRead),
    cache_creation_input_tokens: sum(usages, (usage) => usage.cacheWrite),
  };
}

function sum(usages: readonly Usage[], numberOf: (usage: Usage) => number): number {
  // A missing or NaN count adds 0 instead of spoiling the total: 1200, undefined and 300 give
  // 1500.
  return usages.reduce((total, usage) => total + (numberOf(usage) || 0), 0);
}
