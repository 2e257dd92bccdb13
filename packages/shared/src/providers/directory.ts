import type { ProtocolName } from "../protocols/table";

/** What a person sees of a provider when they add a channel, and what is filled in for them. */
interface ProviderDescription {
  readonly label: string;
  /** What sentences about a failure call it, where they name it at all. */
  readonly shortName?: string;
  readonly group: keyof typeof PROVIDER_GROUPS;
  /** What it speaks unless the address says something else. */
  readonly protocol: ProtocolName;
  /** What it speaks in Chat, where that is another one. */
  readonly chatProtocol?: ProtocolName;
  /** Where Chat's requests go until the person types another address; empty where only they can know it. */
  readonly baseUrl: string;
  /** The root of the provider's Anthropic protocol, which agents use. */
  readonly agentBaseUrl?: string;
  /** Agents use the address that the person typed: what stands there usually speaks both protocols. */
  readonly agentsShareBaseUrl?: boolean;
  /** Where the provider lists its models, if not beside the requests of Chat. */
  readonly modelListUrl?: string;
  /** Where a key is made. */
  readonly keyPage?: string;
  /** The channel works without a key. */
  readonly keyOptional?: boolean;
  /** The provider's consoles hand out a key together with whom it belongs to. */
  readonly keyNamesOwner?: true;
  /** In Anthropic's protocol it takes the key only as "Authorization", and not also in the protocol's own header. */
  readonly bearerOnly?: true;
  /** A subscription for programmers: it asks who is calling. */
  readonly asksWhoCalls?: true;
  /** The login of a subscription opens it: in the place of a key, or where the person has chosen that. */
  readonly login?: "always" | "chosen";
  /** The person chooses in which of OpenAI's protocols it is asked. */
  readonly hasApiChoice?: true;
  /** The provider's subscription can answer sooner, and is used up sooner by that. */
  readonly hasFastMode?: true;
  /** Agents use it only once the person has switched that on. */
  readonly isExperiment?: true;
  /** In Chat its models think as they like: a word about it would be refused, or change nothing. */
  readonly thinksUnasked?: true;
  /** On the person's own machine: it costs nothing, and a model may first have to be loaded. */
  readonly isAtHome?: true;
  /** Whether Claude answers there, and so reads PDFs and searches the web. */
  readonly isClaude?: "surely" | "perhaps";
  /** Under which names catalogs of models and prices know it, the likeliest first. */
  readonly catalogNames?: readonly string[];
  /** Who can tell how much of the plan is left. */
  readonly quota?: QuotaService;
}

export type QuotaService = "openai-codex" | "deepseek" | "kimi-coding" | "minimax" | "zhipu-coding";

/** Groups, and the providers in them, stand in the order in which the choice of a provider shows them. */
export const PROVIDER_GROUPS = {
  vendor: "模型厂商",
  plan: "订阅套餐",
  own: "本地与自定义",
} as const;

const ZHIPU_KEYS = "https://bigmodel.cn/usercenter/proj-mgmt/apikeys";
const ARK_KEYS = "https://console.volcengine.com/ark/region:ark+cn-beijing/apiKey";
const BAILIAN_KEYS = "https://bailian.console.aliyun.com/?tab=model#/api-key";
const MIMO_KEYS = "https://platform.xiaomimimo.com/";

