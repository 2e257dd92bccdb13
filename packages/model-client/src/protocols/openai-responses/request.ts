/*
 * Builds the bodies of Responses requests: a whole conversation, a short question, and a small
 * test. Each function returns address and body without headers or key. Only the conversation goes
 * through inputOf, which flattens messages, tool calls and results into one list of items; the
 * other two write their input directly.
 */
import { PROTOCOLS } from "@riziro/shared/protocols";
import { resolveResponsesUrl } from "@riziro/shared/providers";
import { lowestEffortWireValue, resolveReasoningProfile } from "@riziro/shared/reasoning";
import {
  titleLimit,
  type FormedRequest,
  type ModelAccess,
  type ModelMessage,
  type ModelRequest,
  type ShortQuestion,
} from "../adapter";

/**
 * An undefined limit stays in the object as a key without a value, which JSON leaves out when the
 * body is serialised.
 */
export function formRequest(request: ModelRequest): FormedRequest {
  const { provider, baseUrl, modelId, thinkingEnabled, maxTokens, tools } = request;
  // Both must hold, the wish to think and a switch that this provider's model has; else no
  // reasoning field is sent.
  const thinks = thinkingEnabled && PROTOCOLS["openai-responses"].hasThinkingSwitch(provider, modelId);
  return {
    url: resolveResponsesUrl(baseUrl),
    body: {
      model: modelId,
      input: inputOf(request),
      max_output_tokens: maxTokens,
      stream: true,
      ...(tools.length > 0 && { tools: tools.map((definition) => ({ type: "function", ...definition })) }),
      ...(thinks && { reasoning: { effort: "medium" } }),
    },
  };
}

/**
 * The system text goes into instructions here, not into the input as in a conversation. A plain
 * question is streamed and sends no effort; any other is answered whole.
 */
export function formQuestion(question: ShortQuestion): FormedRequest {
  const { baseUrl, modelId, system, user, maxTokens = titleLimit(question, 50), temperature, isPlain } = question;
  const profile = resolveReasoningProfile({ modelId, transport: "openai-responses" });
  // "Off" is preferred to the lowest effort, and without a profile nothing is sent about
  // reasoning.
  const effort =
    profile &&
    (profile.encodings["openai-responses"]?.effortMap.off ?? lowestEffortWireValue(profile, "openai-responses"));
  return {
    url: resolveResponsesUrl(baseUrl),
    body: {
      model: modelId,
      instructions: system,
      input: [{ role: "user", content: user }],
      max_output_tokens: maxTokens,
      temperature,
      stream: isPlain ?? false,
      ...(!isPlain && effort && { reasoning: { effort } }),
    },
  };
}

/**
 * A bare string is enough as input, and the low limit keeps the reply short, since only the fact
 * of an answer counts.
 */
export const formTest = ({ baseUrl, modelId }: ModelAccess): FormedRequest => ({
  url: resolveResponsesUrl(baseUrl),
  body: { model: modelId, input: "hi", max_output_tokens: 16 },
});

/**
 * Calls must stand before the results that name them by call_id. A step without text adds no
 * assistant message, and an empty message in the history is kept only if it is the user's, as it
 * may carry pictures.
 */
function inputOf({ system, messages, steps }: ModelRequest): object[] {
  return [
    ...(system ? [{ role: "system", content: system }] : []),
    ...messages.filter(({ role, content }) => role === "user" || content !== "").map(formMessage),
    ...steps.flatMap(({ content, toolCalls, results }) => [
      ...(content ? [{ role: "assistant", content }] : []),
      // Without the id of its item: who names that must also bring the thoughts that belong to it.
      ...toolCalls.map((call) => ({
        type: "function_call",
        call_id: call.id,
        name: call.name,
        arguments: JSON.stringify(call.arguments),
      })),
      ...results.map((result) => ({
        type: "function_call_output",
        call_id: result.toolCallId,
        output: result.content,
      })),
    ]),
  ];
}

/**
 * Text comes before the pictures, and empty text gives no part; a message with one picture and no
 * words has a single input_image part.
 */
function formMessage({ role, content, images }: ModelMessage): object {
  if (images.length === 0) return { role, content };
  return {
    role,
    content: [
      ...(content ? [{ type: "input_text", text: content }] : []),
      ...images.map(({ mediaType, data }) => ({
        type: "input_image",
        image_url: `data:${mediaType};base64,${data}`,
      })),
    ],
  };
}
