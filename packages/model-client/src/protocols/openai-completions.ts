/*
 * Speaks the Chat Completions protocol for streamed chat and for one-shot titles. messagesOf lays
 * out the system message, the history and the tool steps, and post adds address and headers. The
 * reader maps each streamed chunk to reply events, and names the field in which thoughts arrived,
 * so that a later step can send them back under the same name. What differs between providers and
 * models is mostly asked of the shared helpers.
 */
import { asText } from "@riziro/shared";
import {
  openAiRequestHeaders,
  outputLimitField,
  resolveChatCompletionsUrl,
  takesCacheMarks,
} from "@riziro/shared/providers";
import { hasQwenSwitch, lowestEffortWireValue, resolveReasoningProfile } from "@riziro/shared/reasoning";
import type { EndReason, ReplyEvent } from "../stream/reply";
import type { ModelAccess, ModelMessage, ModelRequest, ProtocolAdapter } from "./adapter";
import { withCacheMark, type FormedMessage } from "./cache-mark";

/**
 * One shape covers both answers: delta comes in streamed chunks, message in a whole answer. It is
 * a cast and not a check, so each level may be missing.
 */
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
 * The order decides: when both fields hold text, only reasoning_content is read, so thoughts are
 * not doubled.
 */
const THOUGHT_FIELDS = ["reasoning_content", "reasoning"] as const;

/**
 * Maps the finish reasons of different services to the few the reader knows; one that is not
 * listed becomes "broken".
 */
const endReasons = new Map<string, EndReason>([
  ...["stop", "tool_calls", "function_call", "end", "eos", "eos_token", "stop_sequence", "end_turn", "tool_use"].map(
    (reason) => [reason, "complete"] as const,
  ),
  ...["length", "max_tokens", "model_length", "model_context_window_exceeded"].map(
    (reason) => [reason, "length"] as const,
  ),
  ["content_filter", "filter"],
  ["sensitive", "filter"],
]);

export const openAiCompletions: ProtocolAdapter = {
  formRequest: (request) =>
    post(request, {
      model: request.modelId,
      messages: messagesOf(request),
      stream: true,
      ...thinkingSwitch(request, request.thinkingEnabled),
      ...(request.tools.length > 0 && {
        tools: request.tools.map((definition) => ({ type: "function", function: definition })),
      }),
    }),

  openReader: () => (event) => {
    const choice = (event as Completion).choices?.[0];
    // A chunk may come without choices, as one that only reports usage does.
    if (!choice) return [];
    const { delta } = choice;
    const events: ReplyEvent[] = [];
    const { text, reasoning } = readContent(delta?.content);
    const field = THOUGHT_FIELDS.find((name) => asText(delta?.[name]));
    // Thoughts found inside the content list win and carry no field name; otherwise the name goes
    // along with the text.
    if (reasoning) events.push({ type: "reasoning", delta: reasoning });
    else if (field) events.push({ type: "reasoning", delta: asText(delta?.[field]), field });
    // A refusal is shown as ordinary text, but only when the chunk has no other.
    const said = text || asText(delta?.refusal);
    if (said) events.push({ type: "text", delta: said });
    for (const call of delta?.tool_calls ?? []) {
      if (!call) continue;
      const { index, id, function: called } = call;
      // A call starts with the chunk that holds its name. Without an id it gets one from its
      // index: index 2 gives tc_2, no index tc_0.
      if (called?.name) events.push({ type: "tool-start", id: id || `tc_${index ?? 0}`, name: called.name, index });
      if (called?.arguments) {
        // Later pieces of the arguments often have no id, so the index is passed on to tell which
        // call they belong to.
        events.push({ type: "tool-arguments", ...(id && { id }), index, delta: asText(called.arguments) });
      }
    }
    const reason = asText(choice.finish_reason);
    // The end goes last, after any text or call in the same chunk.
    if (reason) events.push({ type: "end", reason: endReasons.get(reason) ?? "broken" });
    return events;
  },

  formTitleRequest(request) {
    const { modelId, prompt } = request;
    const profile = resolveReasoningProfile({ modelId, transport: "openai-completions" });
    // The profile's lowest effort comes first. Failing that, gpt-6 and gpt-6.1-mini get "low",
    // gpt-60 does not match, and a null effort leaves the field out.
    const effort =
      (profile && lowestEffortWireValue(profile, "openai-completions")) ??
      (/^gpt-6(?:\.\d+)?(?:-|$)/.test(modelId) ? "low" : null);
    // A title should spend little on thinking, so thinking is switched off or set low wherever the
    // model has a known way. The name of the limit field depends on address and model, hence the
    // computed key.
    return post(request, {
      model: modelId,
      messages: [{ role: "user", content: prompt }],
      [outputLimitField(request.baseUrl, modelId)]: 128,
      stream: false,
      ...thinkingSwitch(request, false),
      ...(/^(?:deepseek-(?:v4-)?(?:flash|pro)|deepseek-v4)/i.test(modelId) && { thinking: { type: "disabled" } }),
      ...(effort && { reasoning_effort: effort }),
    });
  },

  readTitle: (answer) => asText((answer as Completion).choices?.[0]?.message?.content) || null,
};

/**
 * Gives false for models without the switch, and spreading false adds nothing.
 */
const thinkingSwitch = ({ provider, baseUrl, modelId }: ModelAccess, isOn: boolean) =>
  hasQwenSwitch(provider, baseUrl, modelId) && { enable_thinking: isOn };

function post({ provider, baseUrl, apiKey }: ModelAccess, body: object) {
  return {
    url: resolveChatCompletionsUrl(baseUrl, provider),
    headers: openAiRequestHeaders(provider, apiKey),
    body: JSON.stringify(body),
  };
}

function messagesOf({ systemMessage, messages, steps, baseUrl, modelId }: ModelRequest): object[] {
  const history = messages.map(formMessage);
  // The mark is set on the history alone, before the steps are added, so it stays on the last
  // message of the history while tool steps pile up behind it. Each result becomes a message of
  // its own, tied to its call by tool_call_id.
  return [
    ...(systemMessage ? [{ role: "system", content: systemMessage }] : []),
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

function formMessage({ role, content, images }: ModelMessage): FormedMessage {
  // Plain text stays a string; only images need the list form, where the text goes first and each
  // image is written as a data URL.
  if (images.length === 0) return { role, content };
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

/** Most send text; some send a list of parts, with the thoughts among them. */
function readContent(content: unknown): { text: string; reasoning: string } {
  if (!Array.isArray(content)) return { text: asText(content), reasoning: "" };
  let text = "";
  let reasoning = "";
  // Strings and text parts are joined in order, and the pieces of a thinking part are gathered
  // apart from them. Parts of other types are passed over.
  for (const part of content as (string | { type?: string; text?: unknown; thinking?: unknown } | null)[]) {
    if (typeof part === "string") text += part;
    else if (part?.type === "text") text += asText(part.text);
    else if (part?.type === "thinking" && Array.isArray(part.thinking)) {
      reasoning += part.thinking.map((piece: { text?: unknown } | null) => asText(piece?.text)).join("");
    }
  }
  return { text, reasoning };
}
