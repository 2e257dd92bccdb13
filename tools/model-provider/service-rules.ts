/** What services refuse, each in its own words. */
import type { Wire } from "./wires";

export interface Asked {
  readonly wire: Wire["name"];
  readonly body: Body;
  readonly headers: Readonly<Record<string, string>>;
}

/** Says why the request is refused, or nothing. */
export type Rule = (asked: Asked) => string | undefined;

/**
 * One shape stands for several protocols: `messages` for chat and Anthropic requests, `input` for
 * Responses, `contents` for Gemini. The open index lets rules look for fields that are not
 * declared here.
 */
interface Body {
  model?: string;
  stream?: boolean;
  messages?: Entry[];
  input?: Entry[] | string;
  contents?: { role?: string; parts: Record<string, unknown>[] }[];
  max_tokens?: number;
  max_completion_tokens?: number;
  max_output_tokens?: number;
  temperature?: number;
  thinking?: { type: string; budget_tokens?: number; [field: string]: unknown };
  enable_thinking?: boolean;
  tools?: Record<string, unknown>[];
  generationConfig?: { maxOutputTokens?: number };
  [field: string]: unknown;
}

interface Entry {
  role?: string;
  type?: string;
  id?: string;
  content?: string | Record<string, unknown>[] | null;
  tool_calls?: unknown[];
  [field: string]: unknown;
}

/**
 * Content that is a string, null or absent gives an empty list, so rules about blocks pass over
 * plain text messages.
 */
const partsOf = ({ content }: Entry) => (Array.isArray(content) ? content : []);
/**
 * The order of `fields` decides which name is returned, not the order in the record. A field
 * counts as present even when its value is null or undefined.
 */
const named = (fields: readonly string[], record: object) => fields.find((field) => field in record);

export const refusesFields =
  (...fields: string[]): Rule =>
  ({ body }) => {
    const field = named(fields, body);
    return field && `property '${field}' is unsupported`;
  };

export const refusesInMessages =
  (...fields: string[]): Rule =>
  ({ body: { messages = [] } }) => {
    const place = messages.findIndex((message) => named(fields, message));
    return place < 0 ? undefined : `'messages.${place}': property '${named(fields, messages[place]!)}' is unsupported`;
  };

export const allows =
  (fields: string): Rule =>
  ({ body }) => {
    // Only the top level of the body is checked, and the first unlisted key in the body's own
    // order is reported.
    const other = Object.keys(body).find((field) => !fields.split(" ").includes(field));
    return other && `Extra inputs are not permitted: ${other}`;
  };

/**
 * Searching the serialized body finds a picture at any depth, also inside a tool's result. Text
 * that merely quotes such a type does not match, because its quotation marks are escaped there.
 */
export const noPictures =
  (words: string): Rule =>
  ({ body }) =>
    /"type":"(image|image_url|input_image)"/.test(JSON.stringify(body)) ? words : undefined;

const OPENAI_FIELDS =
  "model messages stream stream_options store tools tool_choice max_completion_tokens reasoning_effort response_format prompt_cache_key prompt_cache_retention parallel_tool_calls service_tier verbosity";
const OPENAI_MESSAGE_FIELDS = ["role", "content", "name", "tool_calls", "tool_call_id", "refusal"];

/** OpenAI's models that think. */
export const openAiModel: Rule = (asked) => {
  const { max_tokens: limit, temperature = 1, messages = [] } = asked.body;
  if (limit) {
    return "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead.";
  }
  if (temperature !== 1) {
    return `Unsupported value: 'temperature' does not support ${temperature} with this model. Only the default (1) value is supported.`;
  }
  const strange = messages.flatMap(Object.keys).find((field) => !OPENAI_MESSAGE_FIELDS.includes(field));
  return strange ? `Unknown parameter: 'messages[0].${strange}'.` : allows(OPENAI_FIELDS)(asked);
};

/** A model that thinks first has said nothing yet when a short limit is reached. */
export const earlyEnd: Rule = ({ body: { max_completion_tokens: limit = Infinity } }) => {
  // Without a limit the default of Infinity passes. A limit of 63 is refused, 64 is not.
  return limit < 64
    ? "Could not finish the message because max_tokens or model output limit was reached. Please try again with higher max_tokens."
    : undefined;
};

