/*
 * Speaks Gemini's generateContent protocol, both for streamed chat and for one-shot titles.
 * contentsOf turns history and tool steps into contents, post adds address and headers, and the
 * reader from openReader turns each streamed event into reply events. The two directions share one
 * convention: startCall builds a call's id from the function name and a number, and contentsOf
 * cuts that number off again to name the function in its result.
 */
import { asText } from "@riziro/shared";
import { resolveGeminiUrl, withGeminiKey } from "@riziro/shared/providers";
import type { EndReason, ReplyEvent } from "../stream/reply";
import type { ModelAccess, ModelMessage, ModelRequest, ProtocolAdapter } from "./adapter";

/**
 * The answer is cast to this shape without a check, so fields may be null or missing and values
 * stay unknown until they are read.
 */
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
 * Matches anywhere in the reason, so PROHIBITED_CONTENT and IMAGE_SAFETY both count as filtered.
 */
const FILTERED = /SAFETY|RECITATION|BLOCKLIST|PROHIBITED|SPII|LANGUAGE/;

export const googleGenerativeAi: ProtocolAdapter = {
  formRequest(request) {
    const { modelId, systemMessage, thinkingEnabled, tools } = request;
    return post(request, "streamGenerateContent?alt=sse", {
      contents: contentsOf(request),
      ...(thinkingEnabled && { generationConfig: { thinkingConfig: thinkingOf(modelId) } }),
      ...(systemMessage && { systemInstruction: { parts: [{ text: systemMessage }] } }),
      ...(tools.length > 0 && { tools: [{ functionDeclarations: tools }] }),
    });
  },

  openReader() {
    // Counts the calls of one reader across its events. Each reply needs a reader of its own; two
    // calls of "search" then become search_0 and search_1.
    let calls = 0;
    return (event) => {
      const { candidates, promptFeedback } = event as Answer;
      // A blocked prompt ends the reply at once, and the rest of the event is not read.
      if (promptFeedback?.blockReason) return [{ type: "end", reason: "filter" }];
      const candidate = candidates?.[0];
      const events = (candidate?.content?.parts ?? []).flatMap((part): ReplyEvent[] => {
        // A part with a call gives call events only; any text in it is passed over.
        if (part?.functionCall) return startCall(part, calls++);
        const delta = asText(part?.text);
        return delta ? [{ type: part?.thought === true ? "reasoning" : "text", delta }] : [];
      });
      // The reason may come with the last text, so the end is put after the events of the parts.
      const reason = asText(candidate?.finishReason);
      return reason ? [...events, { type: "end", reason: endReasonOf(reason) }] : events;
    };
  },

  formTitleRequest: (request) =>
    post(request, "generateContent", {
      contents: [{ role: "user", parts: [{ text: request.prompt }] }],
      // Thoughts count too, and some models cannot leave them.
      generationConfig: { maxOutputTokens: 1024 },
    }),

  // Takes the first part that is not a thought; an empty text becomes null.
  readTitle: (answer) =>
    asText((answer as Answer).candidates?.[0]?.content?.parts?.find((part) => !part?.thought)?.text) || null,
};

/** The protocol knows a call only by its function's name; the number tells two of them apart here. */
function startCall({ functionCall, thoughtSignature }: Part, number: number): ReplyEvent[] {
  const name = asText(functionCall?.name);
  const id = `${name}_${number}`;
  const signature = asText(thoughtSignature);
  // Arguments come whole here, so start and arguments are sent together, and missing ones become
  // "{}". The signature travels as metadata, which contentsOf spreads beside the functionCall when
  // the step is sent back.
  return [
    { type: "tool-start", id, name, ...(signature && { metadata: { thoughtSignature: signature } }) },
    { type: "tool-arguments", id, delta: JSON.stringify(functionCall?.args ?? {}) },
  ];
}

function endReasonOf(reason: string): EndReason {
  if (completeReasons.has(reason)) return "complete";
  if (reason === "MAX_TOKENS") return "length";
  // A reason known to neither the set nor the pattern, such as MALFORMED_FUNCTION_CALL, is
  // "broken".
  return FILTERED.test(reason) ? "filter" : "broken";
}

function post({ baseUrl, apiKey, modelId }: ModelAccess, method: Parameters<typeof resolveGeminiUrl>[2], body: object) {
  return {
    url: withGeminiKey(resolveGeminiUrl(baseUrl, modelId, method), apiKey),
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  };
}

function thinkingOf(modelId: string): object {
  // The name must end or go on with a hyphen after the variant: gemini-4-carbon-x gets a level,
  // gemini-4-carbonx a token budget.
  const hasLevels = /^gemini-4-(?:carbon|argon|hydrogen)(?:-|$)/i.test(modelId);
  return { includeThoughts: true, ...(hasLevels ? { thinkingLevel: "HIGH" } : { thinkingBudget: 16_384 }) };
}

/**
 * Each step gives a model turn with its calls and a user turn with their results. Only the last
 * number is cut from an id, so get_2_0 gives back get_2.
 */
function contentsOf({ messages, steps }: ModelRequest): object[] {
  return [
    ...messages.map(formMessage),
    ...steps.flatMap(({ content, toolCalls, results }) => [
      {
        role: "model",
        parts: [
          ...(content ? [{ text: content }] : []),
          ...toolCalls.map(({ name, arguments: args, metadata }) => ({ functionCall: { name, args }, ...metadata })),
        ],
      },
      {
        role: "user",
        parts: results.map((result) => ({
          functionResponse: {
            name: result.toolCallId.replace(/_\d+$/, ""),
            response: { content: result.content },
          },
        })),
      },
    ]),
  ];
}

/**
 * An empty message without images still gets an empty text part, so parts is never an empty list.
 */
function formMessage({ role, content, reasoning, images }: ModelMessage): object {
  return {
    role: role === "assistant" ? "model" : "user",
    parts: [
      ...(reasoning ? [{ text: reasoning, thought: true }] : []),
      ...(content || images.length === 0 ? [{ text: content }] : []),
      ...images.map(({ mediaType, data }) => ({ inlineData: { mimeType: mediaType, data } })),
    ],
  };
}
