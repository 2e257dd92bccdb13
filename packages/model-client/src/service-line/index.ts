/**
 * The way to a model's service, for everybody who asks one: Chat, titles, tests and both agent runtimes. Services say the
 * same things in ways of their own, which the libraries behind this line do not all know; here they become one.
 */
import {
  decodeText,
  formAnswer,
  HttpFailure,
  readWhole,
  type HttpAnswer,
  type HttpClient,
  type HttpRequest,
} from "@riziro/desktop/network";
import { isRecord } from "@riziro/shared";
import { ServiceRefusal, type ServiceFailure } from "@riziro/shared/failures";
import { withoutKey } from "@riziro/shared/providers";
import { protocolAdapters } from "../protocols";
import { describePage, isPage, WRONG_PROTOCOL } from "./foreign-text";
import { parseObject } from "./parse-object";
import { excerpt, hasGivenUp, isFailure, keysIn, readRefusal } from "./refusal";
import { askWithPictures } from "./refused-pictures";
import { askInKnownWords } from "./refused-words";
import { modelAsked, sentText, sentWords, speaksMessages, withWholeSigns } from "./sent-text";
import { asItsModelTakes } from "./shared-conversation";
import { inOneForm, type Translator } from "./streams";
import { translateCompletions } from "./streams/completions";
import { translateMessages } from "./streams/messages";
import { translateResponses } from "./streams/responses";

const MOST_BYTES = 16 * 1024 * 1024;
const REFUSAL_BYTES = 256 * 1024;

/** A refusal comes with what it means, and can be read more than once. */
export type LineAnswer = HttpAnswer & { readonly refusal?: ServiceFailure };

/** What a service refuses, or breaks off for a failure that it names, is thrown as a `ServiceRefusal`. */
export function serviceLine(http: HttpClient): HttpClient {
  async function ask(request: HttpRequest): Promise<LineAnswer> {
    const left = new AbortController();
    const signal = request.signal ? AbortSignal.any([request.signal, left.signal]) : left.signal;
    const answer = await http.send({ ...withWholeSigns(request), signal });
    refuseRedirect(answer, request.url);
    if (answer.status >= 400) return refused(answer, (await answer.readText(REFUSAL_BYTES)).text, request);
    return answer.status === 200 ? asPromised(answer, request, () => left.abort()) : answer;
  }
  const askStrict = (request: HttpRequest) => askInKnownWords(request, ask);
  return {
    async send(request) {
      const answer = await askWithPictures(asItsModelTakes(request), askStrict);
      if (answer.refusal) throw new ServiceRefusal(answer.refusal);
      return answer;
    },
    openSocket: http.openSocket,
    close: http.close,
  };
}

function refused(answer: HttpAnswer, text: string, request: HttpRequest) {
  const refusal = readRefusal(answer, text, keysIn(request));
  return { ...wholeAnswer(answer, refusal.status || 400, text), refusal };
}

/** Followed, it would carry the key to an address that nobody has typed. */
function refuseRedirect({ status, headers }: HttpAnswer, url: string): void {
  if (status < 300 || status > 399) return;
  const location = String(headers["location"] ?? "");
  const place = URL.canParse(location, url) ? new URL(location, url) : undefined;
  throw new HttpFailure(
    "stranger",
    place
      ? `服务端点转到了 ${place.origin}${place.pathname}，为保护密钥没有跟随；如果这是正确的地址，请直接填写`
      : "服务端点转到了别处，为保护密钥没有跟随",
  );
}

