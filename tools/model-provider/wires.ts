/** The protocols that model providers speak, in their published form: how each is asked and how it answers. */

export interface Model {
  id: string;
  name: string;
}

export interface CatalogPage {
  models: readonly Model[];
  /** Names the page after this one; absent on the last. */
  next?: string;
}

export interface Wire {
  readonly name: "anthropic" | "openai-chat" | "openai-responses" | "google" | "ollama";
  /** Where models are listed and asked. Every other address is a wrong one. */
  readonly catalogPath: RegExp;
  readonly askPath?: RegExp;
  /** Where the next page's name stands in the address. */
  readonly pageParameter?: string;
  formCatalog(page: CatalogPage): object;
  /** A whole answer at once. */
  formAnswer(model: string, text: string): object;
  /** Who answers every request with status 200 writes the real one into the answer. */
  formError(status: number, message: string, isInside?: boolean): { status: number; body: object };
}

const openAiError = (status: number, message: string, isInside = false) => ({
  status,
  body: {
    error: {
      message,
      type: "invalid_request_error",
      param: null,
      code: isInside ? status : status === 401 ? "invalid_api_key" : null,
    },
  },
});

const openAiCatalog = ({ models, next }: CatalogPage) => ({
  object: "list",
  data: models.map(({ id }) => ({ id, object: "model", created: 1_700_000_000, owned_by: "riziro" })),
  ...(next && { has_more: true }),
});

const ANTHROPIC_ERRORS: Record<number, string> = {
  401: "authentication_error",
  429: "rate_limit_error",
  529: "overloaded_error",
};

const anthropic: Wire = {
  name: "anthropic",
  catalogPath: /^(\/anthropic)?\/v1\/models$/,
  askPath: /^(\/anthropic)?\/v1\/messages$/,
  pageParameter: "after_id",
  formCatalog: ({ models, next }) => ({
    data: models.map(({ id, name }) => ({ type: "model", id, display_name: name, created_at: "2026-01-01T00:00:00Z" })),
    has_more: next !== undefined,
    first_id: models[0]?.id ?? null,
    last_id: models.at(-1)?.id ?? null,
  }),
  formAnswer: (model, text) => ({
    id: "msg_1",
    type: "message",
    role: "assistant",
    model,
    content: [{ type: "text", text }],
    stop_reason: "end_turn",
    stop_sequence: null,
    usage: { input_tokens: 1, output_tokens: 1 },
  }),
  formError: (status, message) => ({
    status,
    body: {
      type: "error",
      error: { type: ANTHROPIC_ERRORS[status] ?? (status >= 500 ? "api_error" : "invalid_request_error"), message },
    },
  }),
};

const openAiChat: Wire = {
  name: "openai-chat",
  catalogPath: /^\/v1\/models$/,
  askPath: /^\/v1\/chat\/completions$/,
  formCatalog: openAiCatalog,
  formAnswer: (model, text) => ({
    id: "chatcmpl-1",
    object: "chat.completion",
    created: 1_700_000_000,
    model,
    choices: [{ index: 0, message: { role: "assistant", content: text }, finish_reason: "stop" }],
    usage: { prompt_tokens: 1, completion_tokens: 1, total_tokens: 2 },
  }),
  formError: openAiError,
};

const openAiResponses: Wire = {
  name: "openai-responses",
  catalogPath: /^\/v1\/models$/,
  askPath: /^\/v1\/responses$/,
  formCatalog: openAiCatalog,
  formAnswer: (model, text) => ({
    id: "resp_1",
    object: "response",
    created_at: 1_700_000_000,
    status: "completed",
    model,
    output: [
      {
        id: "msg_1",
        type: "message",
        role: "assistant",
        status: "completed",
        content: [{ type: "output_text", text, annotations: [] }],
      },
    ],
    usage: { input_tokens: 1, output_tokens: 1, total_tokens: 2 },
  }),
  formError: openAiError,
};

const google: Wire = {
  name: "google",
  catalogPath: /^\/v1beta\/models$/,
  askPath: /^\/v1beta\/models\/[^/]+:(generateContent|streamGenerateContent)$/,
  pageParameter: "pageToken",
  formCatalog: ({ models, next }) => ({
    models: models.map(({ id, name }) => ({
      name: `models/${id}`,
      displayName: name,
      supportedGenerationMethods: [/embed/.test(id) ? "embedContent" : "generateContent"],
    })),
    ...(next && { nextPageToken: next }),
  }),
  formAnswer: (model, text) => ({
    candidates: [{ content: { role: "model", parts: [{ text }] }, finishReason: "STOP", index: 0 }],
    modelVersion: model,
    usageMetadata: { promptTokenCount: 1, candidatesTokenCount: 1, totalTokenCount: 2 },
  }),
  // Gemini calls a wrong key a bad request, and names the reason in the details.
  formError: (status, message) => ({
    status: status === 401 ? 400 : status,
    body: {
      error: {
        code: status === 401 ? 400 : status,
        message,
        status: "INVALID_ARGUMENT",
        ...(status === 401 && { details: [{ reason: "API_KEY_INVALID" }] }),
      },
    },
  }),
};

const ollama: Wire = {
  name: "ollama",
  catalogPath: /^\/api\/tags$/,
  formCatalog: ({ models }) => ({
    models: models.map(({ id }) => ({ name: id, model: id, size: 1, modified_at: "2026-01-01T00:00:00Z" })),
  }),
  formAnswer: (model, text) => ({ model, message: { role: "assistant", content: text }, done: true }),
  formError: (status, message) => ({ status, body: { error: message } }),
};

/** The protocol of a request, or undefined when no provider would know the address. */
export function wireOf(method: string, path: string, isAnthropicClient: boolean): Wire | undefined {
  if (method === "POST")
    return [anthropic, openAiChat, openAiResponses, google].find((wire) => wire.askPath?.test(path));
  if (method !== "GET") return undefined;
  // Two protocols list their models under the same path; the client says which one it speaks.
  const lists = [isAnthropicClient ? anthropic : openAiChat, google, ollama];
  return lists.find((wire) => wire.catalogPath.test(path));
}
