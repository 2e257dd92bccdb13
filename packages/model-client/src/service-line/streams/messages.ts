/** Anthropic's protocol. */
import { randomUUID } from "node:crypto";
import { asText, isRecord } from "@riziro/shared";
import type { Sent } from "../sent-text";
import { createIds, type JsonRecord, type Translator } from ".";

/** What begins with a first piece of this kind, where a service forgets to say so. */
const BLOCKS: Readonly<Record<string, object>> = {
  text_delta: { type: "text", text: "" },
  thinking_delta: { type: "thinking", thinking: "" },
};

/**
 * Reasons in the words of OpenAI's older protocol, by what they are called here: "length" becomes
 * "max_tokens". One that is not in the table is passed on as it is.
 */
const REASONS: Readonly<Record<string, string>> = {
  stop: "end_turn",
  tool_calls: "tool_use",
  length: "max_tokens",
  content_filter: "refusal",
};

/**
 * Each function answers the events to send in place of the one that came. `begin`, `close` and
 * `finish` answer nothing when their work is done already, so the others call them wherever a
 * start or an end might be missing. Blocks are numbered by `place`, not by the service.
 */
export function translateMessages(sent: Sent): Translator {
  const idFor = createIds(sent);
  /** The place of the newest block. */
  let place = -1;
  let isOpen = false;
  let hasBegun = false;
  /** Of a call, as long as no piece of it has come. */
  let wholeInput: unknown;
  let hasCalls = false;
  let usage: JsonRecord = { output_tokens: 0 };
  // Empty until a `message_delta` has given one. `finish` and the translator's `end` tell by it
  // whether the reply has had its ending.
  let reason = "";
  let isClosed = false;

  // The content is emptied because the blocks follow as events of their own, and the usage is a
  // record even where the service gave none.
  function begin(message: JsonRecord = {}): JsonRecord[] {
    if (hasBegun) return [];
    hasBegun = true;
    const empty = { id: `msg_${randomUUID()}`, type: "message", role: "assistant", model: "" };
    return [
      {
        type: "message_start",
        message: {
          ...empty,
          ...message,
          content: [],
          stop_reason: null,
          stop_sequence: null,
          usage: isRecord(message["usage"]) ? message["usage"] : { input_tokens: 0, output_tokens: 0 },
        },
      },
    ];
  }

  // If no piece of a call's input has come since its start, the input given there is told now as
  // one piece: `{"a":1}` goes out as the string '{"a":1}' just before the stop. An empty input
  // adds nothing.
  function close(): JsonRecord[] {
    if (!isOpen) return [];
    const given =
      isRecord(wholeInput) && Object.keys(wholeInput).length > 0 ? growBy(wordsOf({ input: wholeInput })) : [];
    isOpen = false;
    return [...given, { type: "content_block_stop", index: place }];
  }

  // A block that is still open is closed first, while `place` is still its number. A call starts
  // with an empty input, as whoever reads the stream puts it together from the pieces.
  function open(block: JsonRecord): JsonRecord[] {
    const before = [...begin(), ...close()];
    isOpen = true;
    const isCall = block["type"] === "tool_use";
    hasCalls ||= isCall;
    wholeInput = block["input"];
    const known = isCall ? { ...block, id: idFor(asText(block["id"])), input: {} } : block;
    return [...before, { type: "content_block_start", index: ++place, content_block: known }];
  }

  // If the first event of a stream is a `text_delta` with index 1, it opens a text block at place
  // 0 and goes out with index 0, after `message_start` and `content_block_start`.
  function grow(event: JsonRecord): JsonRecord[] {
    const delta = isRecord(event["delta"]) ? event["delta"] : {};
    const block = BLOCKS[asText(delta["type"])];
    const before = isOpen || !block ? [] : open({ ...block });
    const { partial_json: input } = delta;
    // Otherwise `close` would tell the input a second time. An empty piece does not count, so the
    // whole input stays in waiting.
    if (input) wholeInput = undefined;
    // The very same event is answered, so that its data can be sent on as it came.
    if (!isRecord(input) && event["index"] === place) return [...before, event];
    const plain = isRecord(input) ? { ...delta, partial_json: JSON.stringify(input) } : delta;
    return isOpen ? [...before, { ...event, index: place, delta: plain }] : [];
  }

  /** A reply that comes at once. */
  function tell({ content, stop_reason, ...message }: JsonRecord): JsonRecord[] {
    const blocks = Array.isArray(content) ? content.filter(isRecord) : [];
    return [
      ...begin(message),
      ...blocks.flatMap((block) => [...open(withoutWords(block)), ...growBy(wordsOf(block)), ...close()]),
      ...end({ delta: { stop_reason }, usage: message["usage"] }),
      ...finish(),
    ];
  }
  // Reads `place` only when called, so the block must have been opened before.
  const growBy = (deltas: object[]) =>
    deltas.flatMap((delta) => grow({ type: "content_block_delta", index: place, delta }));

  // Usage and reason are kept from earlier events where this one has none. The open block is
  // closed first, since `message_delta` comes after the last block.
  function end(event: JsonRecord): JsonRecord[] {
    const delta = isRecord(event["delta"]) ? event["delta"] : {};
    const given = asText(delta["stop_reason"]);
    reason = REASONS[given] ?? (given || reason);
    if (isRecord(event["usage"])) usage = event["usage"];
    const known = { ...delta, stop_reason: reason || null };
    return [...begin(), ...close(), { ...event, type: "message_delta", delta: known, usage }];
  }

  // Without a reason so far, one is derived from what was told: "tool_use" if there was a call,
  // else "end_turn".
  function finish(): JsonRecord[] {
    if (isClosed) return [];
    isClosed = true;
    const ending = reason ? [] : end({ delta: { stop_reason: hasCalls ? "tool_use" : "end_turn" } });
    return [...ending, ...close(), { type: "message_stop" }];
  }

  return {
    read(event) {
      switch (event["type"]) {
        case "message":
          return tell(event);
        case "message_start": {
          // Also drops a start that comes late, after a first piece has already begun the message.
          if (hasBegun) return [];
          const message = isRecord(event["message"]) ? event["message"] : {};
          if (!isRecord(message["usage"])) return begin(message);
          hasBegun = true;
          return [event];
        }
        case "content_block_start":
          return open(isRecord(event["content_block"]) ? event["content_block"] : { type: "text", text: "" });
        case "content_block_delta":
          return grow(event);
        case "content_block_stop":
          return close();
        case "message_delta":
          return end(event);
        case "message_stop":
          return finish();
        default:
          return [event];
      }
    },
    isOver: () => isClosed,
    // Without a `message_stop`, a reply counts as whole only if a reason was given. Else nothing
    // is added, however the stream ended.
    end: () => (reason ? finish() : []),
  };
}

/**
 * Keeps the fields but empties them, as `wordsOf` tells the same words in pieces: "Hi" starts as
 * "" and follows as a `text_delta`. Left in, they would be told twice.
 */
const withoutWords = (block: JsonRecord): JsonRecord => ({
  ...block,
  ...("text" in block && { text: "" }),
  ...("thinking" in block && { thinking: "", signature: "" }),
  ...("input" in block && { input: {} }),
});

/**
 * The signature comes after the thought it belongs to.
 */
function wordsOf({ text, thinking, signature, input }: JsonRecord): object[] {
  if (text) return [{ type: "text_delta", text }];
  if (input) return [{ type: "input_json_delta", partial_json: JSON.stringify(input) }];
  const thought = thinking ? [{ type: "thinking_delta", thinking }] : [];
  return signature ? [...thought, { type: "signature_delta", signature }] : thought;
}
