/** What the editor says about an address while it is being typed. */
import { isPrivateAddress } from "@riziro/shared/networks";
import { chatProtocolOf, PROTOCOLS, resolveProviderProtocol, type ChannelApiProtocol } from "@riziro/shared/protocols";
import {
  isDeepSeekAnthropicEndpoint,
  isOfficialDeepSeekAddress,
  isProviderId,
  normalizeAddress,
  normalizeOpenAiBaseUrl,
  PROVIDER_DIRECTORY,
  resolveChatCompletionsUrl,
  resolveMessagesEndpoint,
  stripEndpointSuffix,
  runtimesOfProvider,
  type ProviderId,
} from "@riziro/shared/providers";
import { agentRuntimeLabel } from "@riziro/shared/sessions";

/** How far requests to an address travel. */
export function describeAddressScope(address: string): string {
  // "localhost:11434" is a URL too, of a protocol that nobody speaks.
  if (!/^\s*https?:/i.test(address) || !URL.canParse(address)) return "无法识别地址范围，请填写有效 URL";
  const host = new URL(address).hostname.toLowerCase();
  if (["localhost", "127.0.0.1", "[::1]"].includes(host)) return "仅本机访问";
  if (host.endsWith(".local") || isPrivateAddress(host)) return "请求将发送到局域网设备";
  return "请求将发送到远程服务，请确认网络与隐私设置";
}

/** Where Chat sends its requests. */
export function describeChatEndpoint(
  address: string,
  provider: string,
  apiProtocol: ChannelApiProtocol = "responses",
): string {
  const typed = normalizeAddress(address);
  switch (provider) {
    case "ollama":
      return `${stripEndpointSuffix(typed, "/v1")}/v1/chat/completions（Agent: /v1/messages）`;
    case "local":
      return `${resolveChatCompletionsUrl(address, provider)}（${["Chat", ...runtimesOfProvider(provider).map(agentRuntimeLabel)].join(" / ")} 同端点）`;
  }
  if (!isProviderId(provider)) return resolveChatCompletionsUrl(address, provider);
  const spoken = chatProtocolOf(provider, address, apiProtocol);
  const { home, chatUrl } = PROTOCOLS[spoken.protocol];
  if (home?.provider === spoken.provider && provider !== spoken.provider)
    return `${chatUrl(typed, provider)}；${home.note}`;
  if (provider === "custom") return describeCustomEndpoint(typed);
  return provider === "deepseek" ? describeDeepSeekEndpoints(typed) : chatUrl(typed, provider);
}

function describeCustomEndpoint(typed: string): string {
  const endpoint = resolveChatCompletionsUrl(typed, "custom");
  if (/\/(?:responses|messages)$/i.test(endpoint)) {
    return `${endpoint}；这不是 OpenAI Chat Completions 端点，Chat 请改用「OpenAI Responses 格式」或「Anthropic 兼容格式」渠道`;
  }
  return endpoint === typed
    ? `${endpoint}；按原地址请求，请确认它是完整请求端点`
    : `${endpoint}；已按协议根地址补全 /chat/completions`;
}

function describeDeepSeekEndpoints(typed: string): string {
  const isAnthropic = isDeepSeekAnthropicEndpoint(typed);
  const isOwnGateway = typed !== "" && !isOfficialDeepSeekAddress(typed);
  const agentEndpoint = isAnthropic || isOwnGateway ? typed : PROVIDER_DIRECTORY.deepseek.agentBaseUrl!;
  const agentProtocol = isDeepSeekAnthropicEndpoint(agentEndpoint) ? "Anthropic" : "OpenAI 兼容";
  const warning =
    "；注意：DeepSeek 渠道的 Chat 固定走 OpenAI 兼容协议，此地址下 Chat 不可用；若需 Chat 也走 Anthropic，请改用「Anthropic 兼容格式」";
  return `Chat：${resolveChatCompletionsUrl(typed, "deepseek")}；Agent：${agentEndpoint}（${agentProtocol}）${isAnthropic ? warning : ""}`;
}

