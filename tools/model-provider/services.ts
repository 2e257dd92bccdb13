/**
 * The services that channels lead to, as they really are: what each refuses that its protocol would allow, by its
 * documents and by what people report, and where its answers are odd. The provider is reached as one of them when it is
 * the person's proxy and the channel's address begins with "http:".
 */
import {
  allows,
  anthropicContent,
  anthropicRelay,
  callIds,
  earlyEnd,
  geminiContent,
  noPictures,
  openAiModel,
  ownThoughts,
  refusesFields,
  refusesInMessages,
  responsesItems,
  responsesRelay,
  thoughtsWithCalls,
  thinksOnlyInStreams,
  window32k,
  type Rule,
} from "./service-rules";

export interface Service {
  /** What a channel names as its provider. */
  readonly provider: string;
  /** The root of its protocol, with the version. */
  readonly baseUrl: string;
  /** Where agents ask it in Anthropic's protocol, if not there. */
  readonly agentBaseUrl?: string;
  readonly model: string;
  readonly rules: readonly Rule[];
  readonly habits?: Habits;
}

/** How its answers differ from the published form. */
export interface Habits {
  /** Where thoughts stand in a piece of an answer in OpenAI's protocol; in Anthropic's they may lack a signature. */
  readonly thoughts?: "reasoning" | "parts" | "hidden" | "unsigned";
  /** A call's id is made of the tool's name, and comes again with the next one. */
  readonly namesCalls?: true;
  /** The service says that it is still there before it answers. */
  readonly greeting?: string;
  /** A refusal comes with status 200, and what it is stands inside. */
  readonly refusesWith200?: true;
  /** A short answer ends before its first word. */
  readonly thinksFirst?: true;
}

const CLAUDE = "claude-sonnet-5-5";
const GLM = "glm-5.2";

const plainIds = callIds(/^[\w-]{1,64}$/, "tool_use.id: String should match pattern '^[a-zA-Z0-9_-]+$'");
const shortIds = callIds(
  /^.{1,40}$/,
  "Invalid 'tool_calls[0].id': string too long. Expected a string with maximum length 40",
);
const kimiThoughts = thoughtsWithCalls(
  "thinking is enabled but reasoning_content is missing in assistant tool call message at index {place}",
);
const claude = [anthropicContent, plainIds, ownThoughts];
const kimi = { thoughts: "unsigned", namesCalls: true } as const;

