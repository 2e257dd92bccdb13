import type { SubscriptionProvider } from "@riziro/shared/providers";

export const TEXTS = {
  "openai-codex": {
    name: "Codex",
    service: "ChatGPT",
    notOpened: "[Codex OAuth] 打开浏览器失败:",
    noLogin: "ChatGPT 登录凭据无效或缺失，请重新登录",
    badAnswer: "Pi OAuth 返回的凭据缺少 access、refresh 或 expires",
  },
  xai: {
    name: "xAI",
    service: "xAI",
    notOpened: "[xAI OAuth] 打开授权页面失败:",
    noLogin: "xAI 登录凭据无效或缺失，请重新登录",
    badAnswer: "Pi OAuth 返回的 xAI 凭据缺少 access、refresh 或 expires",
  },
} as const;

/** The library speaks English and quotes the service's whole answer, tokens included: none of that is passed on. */
export function describeLoginFailure(provider: SubscriptionProvider, error: unknown): string {
  const { service, noLogin } = TEXTS[provider];
  const text = error instanceof Error ? error.message : "";
  const status = Number(/failed \((?:HTTP )?(\d{3})\)/.exec(text)?.[1]);
  if (/refresh failed/.test(text) && [400, 401].includes(status)) return noLogin;
  if (status === 403) return `${service} 拒绝了登录请求（HTTP 403），所在地区可能不受支持，请检查代理设置`;
  if (status) return `${service} 登录服务出错（HTTP ${status}），请稍后重试`;
  if (/denied|authorization failed/.test(text)) return `${service} 授权被拒绝`;
  if (/expired|timed out|timeout/i.test(text)) return `${service} 登录已超时，请重试`;
  // Our own words: the network's failure, or a port that is taken.
  const own = text.replace(/^OpenAI Codex token refresh error: /, "");
  return /^[^{]*\p{Script=Han}[^{]*$/u.test(own) ? own : `${service} 登录服务的回答无法识别，请稍后重试`;
}
