import type { HttpRequest } from "@riziro/desktop/network";
import { anthropicMessages } from "../protocols/anthropic-messages";

/** A request's body, for those who only look for words in it. */
export interface Sent {
  includes(words: string): boolean;
}

const bytesOf = (body: Uint8Array) => Buffer.from(body.buffer, body.byteOffset, body.byteLength);

/** To make a long conversation a text takes milliseconds, so this is for those who have to understand it. */
export const sentText = ({ body = "" }: HttpRequest): string =>
  typeof body === "string" ? body : bytesOf(body).toString("utf8");

export const sentWords = ({ body = "" }: HttpRequest): Sent => (typeof body === "string" ? body : bytesOf(body));

/** Some libraries pack what they send, and that goes on as it is. */
const isPacked = ({ headers = {} }: HttpRequest) =>
  Object.keys(headers).some((name) => name.toLowerCase() === "content-encoding");

/** JSON's escapes, one after another, and apart those of one half of a sign, and of a zero byte. */
const ESCAPES = /\\(?:ud[89ab][\da-f]{2}\\ud[c-f][\da-f]{2}|(ud[89a-f][\da-f]{2})|(u0000)|.)/gi;

/**
 * A text that was cut in the middle of an emoji or a rare letter holds one half of it, and a list of files may have zero
 * bytes between them. Many services fail on that, and so on every later request of the conversation.
 */
export function withWholeSigns(request: HttpRequest): HttpRequest {
  const words = sentWords(request);
  if (!(words.includes("\\ud") || words.includes("\\u0000")) || isPacked(request)) return request;
  const mended = (escape: string, half?: string, zero?: string) => (half ? "\ufffd" : zero ? "\u2400" : escape);
  return { ...request, body: sentText(request).replace(ESCAPES, mended) };
}

/** Anthropic's protocol, whose address may be any. */
export const speaksMessages = ({ url, headers = {} }: Pick<HttpRequest, "url" | "headers">): boolean =>
  "anthropic-version" in headers || anthropicMessages.ownPath.test(url);

const MODEL = /"model" ?: ?"([^"]+)"/;
/** Most clients name the model first. */
const FIRST_BYTES = 500;

/** The model that the body names. Empty where the address does. */
export function modelIn(request: HttpRequest): string {
  const begin = sentText({ ...request, body: request.body?.slice(0, FIRST_BYTES) });
  const [, model = ""] = MODEL.exec(begin) ?? MODEL.exec(sentText(request)) ?? [];
  return model;
}

/** A key that is the same for all requests to one model of one service. */
export const modelAsked = (request: HttpRequest): string => `${request.url.replace(/\?.*/, "")} ${modelIn(request)}`;
