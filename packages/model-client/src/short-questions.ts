/** Questions outside any conversation, whose answers are short and come at once. */
import { isDeepStrictEqual } from "node:util";
import type { HttpClient } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";
import { ServiceRefusal } from "@riziro/shared/failures";
import { shortAnswerIn } from "@riziro/shared/thoughts";
import { clientFor, type OpenedModel } from "./model-access";
import { withAccess, type FormedRequest } from "./protocols/adapter";
import { parseObject } from "./service-line/parse-object";
import { excerpt } from "./service-line/refusal";

/**
 * `text` tells the two apart. `status` is absent when the request failed without an answer from
 * the service, for example on a broken connection.
 */
type ShortAnswer = { text: string } | { text: null; status?: number; reason: string };

export interface OneShotQuestion {
  system: string;
  user: string;
  maxTokens: number;
  /** Only where the protocol can ask for it. */
  wantsJson: boolean;
  signal: AbortSignal;
}

const MAXIMUM_BYTES = 256 * 1024;

/** Throws a sentence when no words come. */
export async function askOnce(http: HttpClient, model: OpenedModel, question: OneShotQuestion): Promise<string> {
  // The signal belongs to the sending and is kept out of what the adapter forms into a request.
  const { signal, ...words } = question;
  const answer = await send(http, model, model.adapter.formQuestion({ ...model, ...words, temperature: 0 }), signal);
  if (answer.text === null) throw new Error(answer.reason);
  return answer.text;
}

/** A provider that refuses the usual request gets a plainer one. */
export async function askForTitle(http: HttpClient, model: OpenedModel, user: string): Promise<ShortAnswer> {
  // Both forms are made beforehand so that they can be compared: where the adapter knows no
  // plainer one, asking again would repeat the same request.
  const [usual, plain] = [false, true].map((isPlain) => model.adapter.formQuestion({ ...model, user, isPlain }));
  const first = await send(http, model, usual!);
  // With 401, 403 or 404 the key or the address is at fault, which plainer parameters do not
  // change. A failure without a status counts as 0 here and is tried again.
  const isHopeless = first.text === null && [401, 403, 404].includes(first.status ?? 0);
  if (first.text !== null || isHopeless || isDeepStrictEqual(usual, plain)) return first;
  console.info("[fetchTitle] 首次未取得标题，使用兼容参数重试一次");
  const second = await send(http, model, plain!);
  if (second.text !== null) return second;
  // The later status wins; the first one stands in when the second attempt got none.
  const status = second.status ?? first.status;
  const reason = `首次失败: ${first.reason}；兼容重试失败: ${second.reason}`;
  return { text: null, ...(status && { status }), reason };
}

async function send(
  http: HttpClient,
  model: OpenedModel,
  request: FormedRequest,
  signal?: AbortSignal,
): Promise<ShortAnswer> {
  try {
    // A slow model on this machine takes its time for a title too.
    const patient = { signal, answerTimeoutMs: 0, silenceTimeoutMs: 0 };
    // Method and timeouts stand behind the spread and so win over fields of the same name in the
    // request.
    const answer = await clientFor(model, http).send({ ...withAccess(model, request), method: "POST", ...patient });
    const { text } = await answer.readText(MAXIMUM_BYTES);
    const answered = shortAnswerIn(readWords(model, text));
    if (answered) return { text: answered };
    const words = excerpt(text, 300);
    return { text: null, status: answer.status, reason: `响应中没有可用的标题文本${words && `: ${words}`}` };
  } catch (error) {
    // Anything but a refusal, an abort included, becomes an answer without text. `send` does not
    // reject for it; `askOnce` turns it into an error again.
    if (!(error instanceof ServiceRefusal)) return { text: null, reason: messageOf(error) };
    const { status, words } = error.failure;
    return { text: null, status, reason: `HTTP ${status}${words && `: ${words}`}` };
  }
}

/** Some providers stream whatever they are asked for. */
function readWords({ adapter }: OpenedModel, text: string): string {
  // One JSON object is a usual answer. Otherwise each `data:` line is taken as an event of its
  // own, and lines that yield no object are passed over.
  const answer = parseObject(text);
  if (answer) return adapter.readAnswer(answer);
  const read = adapter.openReader();
  let words = "";
  for (const line of text.split(/\r?\n/)) {
    const event = line.startsWith("data:") ? parseObject(line.slice(5)) : undefined;
    // Thoughts arrive as other types of part and stay out of the words.
    if (event) for (const part of read(event)) if (part.type === "text") words += part.delta;
  }
  return words;
}
