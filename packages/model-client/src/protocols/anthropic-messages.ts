/*
 * Speaks the Anthropic Messages protocol for a model client, from the request to the events of the
 * reply. A conversation and the tool steps taken since are formed into messages, joined with the
 * limits and thinking settings that fit the model, and posted with the key in the headers. The
 * reply is read event by event by a reader that remembers which block is open, so each stream
 * needs its own reader and its events in their order. Titles take a shorter way: a small request
 * without a stream, and one answer read as a whole.
 */
import { asText } from "@riziro/shared";
import { anthropicRequestHeaders, resolveMessagesEndpoint } from "@riziro/shared/providers";
import { builtinModelLimits } from "@riziro/shared/models";
import { resolveAnthropicThinkingPolicy } from "@riziro/shared/reasoning";
import { version } from "../../../../package.json";
import type { EndReason, ReplyEvent } from "../stream/reply";
import type { ModelAccess, ModelMessage, ModelRequest, ProtocolAdapter } from "./adapter";
import { withCacheMark, type FormedMessage } from "./cache-mark";

/**
 * The events are cast to this shape and not checked, so each field is unknown and may be missing.
 * They are compared or passed through asText before use.
 */
interface MessageEvent {
  type?: unknown;
  content_block?: { type?: unknown; id?: unknown; name?: unknown; text?: unknown } | null;
  delta?: {
    type?: unknown;
    text?: unknown;
    thinking?: unknown;
    signature?: unknown;
    partial_json?: unknown;
    stop_reason?: unknown;
  } | null;
}

interface Answer {
  content?: ({ type?: unknown; text?: unknown; thinking?: unknown } | null)[];
}

/**
 * A reason that is not listed here is reported as "broken".
 */
const endReasons: Readonly<Record<string, EndReason>> = {
  end_turn: "complete",
  tool_use: "complete",
  stop_sequence: "complete",
  max_tokens: "length",
  model_context_window_exceeded: "length",
  refusal: "filter",
};

/**
 * In tokens. The manual mode asks for twice this as the whole limit, so that half is left for the
 * answer.
 */
const THINKING_BUDGET = 16_384;
const LONGEST_ANSWER = 32_000;

export const anthropicMessages: ProtocolAdapter = {
  // The steps come after the messages, because they are what the model did about the last
  // question. max_tokens comes from thinkingOf, together with the thinking settings it has to fit.
  formRequest: (request) =>
    post(request, {
      model: request.modelId,
      ...thinkingOf(request),
      messages: withCacheMark([
        ...request.messages.map(formMessage),
        ...request.steps.flatMap((step) => formStep(step, request)),
      ]),
      stream: true,
      ...(request.systemMessage && { system: request.systemMessage }),
      ...(request.tools.length > 0 && {
        tools: request.tools.map(({ name, description, parameters }) => ({
          name,
          description,
          input_schema: parameters,
        })),
      }),
    }),

  openReader() {
    // Deltas and stops do not say what kind of block they belong to, so the kind is kept from the
    // start of the block.
    let openBlock: unknown;
    return (event) => {
      const { type, content_block: block, delta } = event as MessageEvent;
      switch (type) {
        case "content_block_start":
          openBlock = block?.type;
          if (openBlock === "thinking") return [{ type: "reasoning-start" }];
          if (openBlock === "tool_use")
            return [{ type: "tool-start", id: asText(block?.id), name: asText(block?.name) }];
          // A text block may bring its first words with its start. Blocks of other kinds without
          // text give no event.
          return say("text", block?.text);
        case "content_block_stop": {
          // Read before it is cleared. Only the end of thoughts is reported; text and tool blocks
          // end without an event.
          const wasThinking = openBlock === "thinking";
          openBlock = undefined;
          return wasThinking ? [{ type: "reasoning-stop" }] : [];
        }
        case "content_block_delta":
          if (delta?.type === "thinking_delta") return say("reasoning", delta.thinking);
          if (delta?.type === "signature_delta") {
            return [{ type: "reasoning-signature", signature: asText(delta.signature) }];
          }
          if (delta?.type === "input_json_delta") {
            // The provider's own tools stream their input the same way, and are no calls of ours.
            return openBlock === "tool_use" ? [{ type: "tool-arguments", delta: asText(delta.partial_json) }] : [];
          }
          // Deltas of any other type count as text if they carry some, and otherwise give nothing.
          return say("text", delta?.text);
        case "message_delta": {
          // Such an event may come without a stop reason, and then the reply has not ended.
          const reason = asText(delta?.stop_reason);
          return reason ? [{ type: "end", reason: endReasons[reason] ?? "broken" }] : [];
        }
        case "message_stop":
          return [{ type: "closed" }];
        default:
          return [];
      }
    };
  },

  // Thinking is switched off in words only where the policy asks for that. Elsewhere the field is
  // left out, and nothing is said about thinking.
  formTitleRequest(request) {
    const { provider, modelId, prompt } = request;
    const { disableStrategy } = resolveAnthropicThinkingPolicy(provider, modelId);
    return post(request, {
      model: modelId,
      max_tokens: 128,
      messages: [{ role: "user", content: prompt }],
      stream: false,
      ...(disableStrategy === "explicit-disabled" && { thinking: { type: "disabled" } }),
    });
  },

  // The first text block decides, even when it is empty: then there is no title. Only without such
  // a block is the last line of the thoughts taken, less its list dash: "Two ideas:\n- Trip plan"
  // gives "Trip plan".
  readTitle(answer) {
    const { content } = answer as Answer;
    if (!Array.isArray(content)) return null;
    const text = content.find((block) => block?.type === "text");
    if (text) return asText(text.text) || null;
    const thoughts = asText(content.find((block) => block?.type === "thinking")?.thinking);
    const lastLine = thoughts.trim().split("\n").at(-1) ?? "";
    return lastLine.trim().replace(/^- /, "") || null;
  },
};

