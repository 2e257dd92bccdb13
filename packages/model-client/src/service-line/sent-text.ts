import type { HttpRequest } from "@riziro/desktop/network";

const texts = new WeakMap<Uint8Array, string>();

/** A request's body. Several look into it, and to read a long conversation takes milliseconds: it is done once. */
export function sentText({ body = "" }: HttpRequest): string {
  if (typeof body === "string") return body;
  const text = texts.get(body) ?? Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString("utf8");
  texts.set(body, text);
  return text;
}

/** The same for all requests to one model of one service. */
export function modelAsked(request: HttpRequest): string {
  const [, model = ""] = /"model" ?: ?"([^"]+)"/.exec(sentText(request)) ?? [];
  return `${request.url.replace(/\?.*/, "")} ${model}`;
}
