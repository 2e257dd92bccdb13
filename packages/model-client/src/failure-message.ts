/** What the user reads when a model provider fails. */
import { HttpFailure } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";
import {
  FAILURE_ADVICE,
  FAILURES,
  replyFailureIn,
  ServiceRefusal,
  timeUntil,
  type ReplyFailureCode,
} from "@riziro/shared/failures";
import { describeProvider } from "@riziro/shared/providers";
import { ReplyFailure } from "./stream/reply";

interface ShownFailure {
  message: string;
  code?: ReplyFailureCode | undefined;
}

/**
 * A refusal by the service is told from its parts. Any other failure keeps its own text, and its
 * code comes from its type first, and from a search in that text only when the type says nothing.
 */
export function describeFailure(provider: string, failure: unknown): ShownFailure {
  if (failure instanceof ServiceRefusal) return describeRefusal(provider, failure);
  const text = messageOf(failure);
  return { message: text, code: codeOf(failure) ?? replyFailureIn(text) };
}

/**
 * A reply that failed because of a refusal takes the code of the refusal it wraps. Undefined
 * leaves the choice to the text of the failure.
 */
function codeOf(failure: unknown): ReplyFailureCode | undefined {
  if (failure instanceof ReplyFailure && failure.cause instanceof ServiceRefusal) {
    return FAILURES[failure.cause.failure.kind].reply;
  }
  if (!(failure instanceof HttpFailure)) return undefined;
  if (failure.kind === "cut-off") return "network_error";
  return failure.kind === "unreachable" || failure.kind === "timeout" ? "unreachable" : undefined;
}

function describeRefusal(provider: string, { failure, attempts }: ServiceRefusal): ShownFailure {
  const { kind, status, words, restMs } = failure;
  // A provider that has no description is called by a general name for the model service.
  const label = describeProvider(provider.toLowerCase())?.shortName ?? "上游模型服务";
  const code = FAILURES[kind].reply;
  const number = status ? `（${status}）` : "";
  /** Relays say there what they lack, and that may last. */
  const because = words && `（${words}）`;
  // After several attempts the user hears that they were made, even if a rest time is known.
  // Otherwise the rest is rounded up to whole minutes, so that nobody comes back too early: 61,000
  // ms become 2.
  const tryAgain =
    attempts > 1
      ? "系统已自动重试，请稍后再试。"
      : restMs > 0
        ? `请${timeUntil(Math.ceil(restMs / 60_000))}再试。`
        : "请稍后再试。";
  switch (kind) {
    // Here the words are the whole message, without label or status.
    case "signed-out":
    case "no-credits":
      return { message: words, code };
    case "too-fast":
      return { message: `${label}请求过于频繁${number}，${tryAgain}${because}`, code };
    case "used-up":
      return { message: `${label}的套餐用量已经用完，${tryAgain}${because}`, code };
    case "busy":
    case "unavailable":
    case "failing":
    case "given-up":
      // These two statuses tell of a request that was not answered in time, so they get their own
      // sentence and replace the code of the kind.
      return status === 408 || status === 425
        ? { message: `${label} 暂时未能响应${number}，${tryAgain}${because}`, code: "request_timeout" }
        : { message: `${label} 服务暂时不可用${number}，${tryAgain}${because}`, code };
    case "no-money":
      return { message: FAILURE_ADVICE.billing_error + because, code };
    case "not-found":
      // The advice about the address fits only a custom channel that answered 404. Any other case
      // breaks out to the general message at the end.
      if (status !== 404 || provider.toLowerCase() !== "custom") break;
      return {
        message: `请求地址未匹配到上游接口（404）：OpenAI 兼容格式渠道的地址需指向 /chat/completions（例如 https://host/v1/chat/completions），同时确认模型 ID 在该渠道可用。${because}`,
        code: "wrong_address",
      };
  }
  // Kinds without a case of their own arrive here too. A missing status or empty words leave no
  // empty brackets or colon behind.
  return { message: `${provider} API 错误${status ? ` (${status})` : ""}${words && `: ${words}`}`, code };
}