/**
 * Empty deltas give no event, so readers of the events never see a text or reasoning part without
 * words.
 */
const say = (type: "text" | "reasoning", delta: unknown): ReplyEvent[] =>
  asText(delta) ? [{ type, delta: asText(delta) }] : [];

function post({ provider, baseUrl, apiKey }: ModelAccess, body: object) {
  return {
    url: resolveMessagesEndpoint(baseUrl),
    headers: anthropicRequestHeaders(provider, apiKey, version),
    body: JSON.stringify(body),
  };
}

/** The limit of the reply holds its thoughts too. */
function thinkingOf({ provider, modelId, thinkingEnabled }: ModelRequest): object {
  const { mode } = resolveAnthropicThinkingPolicy(provider, modelId);
  // A model without known limits is taken to write up to 32,000 tokens. For the others their own
  // limit caps what is asked below.
  const { outputLimit = LONGEST_ANSWER } = builtinModelLimits(modelId) ?? {};
  // These think whatever they are told.
  const limit = (tokens: number) => ({
    max_tokens: provider === "minimax" ? outputLimit : Math.min(tokens, outputLimit),
  });
  // Without thinking at most 8192 tokens are asked for. Only the effort-based mode is told
  // outright not to think; the others just get no thinking field.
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
    // The budget must stay below max_tokens, or the service refuses the request. With an output
    // limit of 8192 the request has max_tokens 8192 and a budget of 4096; with 32,000 it has
    // 32,000 and 16,000.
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
 * Without pictures the content stays a plain string. With them it becomes a list of blocks, the
 * pictures before the words.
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

/**
 * One step becomes two messages: what the assistant thought, said and called, then the results as
 * the user's. The protocol wants each result right after its call, with the same id, so the pair
 * may not be split or turned round.
 */
function formStep(step: ModelRequest["steps"][number], { thinkingEnabled }: ModelRequest): FormedMessage[] {
  const { content, reasoning, thinkingBlocks, toolCalls, results } = step;
  // Blocks kept from the stream are preferred, as they can carry the signature of the thoughts.
  // Plain reasoning is the fallback and has none. Either is sent only while thinking is enabled.
  const thoughts = thinkingBlocks.length > 0 ? thinkingBlocks : reasoning ? [{ thinking: reasoning }] : [];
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
