export * from "./codes";
export * from "./meaning";
export * from "./refused-content";
export * from "./refused-thoughts";
export * from "./service-failure";
export * from "./too-long";

/** What people read first when a model could not answer, whoever had asked it. */
export const FAILURE_TITLES = {
  invalid_api_key: "认证失败",
  billing_error: "账单错误",
  rate_limited: "请求频率限制",
  service_unavailable: "服务暂时不可用",
  invalid_request: "请求无效",
  network_error: "网络异常",
  forbidden: "没有权限",
  content_refused: "内容未通过审核",
  prompt_too_long: "上下文过长",
} as const;

/** What they can do about it. */
export const FAILURE_ADVICE = {
  billing_error: "这个渠道的余额或额度不足，请充值或换一个渠道",
  invalid_request: "模型服务不接受这次请求，请在设置中检查这个渠道和模型",
  forbidden: "模型服务拒绝了这次请求，请检查密钥的权限、服务支持的地区和代理设置",
  content_refused: "内容没有通过模型服务的审核，请改写这条消息，或换一个模型",
  prompt_too_long: "对话超出了模型能处理的长度，请清除上下文，或少带一些附件",
  notFound: "模型服务找不到这个地址或模型，请检查渠道的 Base URL 和模型名称",
  network_error: "与模型服务的连接中断了，请检查网络和代理设置后重试",
} as const;

/** When to try again. */
export function timeUntil(minutes: number): string {
  if (!minutes) return "稍后";
  return minutes < 120 ? `约 ${minutes} 分钟后` : `约 ${Math.ceil(minutes / 60)} 小时后`;
}

/** A provider signs a model's thoughts, and refuses a conversation that brings back thoughts signed by another. */
export const THINKING_SIGNATURE_ERROR = {
  code: "thinking_signature_invalid",
  title: "思考内容无法沿用",
  message:
    "当前模型不接受这个会话里此前的思考内容，这通常发生在中途更换模型或渠道之后。请换回原来的模型，或在新对话中继续。",
} as const;

export const CHECK_KEY = "如果没有选错，多半是 API Key 有误或已过期，请在渠道设置中重新填写";

/** By which a page knows a failure on which it acts. All others it only shows in the words that they bring. */
type FailureCode = "TEXT_CHANGED" | "OUT_OF_REACH" | "SIGN_IN_CANCELLED" | "WINDOW_HAS_TURNED";
export const codedError = (code: FailureCode, message: string) => Object.assign(new Error(message), { code });
export const hasCode = (error: unknown, code: FailureCode): boolean =>
  error instanceof Error && "code" in error && error.code === code;

/** What is said of a scanned document. The person reads what they can do instead, the model this. */
export const PDF_WITHOUT_TEXT = "PDF 附件没有可提取的文本（不含 OCR）";
export const TEXT_TOO_LONG = "文本超过 500 万字符，请拆分后重试";
