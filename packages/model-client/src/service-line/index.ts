/**
 * The way to a model's service, for everybody who asks one: Chat, titles, tests and both agent runtimes. Services say the
 * same things in ways of their own, which the libraries behind this line do not all know; here they become one.
 */
import {
  decodeText,
  formAnswer,
  readWhole,
  type HttpAnswer,
  type HttpClient,
  type HttpRequest,
} from "@riziro/desktop/network";
import { isPromptTooLong } from "@riziro/shared/failures";
import { failureIn, parseObject } from "./failure-in";
import { askWithPictures } from "./refused-pictures";

const MOST_BYTES = 16 * 1024 * 1024;
const REFUSAL_BYTES = 256 * 1024;
const TOO_LONG = "prompt is too long";

export function serviceLine(http: HttpClient): HttpClient {
  const ask = async (request: HttpRequest) => inPlainWords(await withItsOwnStatus(await http.send(request)));
  return { send: (request) => askWithPictures(request, ask), openSocket: http.openSocket, close: http.close };
}

/** Some say that a request has failed only inside an answer that calls itself a success. */
async function withItsOwnStatus(answer: HttpAnswer): Promise<HttpAnswer> {
  if (answer.status !== 200) return answer;
  const pieces = answer.body[Symbol.asyncIterator]();
  const first = await pieces.next();
  const begin = first.done ? "" : Buffer.from(first.value).toString("utf8");
  const rest = formAnswer(answer, resumed(first, pieces));
  if (!/^\s*\{/.test(begin)) {
    const [, event = ""] = /^(?:event:.*\r?\n)?data: ?(\{.*\})\r?\n/.exec(begin) ?? [];
    const failure = failureIn(parseObject(event));
    if (!failure) return rest;
    void pieces.return?.();
    return wholeAnswer(answer, failure.status, event);
  }
  const whole = await readWhole(rest, MOST_BYTES, "供应商的回答过大，已停止接收");
  const text = decodeText(answer.headers, whole);
  return wholeAnswer(answer, failureIn(parseObject(text))?.status ?? 200, text);
}

/** By these words libraries know that a context must be compacted. */
async function inPlainWords(answer: HttpAnswer): Promise<HttpAnswer> {
  const { status } = answer;
  if (status < 400) return answer;
  const { text } = await answer.readText(REFUSAL_BYTES);
  if (status === 429 || !isPromptTooLong(text) || text.includes(TOO_LONG)) return wholeAnswer(answer, status, text);
  const message = `${TOO_LONG}: ${failureIn(parseObject(text))?.message ?? text}`;
  return wholeAnswer(
    answer,
    status,
    JSON.stringify({ type: "error", error: { type: "invalid_request_error", message } }),
  );
}

/** An answer of which one piece has been read. */
function resumed(first: IteratorResult<Uint8Array>, pieces: AsyncIterator<Uint8Array>): AsyncIterable<Uint8Array> {
  let waiting: typeof first | undefined = first;
  const rest: AsyncIterator<Uint8Array> = {
    async next() {
      const piece = waiting ?? (await pieces.next());
      waiting = undefined;
      return piece;
    },
    return: async (value) => (await pieces.return?.(value)) ?? { done: true, value },
  };
  return { [Symbol.asyncIterator]: () => rest };
}

/** Its body can be read more than once. */
function wholeAnswer({ headers }: HttpAnswer, status: number, text: string): HttpAnswer {
  const { "content-length": _, ...others } = headers;
  const type = parseObject(text) ? "application/json" : "text/plain; charset=utf-8";
  const body = {
    async *[Symbol.asyncIterator]() {
      yield Buffer.from(text);
    },
  };
  return formAnswer({ status, headers: { ...others, "content-type": type } }, body);
}
