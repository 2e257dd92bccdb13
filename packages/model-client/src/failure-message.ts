/** What the user reads when a model provider fails. */
import { HttpFailure } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";
import { accountRefusalIn } from "@riziro/shared/account";
import { FAILURE_ADVICE, replyFailureIn, timeUntil, type ReplyFailureCode } from "@riziro/shared/failures";
import { describeProvider } from "@riziro/shared/providers";
import { isGivenUp, LONGEST_REST_MS, ProviderRefusal } from "./stream/reply";

interface ShownFailure {
  message: string;
  code?: ReplyFailureCode | undefined;
}

export function describeFailure(provider: string, failure: unknown): ShownFailure {
  const text = messageOf(failure);
  const { status, words, restMs } = failure instanceof ProviderRefusal ? failure : { status: 0, words: "", restMs: 0 };
  /** Relays say there what they lack, and that may last. */
  const because = words && `（${words}）`;
  const refusal = accountRefusalIn(text);
  if (refusal) return refusal;
  const label = describeProvider(provider.toLowerCase())?.shortName ?? "上游模型服务";
  const tryAgain = isGivenUp(status)
    ? "请稍后再试。"
    : restMs > LONGEST_REST_MS
      ? `请${timeUntil(Math.ceil(restMs / 60_000))}再试。`
      : "系统已自动重试，请稍后再试。";

  if (status === 402) return { message: FAILURE_ADVICE.billing_error + because, code: "billing_error" };
  if (status === 429) {
    return { message: `${label}请求过于频繁（429），${tryAgain}${because}`, code: "rate_limited" };
  }
  if (status === 408 || status === 425) {
    return {
      message: `${label} 暂时未能响应（${status}），${tryAgain}${because}`,
      code: "request_timeout",
    };
  }
  if (status >= 500) {
    return {
      message: `${label} 服务暂时不可用（${status}），${tryAgain}${because}`,
      code: "upstream_unavailable",
    };
  }
  if (isUnavailable(text)) {
    return { message: `${label} 服务暂时不可用，系统已自动重试，请稍后再试。`, code: "upstream_unavailable" };
  }
  if (status === 404 && provider.toLowerCase() === "custom") {
    return {
      message: `请求地址未匹配到上游接口（404）：OpenAI 兼容格式渠道的地址需指向 /chat/completions（例如 https://host/v1/chat/completions），同时确认模型 ID 在该渠道可用。${because}`,
      code: "wrong_address",
    };
  }
  return { message: text, code: codeOf(failure) ?? replyFailureIn(text) };
}

function codeOf(failure: unknown): ReplyFailureCode | undefined {
  if (!(failure instanceof HttpFailure)) return undefined;
  if (failure.kind === "cut-off") return "network_error";
  return failure.kind === "unreachable" || failure.kind === "timeout" ? "unreachable" : undefined;
}

/** Some say so with a status that means something else, or in the middle of a reply. */
export function isUnavailable(text: string): boolean {
  return /temporarily\s+unavailable|服务暂时不可用|服务繁忙/i.test(text);
}
