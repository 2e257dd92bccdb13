import type { HttpRequest } from "@riziro/desktop/network";

const texts = new WeakMap<Uint8Array, string>();

/** A request's body. Several look into it, and to read a long conversation takes milliseconds: it is done once. */
export function sentText({ body = "" }: HttpRequest): string {
  if (typeof body === "string") return body;
  const text = texts.get(body) ?? Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString("utf8");
  texts.set(body, text);
  return text;
}

/** Some libraries pack what they send, and that goes on as it is. */
const isPacked = ({ headers = {} }: HttpRequest) =>
  Object.keys(headers).some((name) => name.toLowerCase() === "content-encoding");

export const asText = (request: HttpRequest): HttpRequest =>
  request.body && !isPacked(request) ? { ...request, body: sentText(request) } : request;

/** JSON's escapes, one after another, and apart those of one half of a sign. */
const ESCAPES = /\\(?:ud[89ab][\da-f]{2}\\ud[c-f][\da-f]{2}|(ud[89a-f][\da-f]{2})|.)/gi;

/**
 * A text that was cut in the middle of an emoji or a rare letter holds one half of it. Many services fail on that, and so
 * on every later request of the conversation.
 */
export function withWholeSigns(request: HttpRequest): HttpRequest {
  const text = sentText(request);
  return text.includes("\\ud") && !isPacked(request)
    ? { ...request, body: text.replace(ESCAPES, (escape, half) => (half ? "\ufffd" : escape)) }
    : request;
}

/** The same for all requests to one model of one service. */
export function modelAsked(request: HttpRequest): string {
  const [, model = ""] = /"model" ?: ?"([^"]+)"/.exec(sentText(request)) ?? [];
  return `${request.url.replace(/\?.*/, "")} ${model}`;
}
