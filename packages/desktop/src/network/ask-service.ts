import { withoutKey } from "@riziro/shared/providers";
import { explainFailure } from "./http-failure";
import type { HttpClient, HttpRequest } from "./http-client";

const TIME_LIMIT_MS = 30_000;
const MAXIMUM_BYTES = 2 * 1024 * 1024;

export interface ServiceAnswer {
  status: number;
  isSuccess: boolean;
  /** When the service has answered, by its own clock. */
  date: number | undefined;
  isJson: boolean;
  /** False when there was more than is read. */
  isComplete: boolean;
  text: string;
}

/**
 * One request of a tool, read to its end within a time limit. The answer goes to the model, the window and the disk,
 * so the secrets of the request are struck out of it: some services repeat the key that they refuse.
 */
export async function askService(
  http: HttpClient,
  { signal, ...request }: HttpRequest,
  secrets: readonly string[],
  { timeLimitMs = TIME_LIMIT_MS, maximumBytes = MAXIMUM_BYTES } = {},
): Promise<ServiceAnswer> {
  const limit = new AbortController();
  const giveUp = () => limit.abort(explainFailure({ code: "UND_ERR_BODY_TIMEOUT" }, request.url, undefined));
  const timer = setTimeout(giveUp, timeLimitMs);
  try {
    const answer = await http.send({
      answerTimeoutMs: timeLimitMs,
      ...request,
      signal: signal ? AbortSignal.any([signal, limit.signal]) : limit.signal,
    });
    const { text, isComplete } = await answer.readText(maximumBytes);
    return {
      status: answer.status,
      isSuccess: answer.status >= 200 && answer.status < 300,
      date: Date.parse(String(answer.headers["date"])) || undefined,
      isJson: String(answer.headers["content-type"]).includes("application/json"),
      isComplete,
      text: secrets.reduce((rest, secret) => withoutKey(rest, secret), text),
    };
  } finally {
    clearTimeout(timer);
  }
}
