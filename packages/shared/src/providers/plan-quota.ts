export type QuotaService = "openai-codex" | "deepseek" | "kimi-coding" | "minimax" | "zhipu-coding";

/** Who can tell how much of a channel's plan is left. */
export function quotaServiceOf({ provider, baseUrl }: { provider: string; baseUrl: string }): QuotaService | undefined {
  if (provider === "openai-codex" || provider === "deepseek" || provider === "kimi-coding") return provider;
  if (/^https:\/\/api\.kimi\.com\/coding(\/|$)/i.test(baseUrl.trim())) return "kimi-coding";
  return provider === "minimax" || provider === "zhipu-coding" ? provider : undefined;
}
