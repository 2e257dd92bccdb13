/*
 * Reads Gemini answers, streamed or whole. readEvent turns one streamed event into reply events in
 * the order of its parts, with the end last; readAnswer takes the text of a whole answer. Nothing
 * is kept between events, so one function can serve several replies at once.
 */
import { randomUUID } from "node:crypto";
import { asText } from "@riziro/shared";
import type { EndReason, ReplyEvent } from "../../stream/reply";
import type { ProtocolAdapter } from "../adapter";

interface Answer {
  candidates?: ({ content?: { parts?: (Part | null)[] } | null; finishReason?: unknown } | null)[];
  promptFeedback?: { blockReason?: unknown } | null;
}

interface Part {
  text?: unknown;
  thought?: unknown;
  thoughtSignature?: unknown;
  functionCall?: { name?: unknown; args?: unknown } | null;
}

const completeReasons = new Set(["STOP", "FINISH_REASON_UNSPECIFIED"]);
/**
 * Tested as a substring, so a longer reason such as PROHIBITED_CONTENT is caught too.
 */
const FILTERED = /SAFETY|RECITATION|BLOCKLIST|PROHIBITED|SPII|LANGUAGE/;

export function readEvent(event: unknown): ReplyEvent[] {
  const { candidates, promptFeedback } = event as Answer;
  // With the prompt blocked, the end is the only event given.
  if (promptFeedback?.blockReason) return [{ type: "end", reason: "filter" }];
  const candidate = candidates?.[0];
  const events = (candidate?.content?.parts ?? []).flatMap((part): ReplyEvent[] => {
    if (part?.functionCall) return startCall(part);
    const delta = asText(part?.text);
    // Only a thought flag of exactly true makes reasoning; empty text gives no event.
    return delta ? [{ type: part?.thought === true ? "reasoning" : "text", delta }] : [];
  });
  const reason = asText(candidate?.finishReason);
  return reason ? [...events, { type: "end", reason: endReasonOf(reason) }] : events;
}

/**
 * Skips parts marked as thoughts and reads only the first one left.
 */
export const readAnswer = (answer: unknown): string =>
  asText((answer as Answer).candidates?.[0]?.content?.parts?.find((part) => !part?.thought)?.text);

/** The protocol knows a call only by its function's name; the id tells two of them apart here. */
function startCall({ functionCall, thoughtSignature }: Part): ReplyEvent[] {
  const name = asText(functionCall?.name);
  // A fresh id for each call keeps two calls of one function apart without a counter.
  const id = randomUUID();
  const signature = asText(thoughtSignature);
  return [
    { type: "tool-start", id, name, ...(signature && { metadata: { thoughtSignature: signature } }) },
    { type: "tool-arguments", id, delta: JSON.stringify(functionCall?.args ?? {}) },
  ];
}

function endReasonOf(reason: string): EndReason {
  if (completeReasons.has(reason)) return "complete";
  if (reason === "MAX_TOKENS") return "length";
  // Reasons outside the set, the length case and the pattern end as "broken".
  return FILTERED.test(reason) ? "filter" : "broken";
}

/**
 * An empty list of candidates passes as well.
 */
export const isAnswer: ProtocolAdapter["isAnswer"] = ({ candidates }) => Array.isArray(candidates);