export const responsesItems: Rule = ({ body: { input, max_output_tokens: limit = 16, temperature } }) => {
  if (limit < 16) return "Invalid 'max_output_tokens': integer below minimum value. Expected a value >= 16.";
  if (temperature !== undefined) return "Unsupported parameter: 'temperature' is not supported with this model.";
  const items = typeof input === "string" ? [] : (input ?? []);
  const lonely = items.find(({ type, id }, place) => {
    // The stretch searched for reasoning starts at the last user message or tool output before the
    // call. In user, reasoning, call, output, call, the first call finds its reasoning, but the
    // second is searched from the output on and is refused if it has an id.
    const begin = items.findLastIndex(
      (item, at) => at < place && (item.role === "user" || /output$/.test(item.type ?? "")),
    );
    // A call sent without an id passes. One reasoning item serves several calls in a row, since
    // the search reaches back over earlier calls.
    return type === "function_call" && id && !items.slice(begin, place).some((item) => item.type === "reasoning");
  });
  return lonely && `Item '${lonely.id}' of type 'function_call' was provided without its required 'reasoning' item.`;
};

export const responsesRelay: Rule = ({ body: { input } }) => {
  const known = /^(message|reasoning|function_call|function_call_output)$/;
  const items = typeof input === "string" ? [] : (input ?? []);
  // An item without a type counts as a message, so a plain role and content pair passes.
  const strange = items.find(({ type = "message" }) => !known.test(type));
  return strange && `Invalid value: '${strange.type}'. Supported values are: 'message', 'function_call', 'reasoning'.`;
};

/** Models that go on thinking between their calls. Some think unless they are told not to. */
export const thoughtsWithCalls =
  (words: string, thinksUntold = false): Rule =>
  ({ wire, body: { messages = [], thinking } }) => {
    // An explicit "disabled" wins over `thinksUntold`. With no `thinking` in the body, the check
    // goes on only when `thinksUntold` is true.
    if (thinking?.type === "disabled" || !(thinking || thinksUntold)) return undefined;
    const place = messages.findIndex((message) => {
      // In OpenAI's chat protocol the thought is a field of the message, and even an empty string
      // satisfies the check; elsewhere it has to be a block in the same message as the `tool_use`
      // block.
      if (wire === "openai-chat") return message.tool_calls && message["reasoning_content"] === undefined;
      const types = partsOf(message).map(({ type }) => type);
      return types.includes("tool_use") && !types.includes("thinking");
    });
    return place < 0 ? undefined : words.replace("{place}", String(place));
  };

/** Of tool calls, wherever they stand. */
export const callIds =
  (form: RegExp, words: string): Rule =>
  ({ body: { messages = [] } }) => {
    // Ids are gathered from the calls and results of both protocols. Parts that are neither give
    // undefined, which the string check below passes over.
    const ids = messages.flatMap((message) => [
      message["tool_call_id"],
      ...((message.tool_calls ?? []) as { id?: unknown }[]).map(({ id }) => id),
      ...partsOf(message).flatMap((part) => (part["type"] === "tool_use" ? part["id"] : part["tool_use_id"])),
    ]);
    // `form` must not carry the `g` flag, since `test` would then start on the next id where the
    // last match ended.
    const odd = ids.find((id) => typeof id === "string" && !form.test(id));
    return odd === undefined ? undefined : `${words} (${String(odd)})`;
  };

/** Anthropic takes back only thoughts that its own models have signed. */
export const ownThoughts: Rule = ({ body: { messages = [] } }) => {
  // A missing signature becomes the text "undefined", fails the pattern and is refused like a
  // foreign one.
  const place = messages.findIndex((message) =>
    partsOf(message).some(({ type, signature }) => type === "thinking" && !/^signed-claude/.test(String(signature))),
  );
  return place < 0 ? undefined : `messages.${place}.content.0: Invalid \`signature\` in \`thinking\` block`;
};

