import type { HttpRequest } from "@riziro/desktop/network";

const textOf = (body: string | Uint8Array, encoding: "utf8" | "latin1"): string =>
  typeof body === "string" ? body : Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString(encoding);

/** A request's body. To read a long conversation takes milliseconds, so this is for those who have to understand it. */
export const sentText = ({ body = "" }: HttpRequest): string => textOf(body, "utf8");

/** For those who only look for a protocol's own words. They are found without reading what people have written. */
export const sentWords = ({ body = "" }: HttpRequest): string => textOf(body, "latin1");

/** Some libraries pack what they send, and that goes on as it is. */
const isPacked = ({ headers = {} }: HttpRequest) =>
  Object.keys(headers).some((name) => name.toLowerCase() === "content-encoding");

/** JSON's escapes, one after another, and apart those of one half of a sign. */
const ESCAPES = /\\(?:ud[89ab][\da-f]{2}\\ud[c-f][\da-f]{2}|(ud[89a-f][\da-f]{2})|.)/gi;

/**
 * A text that was cut in the middle of an emoji or a rare letter holds one half of it. Many services fail on that, and so
 * on every later request of the conversation.
 */
export function withWholeSigns(request: HttpRequest): HttpRequest {
  return sentWords(request).includes("\\ud") && !isPacked(request)
    ? { ...request, body: sentText(request).replace(ESCAPES, (escape, half) => (half ? "\ufffd" : escape)) }
    : request;
}

/** The same for all requests to one model of one service. */
export function modelAsked(request: HttpRequest): string {
  const [, model = ""] = /"model" ?: ?"([^"]+)"/.exec(sentWords(request)) ?? [];
  return `${request.url.replace(/\?.*/, "")} ${model}`;
}