/** What stands under the service endpoint: where requests really go, and whether the address suits the provider. */
export function describeServiceEndpoint(address: string, provider: string, apiProtocol: ChannelApiProtocol): string {
  // An address of OpenAI's newer protocol makes Chat speak it too, so nothing is put behind it.
  const speaksResponses =
    (provider === "openai" || provider === "custom") &&
    resolveProviderProtocol(provider, address, apiProtocol) === "openai-responses";
  const endpoint = speaksResponses ? normalizeAddress(address) : describeChatEndpoint(address, provider, apiProtocol);
  // A relay's root is completed to the right path, so nothing is wrong with it.
  const isCompleted =
    provider === "anthropic-compatible" && normalizeOpenAiBaseUrl(address) === normalizeAddress(address);
  return isCompleted ? endpoint : endpoint + describeEndpointMismatch(address, provider, apiProtocol);
}

/** Where agents send their requests; blank without an address. */
export function describeAgentEndpoint(address: string): string {
  const typed = normalizeAddress(address);
  if (!typed) return "";
  let endpoint: string;
  try {
    endpoint = resolveMessagesEndpoint(typed, "agent");
  } catch (error) {
    return (error as Error).message || "该地址不能用于 Agent SDK";
  }
  if (endpoint === typed) return `${endpoint}；按原地址请求，请确认它是完整请求端点`;
  return endpoint.startsWith(typed)
    ? `${endpoint}；已按协议根地址补全 ${endpoint.slice(typed.length)}`
    : `${endpoint}；已自动补全请求路径`;
}

const NOT_ANTHROPICS = "；这是 Anthropic 协议的端点，此渠道走 OpenAI 兼容协议，请改用「Anthropic 兼容格式」";

/** What people fill in for a provider that was meant for another one, and what they are told then. */
const MISMATCHES: Partial<Record<ProviderId, readonly (readonly [path: RegExp, warning: string])[]>> = {
  "anthropic-compatible": [
    [/^(?!.*\/messages$)/, "；Anthropic 兼容渠道必须填写完整请求端点（以 /v1/messages 结尾），否则请求会打到错误路径"],
  ],
  ollama: [
    [/\/(?:chat\/completions|messages)$/, "；Ollama 只填服务根地址（如 http://127.0.0.1:11434），不要带请求端点"],
  ],
  local: [
    [
      /\/(?:messages|responses)$/,
      "；本地模型渠道应填 OpenAI 兼容地址（通常以 /v1 结尾）；Anthropic / Responses 端点不能用于此渠道",
    ],
  ],
  google: [
    [
      /chat\/completions|\/responses|\/messages/,
      "；Gemini 渠道应填协议根地址（如 https://host），不要填写 OpenAI / Anthropic 端点",
    ],
  ],
  openai: [
    [/\/messages$/, NOT_ANTHROPICS],
    [/\/responses$/, "；检测到 Responses 端点，将按 Responses 协议请求"],
  ],
  custom: [[/\/responses$/, "；检测到 Responses 端点，将按 Responses 协议请求，无需改用其他渠道类型"]],
  deepseek: [
    [/\/messages$/, NOT_ANTHROPICS],
    [/\/responses$/, "；这是 Responses 协议的端点，请改用「OpenAI Responses 格式」渠道"],
  ],
};

/** A warning that goes on from what `describeChatEndpoint` says; blank when the address suits the provider. */
export function describeEndpointMismatch(
  address: string,
  provider: string,
  apiProtocol: ChannelApiProtocol = "responses",
): string {
  const typed = normalizeAddress(address);
  if (!typed || !isProviderId(provider)) return "";
  const path = (URL.canParse(typed) ? new URL(typed).pathname : typed).toLowerCase();
  const own = MISMATCHES[provider]?.find(([pattern]) => pattern.test(path));
  if (own) return own[1];
  const { protocol, hasApiChoice } = PROVIDER_DIRECTORY[provider];
  if (protocol !== "openai-responses") return "";
  const usesCompletions = hasApiChoice && apiProtocol === "chat-completions";
  if (usesCompletions) {
    return path.endsWith("/responses") ? "；当前选择 Chat Completions 协议，不要填写 /responses 端点" : "";
  }
  return path.endsWith("/chat/completions") ? "；此渠道使用 Responses 协议，不要填写 Chat Completions 端点" : "";
}
