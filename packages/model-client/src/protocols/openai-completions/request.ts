/*
 * Builds the bodies of chat completions requests: a whole conversation with tools, a short
 * question, and a tiny request that tests a model. All three take their address from the same
 * resolver and share the helpers for the token limit and the thinking switch, because both depend
 * on the address and the model. A conversation is laid out as system message, history, then the
 * tool steps taken since.
 */
import { outputLimitField, resolveChatCompletionsUrl, takesCacheMarks } from "@riziro/shared/providers";
import { hasQwenSwitch, lowestEffortWireValue, resolveReasoningProfile } from "@riziro/shared/reasoning";
import {
  titleLimit,
  type FormedRequest,
  type ModelAccess,
  type ModelMessage,
  type ModelRequest,
  type ShortQuestion,
} from "../adapter";
import { withCacheMark, type FormedMessage } from "../cache-mark";

/**
 * Optional fields are spread in, so a limit that is missing or 0, or an empty list of tools,
 * leaves no field behind at all.
 */
export const formRequest = (request: ModelRequest): FormedRequest => ({
  url: resolveChatCompletionsUrl(request.baseUrl, request.provider),
  body: {
    model: request.modelId,
    messages: messagesOf(request),
    ...(request.maxTokens && limit(request, request.maxTokens)),
    stream: true,
    ...thinkingSwitch(request, request.thinkingEnabled),
    ...(request.tools.length > 0 && {
      tools: request.tools.map((definition) => ({ type: "function", function: definition })),
    }),
  },
});

/**
 * A plain question is streamed and keeps the model's own effort; any other comes back whole and
 * asks for as little thinking as the model allows. Without a limit given, titleLimit chooses one.
 */
export function formQuestion(question: ShortQuestion): FormedRequest {
  const { provider, baseUrl, modelId, system, user, maxTokens = titleLimit(question), temperature, isPlain } = question;
  return {
    url: resolveChatCompletionsUrl(baseUrl, provider),
    body: {
      model: modelId,
      messages: [...systemOf(system), { role: "user", content: user }],
      ...limit(question, maxTokens),
      temperature,
      ...(question.wantsJson && { response_format: { type: "json_object" } }),
      stream: isPlain ?? false,
      ...thinkingSwitch(question, false),
      ...(!isPlain && leastThinking(modelId)),
    },
  };
}

/**
 * The name of the limit field tells the kinds of models apart: where it is max_tokens, one token
 * is enough, and otherwise 1024 leave room for thinking.
 */
export function formTest(model: ModelAccess): FormedRequest {
  const { provider, baseUrl, modelId } = model;
  // Models that think have said nothing yet after one token, and that may count as a failure.
  const tokens = outputLimitField(baseUrl, modelId) === "max_tokens" ? 1 : 1024;
  return {
    url: resolveChatCompletionsUrl(baseUrl, provider),
    body: {
      model: modelId,
      messages: [{ role: "user", content: "hi" }],
      ...limit(model, tokens),
      ...thinkingSwitch(model, false),
    },
  };
}

/**
 * The profile's lowest effort comes first, and the name decides only where that gives none:
 * "gpt-6.1-mini" then gets "low", but "gpt-60" does not match. DeepSeek names are looked at
 * separately, so a model can get both fields, one of them or neither.
 */
function leastThinking(modelId: string): object {
  const profile = resolveReasoningProfile({ modelId, transport: "openai-completions" });
  const effort =
    (profile && lowestEffortWireValue(profile, "openai-completions")) ??
    (/^gpt-6(?:\.\d+)?(?:-|$)/.test(modelId) ? "low" : null);
  return {
    ...(/^(?:deepseek-(?:v4-)?(?:flash|pro)|deepseek-v4)/i.test(modelId) && { thinking: { type: "disabled" } }),
    ...(effort && { reasoning_effort: effort }),
  };
}

/**
 * The key is computed, as models differ in what they call this field.
 */
const limit = ({ baseUrl, modelId }: ModelAccess, tokens: number) => ({ [outputLimitField(baseUrl, modelId)]: tokens });

const systemOf = (content: string | undefined) => (content ? [{ role: "system", content }] : []);

/**
 * Gives false where there is no such switch, and spreading false adds nothing. Where there is one,
 * it is sent for off as well as for on.
 */
const thinkingSwitch = ({ provider, baseUrl, modelId }: ModelAccess, isOn: boolean) =>
  hasQwenSwitch(provider, baseUrl, modelId) && { enable_thinking: isOn };

/**
 * Cache marks go into the history alone, never into the system message or the steps. Each step
 * becomes one assistant message with its calls, followed at once by one tool message per result,
 * which names its call by tool_call_id.
 */
function messagesOf({ system, messages, steps, baseUrl, modelId }: ModelRequest): object[] {
  const history = messages.map(formMessage);
  return [
    ...systemOf(system),
    ...(takesCacheMarks(baseUrl, modelId) ? withCacheMark(history) : history),
    ...steps.flatMap(({ content, reasoning, reasoningField, toolCalls, results }) => [
      {
        role: "assistant",
        content: content || null,
        // Models that think between their calls refuse to go on without those thoughts; others refuse the field.
        ...(reasoningField && { [reasoningField]: reasoning }),
        tool_calls: toolCalls.map((call) => ({
          id: call.id,
          type: "function",
          function: { name: call.name, arguments: JSON.stringify(call.arguments) },
        })),
      },
      ...results.map((result) => ({ role: "tool", content: result.content, tool_call_id: result.toolCallId })),
    ]),
  ];
}

/**
 * Without pictures the content stays a bare string. With them it becomes a list of parts, where
 * empty text is left out and reasoning is not sent; "image/png" with data "AAAA" becomes
 * "data:image/png;base64,AAAA".
 */
function formMessage({ role, content, reasoning, images }: ModelMessage): FormedMessage {
  if (images.length === 0) return { role, content, ...(reasoning && { reasoning_content: reasoning }) };
  return {
    role,
    content: [
      ...(content ? [{ type: "text", text: content }] : []),
      ...images.map(({ mediaType, data }) => ({
        type: "image_url",
        image_url: { url: `data:${mediaType};base64,${data}` },
      })),
    ],
  };
}
