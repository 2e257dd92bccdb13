import type { ReplyEvent, ReplyStep } from "../stream/reply";

/** What a protocol makes of one conversation, and of what comes back. */
export interface ProtocolAdapter {
  formRequest(request: ModelRequest): ProviderRequest;
  /** Reads the events of one stream. Some mean something only after others. What it does not know gives nothing. */
  openReader(): (event: unknown) => ReplyEvent[];
  /** A small question with a short answer, which comes at once. */
  formTitleRequest(request: TitleRequest): ProviderRequest;
  readTitle(answer: unknown): string | null;
}

export interface ModelAccess {
  provider: string;
  baseUrl: string;
  apiKey: string;
  modelId: string;
}

export interface ModelRequest extends ModelAccess {
  /** The last one is the question. */
  messages: readonly ModelMessage[];
  systemMessage?: string | undefined;
  thinkingEnabled: boolean;
  tools: readonly ModelToolDefinition[];
  /** What the model has already done to answer this question. */
  steps: readonly (ReplyStep & { results: readonly ModelToolResult[] })[];
}

export interface ModelMessage {
  role: "user" | "assistant";
  content: string;
  reasoning?: string | undefined;
  images: readonly { mediaType: string; /** Base64. */ data: string }[];
}

export interface TitleRequest extends ModelAccess {
  prompt: string;
}

export interface ProviderRequest {
  url: string;
  headers: Record<string, string>;
  body: string;
}

export interface ModelToolDefinition {
  name: string;
  description: string;
  /** A JSON Schema of an object. */
  parameters: object;
}

export interface ModelToolResult {
  toolCallId: string;
  content: string;
  isError?: true;
}