/** Some say that a request has failed only inside an answer that calls itself a success. */
async function asPromised(answer: HttpAnswer, request: HttpRequest, leave: () => void): Promise<LineAnswer> {
  const pieces = answer.body[Symbol.asyncIterator]();
  let first = await pieces.next();
  const textOf = ({ value }: typeof first) => Buffer.from((value as Uint8Array | undefined) ?? []).toString("utf8");
  // Some services send empty lines while they think.
  while (!first.done && !textOf(first).trim()) first = await pieces.next();
  const begin = textOf(first);
  const rest = formAnswer(answer, resumed(first, pieces));
  const isQuestion = request.method === "POST";
  if (!(isQuestion ? /^\s*[{[]/ : /^\s*\{/).test(begin)) {
    if (isQuestion && (first.done || !maybeStream(begin))) throw await strangerIn(rest, request);
    const [, event = ""] = /^(?:event:.*\r?\n)?data: ?(\{.*\})\r?\n/.exec(begin) ?? [];
    const said = parseObject(event);
    if (!isFailure(said) && !hasGivenUp(said)) return isQuestion ? asStream(rest, request, leave) : rest;
    void pieces.return?.();
    return refused(answer, event, request);
  }
  const whole = await readWhole(rest, MOST_BYTES, "供应商的回答过大，已停止接收");
  const text = decodeText(answer.headers, whole);
  const said = parseObject(text);
  if (isFailure(said)) return refused(answer, text, request);
  if (isQuestion && asksForStream(request)) {
    const events = [said].flat().filter(isRecord);
    const [firstEvent = {}] = events;
    if (!WHOLE_REPLIES.some((name) => name in firstEvent)) {
      const told = refused(answer, text, request);
      // Whoever names a reason that is known has understood the question.
      if (told.refusal.words && told.refusal.kind !== "bad-request") return told;
      throw await strangerIn(wholeAnswer(answer, 200, text), request);
    }
    const told = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
    // Google's own client takes that for an event.
    const end = "candidates" in firstEvent ? "" : "data: [DONE]\n\n";
    return asStream(wholeAnswer(answer, 200, told + end), request);
  }
  return wholeAnswer(answer, 200, text);
}

/** Where they stand, in the protocols' order. */
const WHOLE_REPLIES = ["choices", "content", "candidates", "output"];

const asksForStream = (request: HttpRequest) =>
  /:streamGenerateContent\b/.test(request.url) || /"stream" ?: ?true/.test(sentText(request));

const { "openai-responses": responses, "google-generative-ai": google } = protocolAdapters;

/** Google's protocol nobody speaks in a way of their own. */
const asItIs = (): Translator => ({ read: (event) => [event], isOver: () => false, end: () => [] });

function translatorFor(request: HttpRequest): Translator {
  if (speaksMessages(request)) return translateMessages(sentWords(request));
  if (google.ownPath.test(request.url)) return asItIs();
  return responses.ownPath.test(request.url)
    ? translateResponses(sentWords(request))
    : translateCompletions(sentWords(request));
}

/** As far as its first bytes can tell. */
const maybeStream = (begin: string) => /^\s*(?::|data|event|id|retry|.{0,4}$)/.test(begin);

/** Somebody else answers at this address, such as the page where one signs in to a network. */
async function strangerIn(answer: HttpAnswer, request: HttpRequest): Promise<HttpFailure> {
  const { text } = await answer.readText(REFUSAL_BYTES);
  if (!text.trim()) return new HttpFailure("cut-off", `${new URL(request.url).host} 没有写出任何内容就结束了回答`);
  if (isPage(text)) return new HttpFailure("stranger", `${describePage(text)}，请检查网络和服务端点`);
  const words = excerpt(keysIn(request).reduce(withoutKey, text), 200);
  return new HttpFailure("stranger", `${WRONG_PROTOCOL}：${words}`);
}

function asStream({ status, headers, body }: HttpAnswer, request: HttpRequest, leave = () => {}): HttpAnswer {
  const head = { status, headers: { ...headers, "content-type": "text/event-stream" } };
  const translator = translatorFor(request);
  // Who has begun to answer has understood the request.
  const refusalIn = (event: string) => new ServiceRefusal(readRefusal(head, event, keysIn(request), "failing"));
  return formAnswer(head, inOneForm({ body, translator, refusalIn, model: modelAsked(request), leave }));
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

/** An answer whose body can be read more than once. */
function wholeAnswer({ headers }: HttpAnswer, status: number, text: string): HttpAnswer {
  const { "content-length": _, ...others } = headers;
  const type = parseObject(text) ? "application/json" : "text/plain; charset=utf-8";
  return formAnswer({ status, headers: { ...others, "content-type": type } }, piecesOf(text));
}

const piecesOf = (text: string): AsyncIterable<Uint8Array> => ({
  async *[Symbol.asyncIterator]() {
    yield Buffer.from(text);
  },
});
