/*
 * Turns what a Messages service sends back into reply events, or into the plain words of a short
 * answer. For a stream, openReader gives a function that takes one event at a time and remembers
 * the open block between calls, so it serves a single stream in its order. A whole answer goes to
 * readAnswer, which needs no state, and isAnswer tells by the shape alone whether an object is
 * such an answer.
 */
import { asText } from "@riziro/shared";
import type { EndReason, ReplyEvent } from "../../stream/reply";
import type { ProtocolAdapter } from "../adapter";

interface MessageEvent {
  type?: unknown;
  content_block?: { type?: unknown; id?: unknown; name?: unknown; text?: unknown } | null;
  delta?: {
    type?: unknown;
    text?: unknown;
    thinking?: unknown;
    signature?: unknown;
    partial_json?: unknown;
    stop_reason?: unknown;
  } | null;
}

interface Answer {
  content?: ({ type?: unknown; text?: unknown; thinking?: unknown } | null)[];
}

/**
 * Both limits, that of the request and that of the context window, mean a reply cut short.
 */
const endReasons: Readonly<Record<string, EndReason>> = {
  end_turn: "complete",
  tool_use: "complete",
  stop_sequence: "complete",
  max_tokens: "length",
  model_context_window_exceeded: "length",
  refusal: "filter",
};

export const openReader: ProtocolAdapter["openReader"] = () => {
  let openBlock: unknown;
  return (event) => {
    const { type, content_block: block, delta } = event as MessageEvent;
    switch (type) {
      case "content_block_start":
        // Set anew at each start and cleared at each stop. Without it the input of a provider's
        // own tool could not be told from that of a call.
        openBlock = block?.type;
        if (openBlock === "thinking") return [{ type: "reasoning-start" }];
        if (openBlock === "tool_use") return [{ type: "tool-start", id: asText(block?.id), name: asText(block?.name) }];
        return say("text", block?.text);
      case "content_block_stop": {
        const wasThinking = openBlock === "thinking";
        // Cleared so that a stray delta after the stop is not taken for tool arguments.
        openBlock = undefined;
        return wasThinking ? [{ type: "reasoning-stop" }] : [];
      }
      case "content_block_delta":
        if (delta?.type === "thinking_delta") return say("reasoning", delta.thinking);
        if (delta?.type === "signature_delta") {
          return [{ type: "reasoning-signature", signature: asText(delta.signature) }];
        }
        if (delta?.type === "input_json_delta") {
          // The provider's own tools stream their input the same way, and are no calls of ours.
          return openBlock === "tool_use" ? [{ type: "tool-arguments", delta: asText(delta.partial_json) }] : [];
        }
        return say("text", delta?.text);
      case "message_delta": {
        const reason = asText(delta?.stop_reason);
        // "end" tells why the writing stopped, and "closed" below that the stream is complete.
        // They come from two different events, so one can arrive without the other.
        return reason ? [{ type: "end", reason: endReasons[reason] ?? "broken" }] : [];
      }
      case "message_stop":
        return [{ type: "closed" }];
      default:
        return [];
    }
  };
};

/**
 * Words in the first text block win, even if they are empty. Thoughts stand in only when there is
 * no text block, as when the limit was used up by thinking, and of them just the last line: "Short
 * one:\n- Yes" gives "Yes".
 */
export function readAnswer(answer: unknown): string {
  const { content } = answer as Answer;
  if (!Array.isArray(content)) return "";
  const text = content.find((block) => block?.type === "text");
  if (text) return asText(text.text);
  const thoughts = asText(content.find((block) => block?.type === "thinking")?.thinking);
  const lastLine = thoughts.trim().split("\n").at(-1) ?? "";
  return lastLine.trim().replace(/^- /, "");
}

const say = (type: "text" | "reasoning", delta: unknown): ReplyEvent[] =>
  asText(delta) ? [{ type, delta: asText(delta) }] : [];

/**
 * An empty content list is enough, since a model that used its few tokens without a word has still
 * answered. An error object has another type and fails.
 */
export const isAnswer: ProtocolAdapter["isAnswer"] = ({ type, content }) =>
  type === "message" && Array.isArray(content);
