/*
 * Forms the bodies sent to a Messages endpoint: a streamed chat turn, a short question and a
 * one-token test. A chat turn lays out the history, then the tool steps already taken, and marks
 * the last of them for caching. How a model thinks is decided by the shared policy, which
 * thinkingOf turns into a thinking setting and a fitting max_tokens.
 */
import { builtinModelLimits, modelName } from "@riziro/shared/models";
import { resolveMessagesEndpoint } from "@riziro/shared/providers";
import { resolveAnthropicThinkingPolicy } from "@riziro/shared/reasoning";
import {
  titleLimit,
  type FormedRequest,
  type ModelAccess,
  type ModelMessage,
  type ModelRequest,
  type ShortQuestion,
} from "../adapter";
import { withCacheMark, type FormedMessage } from "../cache-mark";

const THINKING_BUDGET = 16_384;
const LONGEST_ANSWER = 32_000;

/**
 * The spread order matters: thinkingOf always sets max_tokens, and a non-zero request.maxTokens
 * after it takes its place. The cache mark is set over history and steps together, so once a tool
 * has run it lands on the last tool result.
 */
export const formRequest = (request: ModelRequest): FormedRequest => ({
  url: resolveMessagesEndpoint(request.baseUrl),
  body: {
    model: request.modelId,
    ...thinkingOf(request),
    ...(request.maxTokens && { max_tokens: request.maxTokens }),
    messages: withCacheMark([
      ...request.messages.map(formMessage),
      ...request.steps.flatMap((step) => formStep(step, request)),
    ]),
    stream: true,
    ...(request.system && { system: request.system }),
    ...(request.tools.length > 0 && {
      tools: request.tools.map(({ name, description, parameters }) => ({
        name,
        description,
        input_schema: parameters,
      })),
    }),
  },
});

export function formQuestion(question: ShortQuestion): FormedRequest {
  // titleLimit is asked only when maxTokens is undefined. A plain question is streamed and gets no
  // thinking field.
  const { provider, modelId, baseUrl, system, user, maxTokens = titleLimit(question), temperature, isPlain } = question;
  const { disableStrategy } = resolveAnthropicThinkingPolicy(provider, modelId);
  return {
    url: resolveMessagesEndpoint(baseUrl),
    body: {
      model: modelId,
      max_tokens: maxTokens,
      system,
      messages: [{ role: "user", content: user }],
      temperature,
      stream: isPlain ?? false,
      ...(!isPlain && disableStrategy === "explicit-disabled" && { thinking: { type: "disabled" } }),
    },
  };
}

export const formTest = ({ baseUrl, modelId }: ModelAccess): FormedRequest => ({
  url: resolveMessagesEndpoint(baseUrl),
  body: { model: modelId, max_tokens: 1, messages: [{ role: "user", content: "hi" }] },
});

/** The limit of the reply holds its thoughts too. */
function thinkingOf({ provider, modelId, thinkingEnabled }: ModelRequest): object {
  const { mode } = resolveAnthropicThinkingPolicy(provider, modelId);
  // A model without known limits is taken to allow 32000 tokens.
  const { outputLimit = LONGEST_ANSWER } = builtinModelLimits(modelId) ?? {};
  // MiniMax's models think whatever they are told.
  const limit = (tokens: number) => ({
    max_tokens: /^minimax/.test(modelName(modelId)) ? outputLimit : Math.min(tokens, outputLimit),
  });
  if (!thinkingEnabled) {
    return { ...limit(8192), ...(mode === "effort-based-max" && { thinking: { type: "disabled" } }) };
  }
  switch (mode) {
    case "effort-based-max":
      return { ...limit(LONGEST_ANSWER), thinking: { type: "enabled" }, output_config: { effort: "max" } };
    case "adaptive-only":
    case "adaptive-preferred":
      return {
        ...limit(LONGEST_ANSWER),
        thinking: { type: "adaptive", display: "summarized" },
        output_config: { effort: "high" },
      };
    // The budget must stay below max_tokens, so it is at most half the output limit. With a limit
    // of 64000, max_tokens is 32768 and the budget 16384; with a limit of 8192 they are 8192 and
    // 4096.
    case "manual-only":
      return {
        ...limit(2 * THINKING_BUDGET),
        thinking: { type: "enabled", budget_tokens: Math.min(THINKING_BUDGET, Math.floor(outputLimit / 2)) },
      };
    case "none":
      return limit(LONGEST_ANSWER);
  }
}

/**
 * A message without images keeps its plain string; with images, they go before the text.
 */
function formMessage({ role, content, images }: ModelMessage): FormedMessage {
  if (images.length === 0) return { role, content };
  return {
    role,
    content: [
      ...images.map(({ mediaType, data }) => ({
        type: "image",
        source: { type: "base64", media_type: mediaType, data },
      })),
      ...(content ? [{ type: "text", text: content }] : []), // an empty one is refused
    ],
  };
}

function formStep(step: ModelRequest["steps"][number], { thinkingEnabled }: ModelRequest): FormedMessage[] {
  const { content, reasoning, thinkingBlocks, toolCalls, results } = step;
  // Whole blocks win over bare reasoning text, which is only wrapped when there are none. Below, a
  // block's own type is spread after the default "thinking" and so replaces it.
  const thoughts = thinkingBlocks.length > 0 ? thinkingBlocks : reasoning ? [{ thinking: reasoning }] : [];
  // One step becomes two messages, as tool results are sent in the user's role. Each tool_use_id
  // must repeat the id of a tool_use in the assistant message before it, and thoughts must come
  // first there.
  return [
    {
      role: "assistant",
      content: [
        ...(thinkingEnabled ? thoughts.map((block) => ({ type: "thinking", ...block })) : []),
        ...(content.trim() ? [{ type: "text", text: content }] : []), // one of blanks is refused
        ...toolCalls.map((call) => ({ type: "tool_use", id: call.id, name: call.name, input: call.arguments })),
      ],
    },
    {
      role: "user",
      content: results.map((result) => ({
        type: "tool_result",
        tool_use_id: result.toolCallId,
        content: result.content,
        is_error: result.isError ?? false,
      })),
    },
  ];
}
