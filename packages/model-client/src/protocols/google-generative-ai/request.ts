/*
 * Forms the addresses and bodies for Gemini: a streamed chat turn, a short question and a
 * one-token test. The model and the method go into the address, so no body names the model.
 * contentsOf lays out history first and tool steps after it, and systemOf and thinkingOf supply
 * the optional parts.
 */
import { resolveGeminiUrl } from "@riziro/shared/providers";
import type { FormedRequest, ModelAccess, ModelMessage, ModelRequest, ShortQuestion } from "../adapter";

export function formRequest(request: ModelRequest): FormedRequest {
  // generationConfig is sent only when thinking is on or a limit is given. With thinking alone,
  // maxOutputTokens is undefined, a key that JSON.stringify drops.
  const { baseUrl, modelId, system, thinkingEnabled, maxTokens, tools } = request;
  return {
    url: resolveGeminiUrl(baseUrl, modelId, "streamGenerateContent?alt=sse"),
    body: {
      contents: contentsOf(request),
      ...((thinkingEnabled || maxTokens) && {
        generationConfig: {
          ...(thinkingEnabled && { thinkingConfig: thinkingOf(modelId) }),
          maxOutputTokens: maxTokens,
        },
      }),
      ...(system && systemOf(system)),
      ...(tools.length > 0 && { tools: [{ functionDeclarations: tools }] }),
    },
  };
}

/** Thoughts count too, and some models cannot leave them. */
const TITLE_LIMIT = 1024;

/**
 * The limit falls back to TITLE_LIMIT only when maxTokens is null or undefined, so a given 0 is
 * kept.
 */
export const formQuestion = (question: ShortQuestion): FormedRequest => ({
  url: resolveGeminiUrl(question.baseUrl, question.modelId, "generateContent"),
  body: {
    ...(question.system && systemOf(question.system)),
    contents: [{ role: "user", parts: [{ text: question.user }] }],
    generationConfig: {
      maxOutputTokens: question.maxTokens ?? TITLE_LIMIT,
      temperature: question.temperature,
      ...(question.wantsJson && { responseMimeType: "application/json" }),
    },
  },
});

export const formTest = ({ baseUrl, modelId }: ModelAccess): FormedRequest => ({
  url: resolveGeminiUrl(baseUrl, modelId, "generateContent"),
  body: { contents: [{ parts: [{ text: "hi" }] }], generationConfig: { maxOutputTokens: 1 } },
});

const systemOf = (text: string) => ({ systemInstruction: { parts: [{ text }] } });

function thinkingOf(modelId: string): object {
  // The ending (?:-|$) keeps longer words out: gemini-4-argon and gemini-4-argon-x take a level,
  // gemini-4-argonx a budget.
  const hasLevels = /^gemini-4-(?:carbon|argon|hydrogen)(?:-|$)/i.test(modelId);
  return { includeThoughts: true, ...(hasLevels ? { thinkingLevel: "HIGH" } : { thinkingBudget: 16_384 }) };
}

/**
 * A result holds only the id of its call, while the protocol wants the function's name, so it is
 * looked up among the calls of the same step. Call metadata, such as a thought signature, is
 * spread beside functionCall, not inside it.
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
            name: toolCalls.find(({ id }) => id === result.toolCallId)?.name,
            response: { content: result.content },
          },
        })),
      },
    ]),
  ];
}

/**
 * Any role but assistant is sent as "user". Text is left out only when it is empty and an image
 * stands in for it.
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
