/** Streams in the published form of each protocol. */
import { randomBytes } from "node:crypto";
import type { Habits } from "./services";
import type { Wire } from "./wires";

/** In tokens. */
export interface Usage {
  /**
   * This total includes the cached tokens. With input 100 and cached 30, the Anthropic writer
   * reports 70 fresh and 30 read from the cache, while the others report 100 and name the 30 as a
   * detail of it.
   */
  input: number;
  /** So many of them the service had kept. */
  cached?: number;
  output: number;
}

/** Agents keep ids for the whole of a session, which may outlast the provider. */
export const newId = (kind: string): string => `${kind}_${randomBytes(8).toString("hex")}`;

/** Writes one reply as server-sent events. */
export interface ReplyWriter {
  /**
   * `playScript` sends this once, ahead of the first step, when status 200 has already gone out.
   */
  begin(): string[];
  /**
   * `playScript` hands `think` and `say` over as bare functions, so an implementation must keep
   * its state in the closure and not use `this`.
   */
  think(piece: string): string[];
  say(piece: string): string[];
  /** The arguments come as JSON. */
  call(id: string, name: string, args: string): string[];
  /** "complete", "length" and "filter" are written in the protocol's words, any other reason as it is. */
  end(reason: string): string[];
  /**
   * The response is ended right after these frames and `end` is not called, so nothing closes a
   * block or item that is still open.
   */
  fail(message: string): string[];
}

const wordFor = (reason: string, known: Record<string, string>) => known[reason] ?? reason;
const frame = (data: object | string) => `data: ${typeof data === "string" ? data : JSON.stringify(data)}\n\n`;
const namedFrame = (data: { type: string; [field: string]: unknown }) => `event: ${data.type}\n${frame(data)}`;

/**
 * A message is a row of numbered blocks of which at most one is open. `index` and `openType` hold
 * that place for the reply, so each reply needs a writer of its own.
 */
function anthropic(model: string, usage: Usage, { thoughts, namesCalls }: Habits): ReplyWriter {
  const { cached = 0 } = usage;
  let index = -1;
  let openType: string | undefined;
  let hasCalls = false;

  function close(): string[] {
    if (!openType) return [];
    const signature = { type: "signature_delta", signature: `signed-${model}-${index}` };
    // The signature is a delta of the thinking block itself, so it has to come before the stop
    // frame and carry the same index.
    const frames = [
      ...(openType === "thinking" && thoughts !== "unsigned"
        ? [namedFrame({ type: "content_block_delta", index, delta: signature })]
        : []),
      namedFrame({ type: "content_block_stop", index }),
    ];
    openType = undefined;
    return frames;
  }
  function inBlock(type: string, block: object, delta: object): string[] {
    // Pieces of text or thinking continue the open block, but a call never does: two calls side by
    // side must become two blocks. `close` clears `openType`, which makes the check below open a
    // new one.
    const frames = type === openType && type !== "tool_use" ? [] : [...close()];
    if (openType !== type) {
      openType = type;
      // The index is raised here, before the delta at the end reads it. It starts at -1, so the
      // first block is 0.
      frames.push(namedFrame({ type: "content_block_start", index: ++index, content_block: { type, ...block } }));
    }
    return [...frames, namedFrame({ type: "content_block_delta", index, delta })];
  }

  return {
    begin: () => [
      namedFrame({
        type: "message_start",
        message: {
          id: newId("msg"),
          type: "message",
          role: "assistant",
          model,
          content: [],
          stop_reason: null,
          usage: {
            input_tokens: usage.input - cached,
            output_tokens: 1,
            ...(cached > 0 && { cache_read_input_tokens: cached }),
          },
        },
      }),
      namedFrame({ type: "ping" }),
    ],
    think: (thinking) => inBlock("thinking", { thinking: "", signature: "" }, { type: "thinking_delta", thinking }),
    say: (text) => inBlock("text", { text: "" }, { type: "text_delta", text }),
    call(id, name, args) {
      hasCalls = true;
      // Clients must join the arguments before parsing them: `{"a":1}` has 7 characters and goes
      // out as `{"a"` and `:1}`.
      const half = Math.ceil(args.length / 2);
      const delta = (part: string) => ({ type: "input_json_delta", partial_json: part });
      return [
        ...inBlock(
          "tool_use",
          { id: namesCalls ? `functions.${name}:0` : id, name, input: {} },
          delta(args.slice(0, half)),
        ),
        namedFrame({ type: "content_block_delta", index, delta: delta(args.slice(half)) }),
      ];
    },
    end(reason) {
      // A script only says "complete"; whether that means a finished turn or a wait for tool
      // results depends on the calls made in this reply.
      const known = { complete: hasCalls ? "tool_use" : "end_turn", length: "max_tokens", filter: "refusal" };
      return [
        ...close(),
        namedFrame({
          type: "message_delta",
          delta: { stop_reason: wordFor(reason, known) },
          usage: { output_tokens: usage.output },
        }),
        namedFrame({ type: "message_stop" }),
      ];
    },
    fail: (message) => [namedFrame({ type: "error", error: { type: "overloaded_error", message } })],
  };
}

