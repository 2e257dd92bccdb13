/** Streams in the published form of each protocol. */
import type { Wire } from "./wires";

/** Writes one reply as server-sent events. */
export interface ReplyWriter {
  begin(): string[];
  think(piece: string): string[];
  say(piece: string): string[];
  /** The arguments come as JSON. */
  call(name: string, args: string): string[];
  end(reason: "complete" | "length" | "filter"): string[];
  fail(message: string): string[];
}

const frame = (data: object | string) => `data: ${typeof data === "string" ? data : JSON.stringify(data)}\n\n`;
const namedFrame = (data: { type: string; [field: string]: unknown }) => `event: ${data.type}\n${frame(data)}`;

function anthropic(model: string): ReplyWriter {
  let index = -1;
  let openType: string | undefined;
  let hasCalls = false;

  function close(): string[] {
    if (!openType) return [];
    const signature = { type: "signature_delta", signature: `signed-${index}` };
    const frames = [
      ...(openType === "thinking" ? [namedFrame({ type: "content_block_delta", index, delta: signature })] : []),
      namedFrame({ type: "content_block_stop", index }),
    ];
    openType = undefined;
    return frames;
  }
  function inBlock(type: string, block: object, delta: object): string[] {
    const frames = type === openType && type !== "tool_use" ? [] : [...close()];
    if (openType !== type) {
      openType = type;
      frames.push(namedFrame({ type: "content_block_start", index: ++index, content_block: { type, ...block } }));
    }
    return [...frames, namedFrame({ type: "content_block_delta", index, delta })];
  }

  return {
    begin: () => [
      namedFrame({
        type: "message_start",
        message: { id: "msg_1", type: "message", role: "assistant", model, content: [], stop_reason: null },
      }),
      namedFrame({ type: "ping" }),
    ],
    think: (thinking) => inBlock("thinking", { thinking: "", signature: "" }, { type: "thinking_delta", thinking }),
    say: (text) => inBlock("text", { text: "" }, { type: "text_delta", text }),
    call(name, args) {
      hasCalls = true;
      const half = Math.ceil(args.length / 2);
      const delta = (part: string) => ({ type: "input_json_delta", partial_json: part });
      const id = `toolu_${index + 1}`;
      return [
        ...inBlock("tool_use", { id, name, input: {} }, delta(args.slice(0, half))),
        namedFrame({ type: "content_block_delta", index, delta: delta(args.slice(half)) }),
      ];
    },
    end(reason) {
      const stopReason = { complete: hasCalls ? "tool_use" : "end_turn", length: "max_tokens", filter: "refusal" }[
        reason
      ];
      return [
        ...close(),
        namedFrame({ type: "message_delta", delta: { stop_reason: stopReason }, usage: { output_tokens: 1 } }),
        namedFrame({ type: "message_stop" }),
      ];
    },
    fail: (message) => [namedFrame({ type: "error", error: { type: "overloaded_error", message } })],
  };
}

function openAiChat(model: string): ReplyWriter {
  let calls = 0;
  const chunk = (delta: object, finishReason: string | null = null) =>
    frame({
      id: "chatcmpl-1",
      object: "chat.completion.chunk",
      created: 1_700_000_000,
      model,
      choices: [{ index: 0, delta, finish_reason: finishReason }],
    });
  return {
    begin: () => [chunk({ role: "assistant", content: "" })],
    think: (piece) => [chunk({ reasoning_content: piece })],
    say: (piece) => [chunk({ content: piece })],
    call(name, args) {
      const index = calls++;
      const half = Math.ceil(args.length / 2);
      const begin = { index, id: `call_${index}`, type: "function", function: { name, arguments: "" } };
      const parts = [args.slice(0, half), args.slice(half)];
      return [
        chunk({ tool_calls: [begin] }),
        ...parts.map((part) => chunk({ tool_calls: [{ index, function: { arguments: part } }] })),
      ];
    },
    end(reason) {
      const finish = { complete: calls > 0 ? "tool_calls" : "stop", length: "length", filter: "content_filter" }[
        reason
      ];
      return [chunk({}, finish), frame("[DONE]")];
    },
    fail: (message) => [frame({ error: { message, type: "server_error", code: null } })],
  };
}

function openAiResponses(model: string): ReplyWriter {
  let outputs = 0;
  return {
    begin: () => [namedFrame({ type: "response.created", response: { id: "resp_1", model, status: "in_progress" } })],
    think: (delta) => [namedFrame({ type: "response.reasoning_summary_text.delta", output_index: 0, delta })],
    say: (delta) => [namedFrame({ type: "response.output_text.delta", output_index: 0, delta })],
    call(name, args) {
      const index = ++outputs;
      const item = { type: "function_call", id: `fc_${index}`, call_id: `call_${index}`, name };
      const half = Math.ceil(args.length / 2);
      const at = { output_index: index, item_id: item.id };
      return [
        namedFrame({ type: "response.output_item.added", output_index: index, item: { ...item, arguments: "" } }),
        ...[args.slice(0, half), args.slice(half)].map((delta) =>
          namedFrame({ type: "response.function_call_arguments.delta", ...at, delta }),
        ),
        namedFrame({ type: "response.function_call_arguments.done", ...at, arguments: args }),
        namedFrame({ type: "response.output_item.done", output_index: index, item: { ...item, arguments: args } }),
      ];
    },
    end(reason) {
      if (reason === "complete") {
        return [namedFrame({ type: "response.completed", response: { status: "completed" } })];
      }
      const details = { reason: reason === "length" ? "max_output_tokens" : "content_filter" };
      return [
        namedFrame({
          type: "response.incomplete",
          response: { status: "incomplete", incomplete_details: details },
        }),
      ];
    },
    fail: (message) => [
      namedFrame({ type: "response.failed", response: { status: "failed", error: { code: null, message } } }),
    ],
  };
}

function google(): ReplyWriter {
  const answer = (part: object | undefined, finishReason?: string) =>
    frame({
      candidates: [
        { index: 0, content: { role: "model", parts: part ? [part] : [] }, ...(finishReason && { finishReason }) },
      ],
    });
  return {
    begin: () => [],
    think: (text) => [answer({ text, thought: true })],
    say: (text) => [answer({ text })],
    call: (name, args) => [answer({ functionCall: { name, args: JSON.parse(args) }, thoughtSignature: "signed" })],
    end: (reason) => [answer(undefined, { complete: "STOP", length: "MAX_TOKENS", filter: "SAFETY" }[reason])],
    fail: (message) => [frame({ error: { code: 503, message, status: "UNAVAILABLE" } })],
  };
}

export const replyWriters: Partial<Record<Wire["name"], (model: string) => ReplyWriter>> = {
  anthropic,
  "openai-chat": openAiChat,
  "openai-responses": openAiResponses,
  google,
};
