/*
 * Turns the provider directory into the options that the chooser shows, each with its label,
 * group, logo and search words. The list is built once when the module loads, and
 * providerOptionsOf only decides whether one login-based entry belongs to it.
 */
import { PROVIDER_DIRECTORY, PROVIDER_GROUPS, type ProviderId } from "@riziro/shared/providers";
import { ProviderLogo } from "../../../controls/channels/provider-logo";
import type { Option } from "../../../ui/option";
import type { ChannelHome } from "../channel-home";

/** Under which other names people look for a provider. */
const keywords: Partial<Record<ProviderId, readonly string[]>> = {
  deepseek: ["深度求索"],
  "kimi-api": ["moonshot", "月之暗面"],
  "kimi-coding": ["moonshot", "月之暗面"],
  zhipu: ["bigmodel", "zhipu", "chatglm"],
  "zhipu-coding": ["bigmodel"],
  "zhipu-coding-team": ["bigmodel"],
  qwen: ["qwen", "tongyi", "dashscope", "阿里"],
  "qwen-anthropic": ["qwen", "tongyi", "dashscope", "阿里"],
  doubao: ["doubao", "volcengine", "ark", "字节"],
  "ark-coding-plan": ["doubao", "豆包", "volcengine", "字节"],
  minimax: ["海螺", "稀宇"],
  xiaomi: ["mimo", "xiaomi"],
  "xiaomi-token-plan": ["mimo", "xiaomi"],
  anthropic: ["claude"],
  openai: ["gpt", "chatgpt"],
  "openai-codex": ["gpt", "openai", "codex", "plus", "pro"],
  google: ["谷歌"],
  xai: ["马斯克", "订阅", "supergrok"],
  ollama: ["本地", "local"],
  local: ["lm studio", "llama.cpp", "vllm"],
  custom: ["中转", "网关", "new api", "openrouter", "custom"],
  "openai-responses": ["gpt"],
  "anthropic-compatible": ["claude", "中转", "网关"],
};

/**
 * The order of the keys in the directory is the order of the options, and so also decides which
 * tile comes first in the chooser.
 */
const offered = Object.keys(PROVIDER_DIRECTORY) as ProviderId[];

const options: readonly Option<ProviderId>[] = offered.map((id) => ({
  value: id,
  label: PROVIDER_DIRECTORY[id].label,
  group: PROVIDER_GROUPS[PROVIDER_DIRECTORY[id].group],
  icon: <ProviderLogo provider={id} />,
  keywords: keywords[id],
}));

/**
 * Leaves out "openai-codex" where the channel home does not keep logins. Otherwise it returns the
 * shared array itself, so callers must not change it.
 */
export const providerOptionsOf = ({ keepsLogins }: Pick<ChannelHome, "keepsLogins">): readonly Option<ProviderId>[] =>
  keepsLogins ? options : options.filter(({ value }) => value !== "openai-codex");
