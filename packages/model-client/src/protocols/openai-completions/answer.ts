/*
 * Reads Chat Completions answers, streamed or whole. readEvent turns one chunk into reply events,
 * in the order reasoning, text, tool calls, end, and keeps nothing between chunks. Both it and
 * readAnswer go through readContent, which accepts a string or a list of parts; readAnswer then
 * drops the thoughts.
 */
import { asText, isRecord } from "@riziro/shared";
import type { EndReason, ReplyEvent } from "../../stream/reply";
import type { ProtocolAdapter } from "../adapter";

interface Completion {
  choices?: ({ delta?: Delta | null; message?: { content?: unknown }; finish_reason?: unknown } | null)[];
}

interface Delta {
  content?: unknown;
  reasoning_content?: unknown;
  reasoning?: unknown;
  refusal?: unknown;
  tool_calls?: ({ index?: number; id?: string; function?: { name?: string; arguments?: string } } | null)[];
}

/**
 * The first field with text is used and the other ignored.
 */
const THOUGHT_FIELDS = ["reasoning_content", "reasoning"] as const;

/**
 * A reason that is not in this table ends the reply as "broken".
 */
const endReasons = new Map<string, EndReason>([
  ["stop", "complete"],
  ["tool_calls", "complete"],
  ["function_call", "complete"],
  ["length", "length"],
  ["content_filter", "filter"],
]);

export function readEvent(event: unknown): ReplyEvent[] {
  const choice = (event as Completion).choices?.[0];
  // A chunk without a first choice gives no events.
  if (!choice) return [];
  const { delta } = choice;
  const events: ReplyEvent[] = [];
  const { text, reasoning } = readContent(delta?.content);
  const field = THOUGHT_FIELDS.find((name) => asText(delta?.[name]));
  // Thoughts from the content list take precedence. The field name is added only when they came in
  // a field of their own.
  if (reasoning) events.push({ type: "reasoning", delta: reasoning });
  else if (field) events.push({ type: "reasoning", delta: asText(delta?.[field]), field });
  // A refusal stands in for the text when the chunk has none.
  const said = text || asText(delta?.refusal);
  if (said) events.push({ type: "text", delta: said });
  for (const call of delta?.tool_calls ?? []) {
    if (!call) continue;
    const { index, id, function: called } = call;
    // The name opens a call, and its arguments may follow in the same chunk or in later ones.
    // Those are matched by index, since an id is added only when the chunk brings one.
    if (called?.name) events.push({ type: "tool-start", id: asText(id), name: called.name, index });
    if (called?.arguments) {
      events.push({ type: "tool-arguments", ...(id && { id }), index, delta: asText(called.arguments) });
    }
  }
  const reason = asText(choice.finish_reason);
  if (reason) events.push({ type: "end", reason: endReasons.get(reason) ?? "broken" });
  return events;
}

export const readAnswer = (answer: unknown): string =>
  readContent((answer as Completion).choices?.[0]?.message?.content).text;

/**
 * Asks for a message in the first choice, so a streamed chunk, which has a delta instead, does not
 * pass.
 */
export const isAnswer: ProtocolAdapter["isAnswer"] = ({ choices }) =>
  Array.isArray(choices) && isRecord(choices[0]) && isRecord(choices[0]["message"]);

/** Most send text; some send a list of parts, with the thoughts among them. */
export function readContent(content: unknown): { text: string; reasoning: string } {
  // What is not a list is read as plain text without thoughts.
  if (!Array.isArray(content)) return { text: asText(content), reasoning: "" };
  let text = "";
  let reasoning = "";
  // Given "a", a text part "b" and a thinking part with the piece "c", the text is "ab" and the
  // reasoning "c".
  for (const part of content as (string | { type?: string; text?: unknown; thinking?: unknown } | null)[]) {
    if (typeof part === "string") text += part;
    else if (part?.type === "text") text += asText(part.text);
    else if (part?.type === "thinking" && Array.isArray(part.thinking)) {
      reasoning += part.thinking.map((piece: { text?: unknown } | null) => asText(piece?.text)).join("");
    }
  }
  return { text, reasoning };
}