function openAiChat(model: string, usage: Usage, { thoughts, greeting }: Habits): ReplyWriter {
  // Serves as the index of the next call and, at the end, tells whether there were any.
  let calls = 0;
  // Thoughts go out as a list inside `content`, as `reasoning`, or by default as
  // `reasoning_content`. "hidden" does not get here, because `think` then writes nothing.
  const formThoughts = (text: string) =>
    thoughts === "parts"
      ? { content: [{ type: "thinking", thinking: [{ type: "text", text }] }] }
      : { [thoughts === "reasoning" ? thoughts : "reasoning_content"]: text };
  // Usage goes only into the chunk that carries a finish reason, which is the last one before
  // `[DONE]`.
  const chunk = (delta: object, finishReason: string | null = null) =>
    frame({
      id: "chatcmpl-1",
      object: "chat.completion.chunk",
      created: 1_700_000_000,
      model,
      choices: [{ index: 0, delta, finish_reason: finishReason }],
      ...(finishReason && {
        usage: {
          prompt_tokens: usage.input,
          completion_tokens: usage.output,
          total_tokens: usage.input + usage.output,
          ...(usage.cached && { prompt_tokens_details: { cached_tokens: usage.cached } }),
        },
      }),
    });
  return {
    // The greeting is written raw, without a `data:` frame around it; an absent one adds no bytes.
    begin: () => [greeting ?? "", chunk({ role: "assistant", content: "" })],
    think: (piece) => (thoughts === "hidden" ? [] : [chunk(formThoughts(piece))]),
    say: (piece) => [chunk({ content: piece })],
    call(id, name, args) {
      // Only the first chunk of a call has its id and name. The pieces of its arguments are
      // matched to it by this index alone.
      const index = calls++;
      const half = Math.ceil(args.length / 2);
      const begin = { index, id, type: "function", function: { name, arguments: "" } };
      const parts = [args.slice(0, half), args.slice(half)];
      return [
        chunk({ tool_calls: [begin] }),
        ...parts.map((part) => chunk({ tool_calls: [{ index, function: { arguments: part } }] })),
      ];
    },
    end(reason) {
      const known = { complete: calls > 0 ? "tool_calls" : "stop", length: "length", filter: "content_filter" };
      return [chunk({}, wordFor(reason, known)), frame("[DONE]")];
    },
    fail: (message) => [frame({ error: { message, type: "server_error", code: null } })],
  };
}

