/*
 * Speaks the Responses protocol in both directions. Conversations and title requests are formed as
 * bodies and pass through one helper that adds address and headers and serialises them. On the way
 * back, stream events become reply events, and a whole answer becomes a title. Reading keeps no
 * state: pieces of a tool call carry an index or an id, and whoever gathers them must join them by
 * it.
 */
import { asText } from "@riziro/shared";
import { openAiRequestHeaders, resolveResponsesUrl } from "@riziro/shared/providers";
import { hasThinkingSwitch, lowestEffortWireValue, resolveReasoningProfile } from "@riziro/shared/reasoning";
import type { EndReason, ReplyEvent } from "../stream/reply";
import type { ModelAccess, ModelMessage, ModelRequest, ProtocolAdapter } from "./adapter";

/**
 * The fields of several event types in one shape. It is asserted by a cast and not checked, so the
 * unknown values go through asText before use.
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

/**
 * The text may stand ready in output_text or be spread over the parts of output, whose items and
 * parts may be null.
 */
interface Answer {
  output_text?: unknown;
  output?: ({ content?: ({ text?: unknown } | null)[] } | null)[];
}

/**
 * Only these two reasons have a meaning of their own here; readEvent turns one that is not listed
 * into "broken".
 */
const endReasons: Readonly<Record<string, EndReason>> = { max_output_tokens: "length", content_filter: "filter" };

export const openAiResponses: ProtocolAdapter = {
  formRequest(request) {
    const { provider, modelId, thinkingEnabled, tools } = request;
    // Effort is sent only when thinking is wanted and the model can switch it; otherwise the field
    // is absent and the service's default holds.
    const thinks = thinkingEnabled && hasThinkingSwitch({ protocol: "openai-responses", provider }, modelId);
    return post(request, {
      model: modelId,
      input: inputOf(request),
      stream: true,
      ...(tools.length > 0 && { tools: tools.map((definition) => ({ type: "function", ...definition })) }),
      ...(thinks && { reasoning: { effort: "medium" } }),
    });
  },

  // One stateless function serves all streams, so readers cannot mix up each other's calls.
  openReader: () => (event) => readEvent(event as ResponseEvent),

  formTitleRequest(request) {
    const { modelId, prompt } = request;
    const profile = resolveReasoningProfile({ modelId, transport: "openai-responses" });
    // The profile's value for "off" wins, and the lowest effort stands in where there is none. A
    // model without a profile gets no reasoning field.
    const effort =
      profile &&
      (profile.encodings["openai-responses"]?.effortMap.off ?? lowestEffortWireValue(profile, "openai-responses"));
    // Not streamed, because readTitle takes the answer as one object.
    return post(request, {
      model: modelId,
      input: [{ role: "user", content: prompt }],
      max_output_tokens: 50,
      stream: false,
      ...(effort && { reasoning: { effort } }),
    });
  },

  // Blank output_text counts as missing. Then the parts are joined without a separator: items with
  // the texts "A" and "B" give "AB", a null item adds nothing, and no text at all gives null.
  readTitle(answer) {
    const { output_text: text, output } = answer as Answer;
    if (asText(text).trim()) return asText(text).trim();
    const parts = Array.isArray(output) ? output.flatMap((item) => item?.content ?? []) : [];
    return parts.map((part) => asText(part?.text)).join("") || null;
  },
};

/**
 * Turns one event into none, one or several reply events. Types that are not named here give an
 * empty list, so new ones do no harm to a running reply.
 */
function readEvent(event: ResponseEvent): ReplyEvent[] {
  const { type, delta, item, response, output_index: index } = event;
  switch (type) {
    case "response.output_text.delta":
    case "response.refusal.delta":
      return asText(delta) ? [{ type: "text", delta: asText(delta) }] : [];
    case "response.reasoning_summary_text.delta":
    case "response.reasoning_text.delta":
      return asText(delta) ? [{ type: "reasoning", delta: asText(delta) }] : [];
    case "response.reasoning_summary_part.done":
      // Summary parts come without a break between them, so a blank line is put after each.
      return [{ type: "reasoning", delta: "\n\n" }];
    case "response.output_item.added":
    // Both events lead here, so a call can be announced twice, the second time usually with its
    // whole arguments. Whoever gathers must take a second tool-start with the same id for the same
    // call.
    case "response.output_item.done": {
      if (item?.type !== "function_call") return [];
      // The call_id comes first because inputOf sends it back with the call and its result; the
      // item's own id is only a substitute.
      const id = asText(item.call_id) || asText(item.id);
      const whole = asText(item.arguments);
      return [
        { type: "tool-start", id, name: asText(item.name) || "function", index },
        ...(whole ? [{ type: "tool-arguments" as const, id, whole }] : []),
      ];
    }
    case "response.function_call_arguments.delta":
      // These events are matched by index alone, which the earlier tool-start has tied to an id.
      return [{ type: "tool-arguments", index, delta: asText(delta) }];
    case "response.function_call_arguments.done":
      // The whole replaces nothing when it is empty: no event is given then, and the deltas stand.
      return asText(event.arguments) ? [{ type: "tool-arguments", index, whole: asText(event.arguments) }] : [];
    case "response.completed":
      return [{ type: "end", reason: "complete" }, { type: "closed" }];
    case "response.incomplete": {
      // "max_output_tokens" ends as "length"; a missing reason ends as "broken", so that a cut
      // reply does not pass for a complete one.
      const reason = endReasons[asText(response?.incomplete_details?.reason)] ?? "broken";
      return [{ type: "end", reason }, { type: "closed" }];
    }
    default:
      return [];
  }
}

function post({ provider, baseUrl, apiKey }: ModelAccess, body: object) {
  return {
    url: resolveResponsesUrl(baseUrl),
    headers: openAiRequestHeaders(provider, apiKey),
    body: JSON.stringify(body),
  };
}

/**
 * The order matters: system message, history, then for each step its text, its calls and their
 * results, which refer to the calls by call_id. Empty messages are dropped unless they are the
 * user's, which may hold nothing but pictures.
 */
function inputOf({ systemMessage, messages, steps }: ModelRequest): object[] {
  return [
    ...(systemMessage ? [{ role: "system", content: systemMessage }] : []),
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
 * A bare string without pictures, else a list of parts; the picture's address is a plain string
 * here and not an object.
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