const directory = {
  deepseek: {
    label: "DeepSeek",
    group: "vendor",
    protocol: "anthropic-messages",
    chatProtocol: "openai-completions",
    baseUrl: "https://api.deepseek.com",
    agentBaseUrl: "https://api.deepseek.com/anthropic",
    modelListUrl: "https://api.deepseek.com/models",
    keyPage: "https://platform.deepseek.com/api_keys",
    catalogNames: ["deepseek"],
    quota: "deepseek",
  },
  "kimi-api": {
    label: "Kimi 开放平台",
    group: "vendor",
    protocol: "anthropic-messages",
    baseUrl: "https://api.moonshot.cn/anthropic/v1",
    agentBaseUrl: "https://api.moonshot.cn/anthropic",
    modelListUrl: "https://api.moonshot.cn/v1/models",
    keyPage: "https://platform.moonshot.cn/console/api-keys",
    thinksUnasked: true,
    catalogNames: ["moonshotai-cn", "moonshotai"],
  },
  zhipu: {
    label: "智谱 GLM",
    group: "vendor",
    protocol: "openai-completions",
    baseUrl: "https://open.bigmodel.cn/api/paas/v4",
    keyPage: ZHIPU_KEYS,
    catalogNames: ["zai"],
  },
  qwen: {
    label: "通义千问（阿里云百炼）",
    group: "vendor",
    protocol: "openai-completions",
    baseUrl: "https://dashscope.aliyuncs.com/compatible-mode/v1",
    keyPage: BAILIAN_KEYS,
  },
  "qwen-anthropic": {
    label: "通义千问 · Anthropic 协议",
    group: "vendor",
    protocol: "anthropic-messages",
    baseUrl: "https://dashscope.aliyuncs.com/apps/anthropic/v1",
    agentBaseUrl: "https://dashscope.aliyuncs.com/apps/anthropic",
    modelListUrl: "https://dashscope.aliyuncs.com/compatible-mode/v1/models",
    keyPage: BAILIAN_KEYS,
  },
  doubao: {
    label: "豆包（火山方舟）",
    group: "vendor",
    protocol: "openai-completions",
    baseUrl: "https://ark.cn-beijing.volces.com/api/v3",
    keyPage: ARK_KEYS,
  },
  minimax: {
    label: "MiniMax",
    group: "vendor",
    protocol: "anthropic-messages",
    baseUrl: "https://api.minimaxi.com/anthropic",
    agentBaseUrl: "https://api.minimaxi.com/anthropic",
    keyPage: "https://platform.minimaxi.com/user-center/basic-information/interface-key",
    bearerOnly: true,
    thinksUnasked: true,
    catalogNames: ["minimax", "minimax-cn"],
    quota: "minimax",
  },
  xiaomi: {
    label: "小米 MiMo",
    group: "vendor",
    protocol: "anthropic-messages",
    baseUrl: "https://api.xiaomimimo.com/anthropic",
    agentBaseUrl: "https://api.xiaomimimo.com/anthropic",
    modelListUrl: "https://api.xiaomimimo.com/v1/models",
    keyPage: MIMO_KEYS,
    catalogNames: ["xiaomi"],
  },
  anthropic: {
    label: "Anthropic",
    group: "vendor",
    protocol: "anthropic-messages",
    baseUrl: "https://api.anthropic.com",
    agentBaseUrl: "https://api.anthropic.com",
    keyPage: "https://console.anthropic.com/settings/keys",
    isClaude: "surely",
    catalogNames: ["anthropic"],
  },
  openai: {
    label: "OpenAI",
    group: "vendor",
    protocol: "openai-completions",
    baseUrl: "https://api.openai.com/v1",
    keyPage: "https://platform.openai.com/api-keys",
    catalogNames: ["openai"],
  },
  google: {
    label: "Google Gemini",
    group: "vendor",
    protocol: "google-generative-ai",
    baseUrl: "https://generativelanguage.googleapis.com",
    keyPage: "https://aistudio.google.com/apikey",
    catalogNames: ["google"],
  },
  xai: {
    label: "xAI Grok",
    group: "vendor",
    protocol: "openai-responses",
    baseUrl: "https://api.x.ai/v1",
    keyPage: "https://console.x.ai/",
    shortName: "xAI",
    login: "chosen",
    hasApiChoice: true,
    isExperiment: true,
    catalogNames: ["xai"],
  },
  "kimi-coding": {
    label: "Kimi For Coding",
    group: "plan",
    protocol: "anthropic-messages",
    baseUrl: "https://api.kimi.com/coding/v1",
    agentBaseUrl: "https://api.kimi.com/coding",
    keyPage: "https://www.kimi.com/code/console",
    bearerOnly: true,
    asksWhoCalls: true,
    thinksUnasked: true,
    catalogNames: ["kimi-coding", "moonshotai-cn", "moonshotai"],
    quota: "kimi-coding",
  },
  "zhipu-coding": {
    label: "智谱 GLM Coding Plan",
    group: "plan",
    protocol: "anthropic-messages",
    baseUrl: "https://open.bigmodel.cn/api/anthropic/v1",
    agentBaseUrl: "https://open.bigmodel.cn/api/anthropic",
    modelListUrl: "https://open.bigmodel.cn/api/coding/paas/v4/models",
    keyPage: ZHIPU_KEYS,
    bearerOnly: true,
    asksWhoCalls: true,
    thinksUnasked: true,
    catalogNames: ["zai-coding-cn", "zai"],
    quota: "zhipu-coding",
  },
  "zhipu-coding-team": {
    label: "智谱 GLM Coding Plan 团队版",
    group: "plan",
    protocol: "anthropic-messages",
    baseUrl: "https://open.bigmodel.cn/api/anthropic/v1",
    agentBaseUrl: "https://open.bigmodel.cn/api/anthropic",
    modelListUrl: "https://open.bigmodel.cn/api/coding/paas/v4/models",
    keyPage: ZHIPU_KEYS,
    keyNamesOwner: true,
    bearerOnly: true,
    asksWhoCalls: true,
    catalogNames: ["zai-coding-cn", "zai"],
  },
  "ark-coding-plan": {
    label: "火山方舟 Coding Plan",
    group: "plan",
    protocol: "anthropic-messages",
    baseUrl: "https://ark.cn-beijing.volces.com/api/coding/v1",
    agentBaseUrl: "https://ark.cn-beijing.volces.com/api/coding",
    modelListUrl: "https://ark.cn-beijing.volces.com/api/coding/v3/models",
    keyPage: ARK_KEYS,
  },
  "xiaomi-token-plan": {
    label: "小米 MiMo Token Plan",
    group: "plan",
    protocol: "anthropic-messages",
    baseUrl: "https://token-plan-cn.xiaomimimo.com/anthropic",
    agentBaseUrl: "https://token-plan-cn.xiaomimimo.com/anthropic",
    modelListUrl: "https://token-plan-cn.xiaomimimo.com/v1/models",
    keyPage: MIMO_KEYS,
    bearerOnly: true,
    asksWhoCalls: true,
    catalogNames: ["xiaomi-token-plan-cn", "xiaomi-token-plan-sgp", "xiaomi-token-plan-ams", "xiaomi"],
  },
  "opencode-go-openai": {
    label: "OpenCode Go",
    group: "plan",
    protocol: "openai-completions",
    baseUrl: "https://opencode.ai/inference/go/openai/v1",
    keyPage: "https://opencode.ai/auth",
  },
  "openai-codex": {
    label: "ChatGPT 订阅",
    group: "plan",
    protocol: "openai-responses",
    baseUrl: "https://chatgpt.com/backend-api",
    login: "always",
    hasFastMode: true,
    catalogNames: ["openai-codex"],
    quota: "openai-codex",
  },
  ollama: {
    label: "Ollama",
    group: "own",
    protocol: "anthropic-messages",
    chatProtocol: "openai-completions",
    baseUrl: "http://127.0.0.1:11434",
    keyOptional: true,
    isAtHome: true,
  },
  local: {
    label: "本地模型服务",
    group: "own",
    protocol: "openai-completions",
    baseUrl: "http://127.0.0.1:1234/v1",
    keyOptional: true,
    isAtHome: true,
  },
  custom: {
    label: "自定义（OpenAI 兼容）",
    group: "own",
    protocol: "openai-completions",
    baseUrl: "",
    agentsShareBaseUrl: true,
  },
  "openai-responses": {
    label: "OpenAI Responses 格式",
    group: "own",
    protocol: "openai-responses",
    baseUrl: "https://api.openai.com/v1",
    keyPage: "https://platform.openai.com/api-keys",
    catalogNames: ["openai"],
  },
  "anthropic-compatible": {
    label: "Anthropic 兼容格式",
    group: "own",
    protocol: "anthropic-messages",
    baseUrl: "",
    isClaude: "perhaps",
  },
} satisfies Record<string, ProviderDescription>;