function openAiResponses(model: string, usage: Usage): ReplyWriter {
  // Made once, so that the first and the last event of a reply name the same response id.
  const response = { id: newId("resp"), model };
  const counted = {
    input_tokens: usage.input,
    output_tokens: usage.output,
    total_tokens: usage.input + usage.output,
    ...(usage.cached && { input_tokens_details: { cached_tokens: usage.cached } }),
  };
  let index = -1;
  // The item being written, with its text so far, because the "done" frame repeats the whole text
  // and not just the last piece.
  let open: { type: "reasoning" | "message"; id: string; text: string } | undefined;
  // Reads `index` at the moment it is called, so an item's "done" frame must be formed before the
  // index moves on.
  const itemFrame = (stage: "added" | "done", item: object) =>
    namedFrame({ type: `response.output_item.${stage}`, output_index: index, item });
  const formItem = ({ type, id, text }: NonNullable<typeof open>) =>
    type === "reasoning"
      ? { type, id, summary: text ? [{ type: "summary_text", text }] : [] }
      : { type, id, role: "assistant", content: text ? [{ type: "output_text", text, annotations: [] }] : [] };

  function close(): string[] {
    const frames = open ? [itemFrame("done", formItem(open))] : [];
    open = undefined;
    return frames;
  }
  function inItem(type: "reasoning" | "message", delta: string): string[] {
    const [part, text] =
      type === "reasoning" ? ["reasoning_summary_part", "reasoning_summary_text"] : ["content_part", "output_text"];
    // A change of type finishes the old item first. Thinking "a", "b" and then saying "c" gives
    // item 0 with the summary "ab", then item 1.
    const frames = open?.type === type ? [] : close();
    if (!open) {
      open = { type, id: newId(type === "reasoning" ? "rs" : "msg"), text: "" };
      index++;
      const empty = { type: type === "reasoning" ? "summary_text" : "output_text", text: "" };
      frames.push(
        itemFrame("added", formItem(open)),
        namedFrame({ type: `response.${part}.added`, output_index: index, part: empty }),
      );
    }
    open.text += delta;
    return [...frames, namedFrame({ type: `response.${text}.delta`, output_index: index, item_id: open.id, delta })];
  }

  return {
    begin: () => [namedFrame({ type: "response.created", response: { ...response, status: "in_progress" } })],
    think: (piece) => inItem("reasoning", piece),
    say: (piece) => inItem("message", piece),
    call(id, name, args) {
      // Must run before `++index` below: after a message at 0, its "done" frame still needs 0,
      // while the call gets 1.
      const closed = close();
      const item = { type: "function_call", id: newId("fc"), call_id: id, name };
      const half = Math.ceil(args.length / 2);
      const at = { output_index: ++index, item_id: item.id };
      return [
        ...closed,
        itemFrame("added", { ...item, arguments: "" }),
        ...[args.slice(0, half), args.slice(half)].map((delta) =>
          namedFrame({ type: "response.function_call_arguments.delta", ...at, delta }),
        ),
        namedFrame({ type: "response.function_call_arguments.done", ...at, arguments: args }),
        itemFrame("done", { ...item, arguments: args }),
      ];
    },
    end(reason) {
      // Every reason but "complete" ends as incomplete, with the reason in the details: "length"
      // becomes `max_output_tokens`, and an unknown word stays as it is.
      const status = reason === "complete" ? "completed" : "incomplete";
      const details = { reason: wordFor(reason, { length: "max_output_tokens", filter: "content_filter" }) };
      const whole = {
        ...response,
        status,
        usage: counted,
        ...(reason !== "complete" && { incomplete_details: details }),
      };
      return [...close(), namedFrame({ type: `response.${status}`, response: whole })];
    },
    fail: (message) => [
      namedFrame({ type: "response.failed", response: { status: "failed", error: { code: null, message } } }),
    ],
  };
}

/**
 * Keeps no state, since each part stands alone in its frame. A call goes out whole, with its
 * arguments parsed back into an object and its id dropped.
 */
function google(_model: string, usage: Usage): ReplyWriter {
  const answer = (part: object | undefined, finishReason?: string) =>
    frame({
      candidates: [
        { index: 0, content: { role: "model", parts: part ? [part] : [] }, ...(finishReason && { finishReason }) },
      ],
      ...(finishReason && {
        usageMetadata: {
          promptTokenCount: usage.input,
          candidatesTokenCount: usage.output,
          totalTokenCount: usage.input + usage.output,
          ...(usage.cached && { cachedContentTokenCount: usage.cached }),
        },
      }),
    });
  return {
    begin: () => [],
    think: (text) => [answer({ text, thought: true })],
    say: (text) => [answer({ text })],
    call: (_id, name, args) => [
      answer({ functionCall: { name, args: JSON.parse(args) }, thoughtSignature: "c2lnbmVk" }),
    ],
    // The last frame has no parts; it exists for the finish reason and the token counts that come
    // with it.
    end: (reason) => [answer(undefined, wordFor(reason, { complete: "STOP", length: "MAX_TOKENS", filter: "SAFETY" }))],
    fail: (message) => [frame({ error: { code: 503, message, status: "UNAVAILABLE" } })],
  };
}

/**
 * Partial, because not every wire has a writer here ("ollama" has none), so a lookup can give
 * undefined.
 */
export const replyWriters: Partial<Record<Wire["name"], (model: string, usage: Usage, habits: Habits) => ReplyWriter>> =
  {
    anthropic,
    "openai-chat": openAiChat,
    "openai-responses": openAiResponses,
    google,
  };
