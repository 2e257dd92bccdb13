import type { HttpRequest } from "@riziro/desktop/network";

/** A request's body. */
export const sentText = ({ body = "" }: HttpRequest): string =>
  typeof body === "string" ? body : Buffer.from(body).toString("utf8");

/** The same for all requests to one model of one service. */
export function modelAsked(request: HttpRequest): string {
  const [, model = ""] = /"model" ?: ?"([^"]+)"/.exec(sentText(request)) ?? [];
  return `${request.url.replace(/\?.*/, "")} ${model}`;
}
