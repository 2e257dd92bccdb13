import { asText, asTextOrNumber, isRecord } from "@riziro/shared";
import { protocolAdapters } from "../protocols";

/** What a service says has failed, with the status that this has elsewhere. */
interface ServiceFailure {
  status: number;
  message: string;
}

/** For those who name the reason without a number. */
const STATUSES: readonly (readonly [words: RegExp, status: number])[] = [
  [/overloaded|insufficient_system_resource/i, 529],
  [/insufficient|余额不足|额度不足|欠费/i, 402],
  [/rate.?limit|too many requests|频率|并发|\b1002\b/i, 429],
  [/authentication|api.?key|unauthorized/i, 401],
  [/unavailable|no capacity|服务繁忙|稍后[再重]试/i, 503],
  [/server.?error|internal|upstream|api_error/i, 500],
];

/** The failure in an answer or in one event of it. Some services have a place for it beside those of the protocols. */
export function failureIn(answer: unknown): ServiceFailure | undefined {
  if (!isRecord(answer)) return undefined;
  const { error, base_resp: outcome } = answer;
  if (error) return isRecord(error) ? readFailure(error) : readFailure({ message: error });
  for (const protocol of Object.values(protocolAdapters)) {
    const failure = protocol.failureIn?.(answer);
    if (failure) return readFailure(failure);
  }
  if (isRecord(outcome) && outcome["status_code"]) {
    return readFailure({ code: outcome["status_code"], message: outcome["status_msg"] });
  }
  // Gateways have a form of their own for all that they answer.
  const { code, success, data, choices, message = answer["msg"] } = answer;
  const hasFailed = success === false || (Boolean(code) && Number(code) !== 200 && !data && !choices);
  return hasFailed && asText(message) ? readFailure({ ...answer, message }) : undefined;
}

function readFailure({ message, code, type, status, http_code }: Record<string, unknown>): ServiceFailure {
  const words = [message, code, type].map(asTextOrNumber);
  const own = [http_code, status, code].map(Number).find((number) => number >= 400 && number <= 599);
  const known = STATUSES.find(([pattern]) => pattern.test(words.join(" ")))?.[1];
  return { status: own ?? known ?? 400, message: words.find(Boolean) ?? "供应商报告了错误" };
}

export function parseObject(text: string): object | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? value : undefined;
  } catch {
    return undefined;
  }
}
