import type { ModelCatalog } from "./catalog";
import type { ReplyEvent, ReplyStep } from "../stream/reply";

/** One of the protocols in which models are asked: what it makes of a question, and of what comes back. */
export interface ProtocolAdapter {
  /** What goes on a conversation; the reply comes as a stream. */
  formRequest(request: ModelRequest): FormedRequest;
  /** Reads the events of one stream. Some mean something only after others. What it does not know gives nothing. */
  openReader(): (event: unknown) => ReplyEvent[];
  /** A small question with a short answer, which comes at once. */
  formQuestion(question: ShortQuestion): FormedRequest;
  /** The words of such an answer. Empty when it has none. */
  readAnswer(answer: unknown): string;
  /** The key in its place. */
  withKey(url: string, access: Pick<ModelAccess, "provider" | "apiKey">): Omit<ProviderRequest, "body">;
  /** Where the team account's service takes Chat's questions; "root" leaves them the path of their protocol. */
  accountPath: "messages" | "chat" | "root";
  /** With what begins, in the address of a request, that which is the same at every service. */
  ownPath: RegExp;

  /** The smallest question that proves that a model answers, without a word that a service might refuse. */
  formTest(model: ModelAccess): FormedRequest;
  isAnswer(answer: Readonly<Record<string, unknown>>): boolean;
  catalog: ModelCatalog;
  refusals: Refusals;

  /** The two are asked of all protocols at once: who reads on the line to a service does not know what is spoken. */
  pictures: Pictures;
  /** For a protocol in which a failure has another place than "error". */
  hasFailed?(said: Readonly<Record<string, unknown>>): boolean;
}

interface Pictures {
  /** Only a request with it can have one, perhaps with a space behind its colon. */
  sign: string;
  /** What stands in a request for these words instead of a picture; undefined for a part that is none. */
  replace(part: Readonly<Record<string, unknown>>, words: string): object | undefined;
}

/** What people are told when a service refuses a test, or its list of models. */
interface Refusals {
  /** In a test the service's own words about the key are told too. */
  explainsKey?: true;
  /** Where the address is named that was asked: it may be the mistake. */
  nameAddress: readonly ("catalog" | "test")[];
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
  system?: string | undefined;
  thinkingEnabled: boolean;
  /** The protocol's usual limit where nothing is said. */
  maxTokens?: number | undefined;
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

export interface ShortQuestion extends ModelAccess {
  user: string;
  system?: string | undefined;
  /** Enough for a title where nothing is said. */
  maxTokens?: number | undefined;
  temperature?: number | undefined;
  /** Only where the protocol can ask for it. */
  wantsJson?: boolean | undefined;
  /** For services that refuse words about thinking, or answer only in streams. */
  isPlain?: boolean | undefined;
}

/** Without the key. */
export interface FormedRequest {
  url: string;
  body: object;
}

interface ProviderRequest {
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

/** What is sent. */
export const withAccess = (
  { adapter, ...access }: { adapter: ProtocolAdapter } & Pick<ModelAccess, "provider" | "apiKey">,
  { url, body }: FormedRequest,
): ProviderRequest => ({ ...adapter.withKey(url, access), body: JSON.stringify(body) });

/** What a title may have. In a plain question nobody has told the model not to think, and its thoughts count too. */
export const titleLimit = ({ isPlain }: ShortQuestion, usual = 128): number => (isPlain ? 512 : usual);