/** The open models of Qwen think unless they are told not to. */
export const thinksOnlyInStreams: Rule = ({ body }) =>
  !body.stream && body.enable_thinking !== false
    ? "parameter.enable_thinking must be set to false for non-streaming calls"
    : undefined;

/** A server of one's own, whose window holds question and answer. */
export const window32k: Rule = ({ body }) => {
  const limit = body.max_tokens ?? body.max_completion_tokens ?? 0;
  // Tokens are estimated at four characters each over the serialized messages, field names and
  // quotes included. 40,000 characters make 10,000 tokens, so a limit of 22,768 just fits and
  // 22,769 is refused.
  const asked = Math.ceil(JSON.stringify(body.messages).length / 4);
  return asked + limit > 32_768
    ? `This model's maximum context length is 32768 tokens. However, you requested ${asked + limit} tokens (${asked} in the messages, ${limit} in the completion).`
    : undefined;
};

export const geminiContent: Rule = ({ body: { contents = [] } }) => {
  const parts = contents.flatMap((content) => content.parts);
  // Each content is checked by itself, because an empty one leaves no trace in the flattened
  // `parts`.
  if (contents.some((content) => content.parts.length === 0)) return "contents.parts must not be empty.";
  return parts.some((part) => part["functionCall"] && !part["thoughtSignature"])
    ? "Function call is missing a thought_signature in functionCall parts."
    : undefined;
};

const isBlank = (text: unknown) => typeof text === "string" && text.trim() === "";

/** What all who speak Anthropic's protocol have in common. */
export const anthropicContent: Rule = ({ wire, body }) => {
  // A service can have addresses for two protocols but one list of rules, as DeepSeek does, so
  // this rule has to step aside for the other protocol.
  if (wire !== "anthropic") return undefined;
  const { messages = [], max_tokens: limit, thinking, temperature } = body;
  if (!limit) return "max_tokens: Field required";
  if (limit > 131_072) return `max_tokens: ${limit} > 131072, which is the maximum allowed number of output tokens`;
  if (thinking?.budget_tokens && thinking.budget_tokens >= limit) {
    return "`max_tokens` must be greater than `thinking.budget_tokens`.";
  }
  // Judged by the start of the model's name, so other makers' models reached in this protocol keep
  // `temperature` and an enabled `thinking`.
  if (/^claude/.test(body.model!)) {
    if (thinking?.type === "enabled") return '"thinking.type.enabled" is not supported for this model.';
    if (temperature !== undefined) return "`temperature` is deprecated for this model.";
  }
  // Blank strings and empty lists are refused, while null passes. System messages are exempt.
  const empty = messages.findIndex(
    ({ role, content }) => role !== "system" && (isBlank(content) || content?.length === 0),
  );
  if (empty >= 0) return `messages.${empty}: all messages must have non-empty content`;
  return messages.flatMap(partsOf).some(({ type, text }) => type === "text" && isBlank(text))
    ? "messages: text content blocks must contain non-whitespace text"
    : undefined;
};

const RELAYED_BETAS = /^(claude-code-20250219|interleaved-thinking-2025-05-14|effort-2025-11-24)$/;

/** Relays know the protocol as it was published, and nothing of what its maker tries out. */
export const anthropicRelay: Rule = ({ body: { messages = [], thinking = {}, tools = [] }, headers }) => {
  const place = messages.findIndex(({ role }) => role === "system");
  if (place >= 0) return `messages.${place}.role: Input should be 'user' or 'assistant'`;
  if ("block_binding" in thinking) return "thinking.adaptive.block_binding: Extra inputs are not permitted";
  // All tools are merged into one object, so a field on any single tool is found; with no tools
  // the object is empty.
  const extra = named(["eager_input_streaming", "strict", "defer_loading"], Object.assign({}, ...tools) as object);
  if (extra) return `tools.0.custom.${extra}: Extra inputs are not permitted`;
  // The header may list several flags divided by commas, with spaces around them. Each must match
  // RELAYED_BETAS whole; a request without the header passes.
  const beta = headers["anthropic-beta"]?.split(",").find((name) => !RELAYED_BETAS.test(name.trim()));
  return beta && `invalid beta flag: ${beta}`;
};