export const services: readonly Service[] = [
  { provider: "anthropic", baseUrl: "http://api.anthropic.com/v1", model: CLAUDE, rules: claude },
  {
    provider: "anthropic-compatible",
    baseUrl: "http://relay.example/v1",
    model: CLAUDE,
    rules: [...claude, anthropicRelay],
  },
  // Through a relay people reach every maker's models with the same protocol.
  ...["gpt-6-sol", "gemini-4-argon"].map((model) => ({
    provider: "anthropic-compatible",
    baseUrl: `http://${model}.relay.example/v1`,
    model,
    rules: [anthropicContent, plainIds, anthropicRelay],
  })),
  {
    provider: "openai",
    baseUrl: "http://api.openai.com/v1",
    model: "gpt-6-sol",
    rules: [openAiModel, shortIds, earlyEnd],
    habits: { thoughts: "hidden" },
  },
  {
    provider: "openai-responses",
    baseUrl: "http://responses.openai.com/v1",
    model: "gpt-6-sol",
    rules: [responsesItems],
  },
  {
    provider: "openai-responses",
    baseUrl: "http://gateway.example/v1",
    model: "gpt-6-sol",
    rules: [responsesItems, responsesRelay],
  },
  {
    provider: "deepseek",
    baseUrl: "http://api.deepseek.com",
    agentBaseUrl: "http://api.deepseek.com/anthropic",
    model: "deepseek-v4-pro",
    rules: [
      noPictures("unknown variant `image_url`, expected `text`"),
      thoughtsWithCalls("The `content[].thinking` in the thinking mode must be passed back to the API.", true),
      anthropicContent,
    ],
  },
  {
    provider: "google",
    baseUrl: "http://generativelanguage.googleapis.com",
    model: "gemini-4-argon",
    rules: [geminiContent],
    habits: { thinksFirst: true },
  },
  {
    provider: "kimi-api",
    baseUrl: "http://api.moonshot.cn/anthropic/v1",
    model: "kimi-k3",
    rules: [anthropicContent, kimiThoughts],
    habits: kimi,
  },
  {
    provider: "kimi-coding",
    baseUrl: "http://api.kimi.com/coding/v1",
    model: "kimi-for-coding",
    rules: [anthropicContent, kimiThoughts],
    habits: kimi,
  },
  {
    provider: "zhipu",
    baseUrl: "http://open.bigmodel.cn/api/paas/v4",
    model: GLM,
    rules: [noPictures("API 调用参数有误，请检查文档。"), refusesFields("max_completion_tokens", "store")],
    habits: { refusesWith200: true },
  },
  {
    provider: "zhipu-coding",
    baseUrl: "http://open.bigmodel.cn/api/anthropic/v1",
    model: GLM,
    rules: [anthropicContent],
  },
  {
    provider: "ark-coding-plan",
    baseUrl: "http://ark.cn-beijing.volces.com/api/coding/v1",
    model: GLM,
    rules: [anthropicContent],
  },
  {
    provider: "minimax",
    baseUrl: "http://api.minimaxi.com/anthropic/v1",
    model: "MiniMax-M3",
    rules: [anthropicContent],
    habits: { refusesWith200: true },
  },
  { provider: "doubao", baseUrl: "http://ark.cn-beijing.volces.com/api/v3", model: "doubao-seed-2-0-pro", rules: [] },
  {
    provider: "qwen",
    baseUrl: "http://dashscope.aliyuncs.com/compatible-mode/v1",
    model: "qwen3-32b",
    rules: [thinksOnlyInStreams, noPictures("<400> InternalError.Algo.InvalidParameter: The image input is invalid")],
  },
  {
    provider: "qwen-anthropic",
    baseUrl: "http://dashscope.aliyuncs.com/apps/anthropic/v1",
    model: "qwen3.8-max",
    rules: [anthropicContent],
  },
  {
    provider: "xiaomi",
    baseUrl: "http://api.xiaomimimo.com/anthropic/v1",
    model: "mimo-v2.6-pro",
    rules: [anthropicContent, plainIds, kimiThoughts],
    habits: { thoughts: "unsigned" },
  },
  { provider: "xai", baseUrl: "http://api.x.ai/v1", model: "grok-4.6", rules: [] },
  {
    provider: "local",
    baseUrl: "http://gpu.example:8000/v1",
    model: "team-model",
    rules: [window32k, noPictures("At most 0 image(s) may be provided in one prompt.")],
  },
  {
    provider: "custom",
    baseUrl: "http://openrouter.ai/api/v1",
    model: "anthropic/claude-sonnet-5.5",
    rules: [],
    habits: { thoughts: "reasoning", greeting: ": OPENROUTER PROCESSING\n\n", refusesWith200: true },
  },
  {
    provider: "custom",
    baseUrl: "http://api.groq.com/openai/v1",
    model: "openai/gpt-oss-120b",
    rules: [
      refusesInMessages("reasoning_content"),
      refusesFields("thinking", "enable_thinking", "store"),
      noPictures("messages[0].content must be a string"),
    ],
    habits: { thoughts: "reasoning" },
  },
  {
    provider: "custom",
    baseUrl: "http://api.mistral.ai/v1",
    model: "mistral-large-latest",
    rules: [
      refusesInMessages("reasoning_content", "reasoning"),
      callIds(/^[a-zA-Z0-9]{9}$/, "Tool call id must be a-z, A-Z, 0-9, with a length of 9."),
      allows(
        "model messages stream tools tool_choice max_tokens temperature top_p random_seed response_format prompt_mode reasoning_effort parallel_tool_calls stop metadata prompt_cache_key",
      ),
    ],
    habits: { thoughts: "parts" },
  },
];

/** The service at an address, and the request's path as the protocol writes it. */
export function serviceAt({ host, pathname }: URL): { service: Service; path: string } | undefined {
  const here = services.flatMap((service) =>
    [service.baseUrl, service.agentBaseUrl ?? service.baseUrl].map((root) => ({ service, root: new URL(root) })),
  );
  const fitting = here
    .filter(({ root }) => root.host === host && pathname.startsWith(root.pathname.replace(/\/(v\d+)?$/, "")))
    .sort((one, other) => other.root.pathname.length - one.root.pathname.length)[0];
  if (!fitting) return undefined;
  const rest = pathname.slice(fitting.root.pathname.replace(/\/(v\d+)?$/, "").length);
  return {
    service: fitting.service,
    path: rest.replace(/^(\/v\d+(?:beta)?)?(?=\/)/, (version) => (/beta/.test(version) ? version : "/v1")),
  };
}