export type ProviderId = keyof typeof directory;

/** Every provider that a channel may name has its row here. */
export const PROVIDER_DIRECTORY: Readonly<Record<ProviderId, ProviderDescription>> = directory;

export const isProviderId = (value: unknown): value is ProviderId =>
  typeof value === "string" && Object.hasOwn(directory, value);

/** Null for a provider that only a newer version knows. */
export function describeProvider(provider: string): ProviderDescription | null {
  return isProviderId(provider) ? PROVIDER_DIRECTORY[provider] : null;
}

const portHere = (address: string) => /^http:\/\/(?:localhost|127\.0\.0\.1|\[::1\]):(\d+)/i.exec(address)?.[1];
const portsAtHome = Object.values(PROVIDER_DIRECTORY).flatMap(
  ({ isAtHome, baseUrl }) => (isAtHome && portHere(baseUrl)) || [],
);

/** Whether the models run on the person's own machine, where they cost nothing. A gateway there may sell those of others. */
export const runsAtHome = ({ provider, baseUrl }: { provider: string; baseUrl: string }): boolean =>
  describeProvider(provider)?.isAtHome === true || portsAtHome.includes(portHere(baseUrl) ?? "");

/** A model on the person's own machine may first have to be loaded, and says nothing meanwhile. */
export const loadingTimeMs = (provider: string): number | undefined => describeProvider(provider)?.isAtHome && 600_000;
