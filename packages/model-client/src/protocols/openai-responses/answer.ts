/*
 * Reads what a Responses service sends back: single stream events, whole answers, and the signs by
 * which an answer or a failure is recognised. The functions share no state, so events of different
 * streams may be read in any order between each other. Within one stream, the index or id on each
 * tool event is what holds a call together.
 */
import { asText } from "@riziro/shared";
import type { EndReason, ReplyEvent } from "../../stream/reply";
import type { ProtocolAdapter } from "../adapter";

/**
 * Only asserted by the cast in readEvent, so each value of type unknown is made text there before
 * it is used.
 */
interface ResponseEvent {
  type?: unknown;
  delta?: unknown;
  arguments?: unknown;
  output_index?: number;
  item?: { type?: unknown; id?: unknown; call_id?: unknown; name?: unknown; arguments?: unknown } | null;
  response?: {
    incomplete_details?: { reason?: unknown } | null;
  } | null;
}

interface Answer {
  output_text?: unknown;
  output?: ({ content?: ({ text?: unknown } | null)[] } | null)[];
}

const endReasons: Readonly<Record<string, EndReason>> = { max_output_tokens: "length", content_filter: "filter" };

/**
 * Takes the trimmed output_text if it is not blank, else joins the texts of all parts in order;
 * null items and parts add nothing, and an answer without text gives "".
 */
export function readAnswer(answer: unknown): string {
  const { output_text: text, output } = answer as Answer;
  if (asText(text).trim()) return asText(text).trim();
  const parts = Array.isArray(output) ? output.flatMap((item) => item?.content ?? []) : [];
  return parts.map((part) => asText(part?.text)).join("");
}

export function readEvent(said: unknown): ReplyEvent[] {
  const event = said as ResponseEvent;
  const { type, delta, item, response, output_index: index } = event;
  switch (type) {
    case "response.output_text.delta":
    case "response.refusal.delta":
      return asText(delta) ? [{ type: "text", delta: asText(delta) }] : [];
    case "response.reasoning_summary_text.delta":
    case "response.reasoning_text.delta":
      return asText(delta) ? [{ type: "reasoning", delta: asText(delta) }] : [];
    case "response.reasoning_summary_part.done":
      return [{ type: "reasoning", delta: "\n\n" }];
    case "response.output_item.added":
    // A call is announced when it begins and again when it is done, so tool-start may come twice
    // with the same id and index.
    case "response.output_item.done": {
      if (item?.type !== "function_call") return [];
      const id = asText(item.call_id) || asText(item.id);
      const whole = asText(item.arguments);
      return [
        { type: "tool-start", id, name: asText(item.name) || "function", index },
        ...(whole ? [{ type: "tool-arguments" as const, id, whole }] : []),
      ];
    }
    case "response.function_call_arguments.delta":
      return [{ type: "tool-arguments", index, delta: asText(delta) }];
    case "response.function_call_arguments.done":
      return asText(event.arguments) ? [{ type: "tool-arguments", index, whole: asText(event.arguments) }] : [];
    case "response.completed":
      return [{ type: "end", reason: "complete" }, { type: "closed" }];
    case "response.incomplete": {
      // A reason that the table lacks, or none at all, ends the reply as "broken".
      const reason = endReasons[asText(response?.incomplete_details?.reason)] ?? "broken";
      return [{ type: "end", reason }, { type: "closed" }];
    }
    default:
      return [];
  }
}

/**
 * Either sign is enough, so an answer that lacks its object field still counts if output is a
 * list.
 */
export const isAnswer: ProtocolAdapter["isAnswer"] = ({ object, output }) =>
  object === "response" || Array.isArray(output);

/**
 * readEvent gives no events for these two types, so a caller has to ask here to learn of the
 * failure.
 */
export const hasFailed = ({ type }: Readonly<Record<string, unknown>>): boolean =>
  type === "error" || type === "response.failed";
