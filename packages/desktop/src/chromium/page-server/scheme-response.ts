import type { IncomingMessage, ServerResponse } from "node:http";
import { pipeline } from "node:stream/promises";
import type { SchemeRequest, SchemeResponse } from "../../runtime";
import type { SchemePlace } from "./addresses";

/** A refusal has the origin of the pages beside it, and one of them could do in it what its own policy forbids. */
const showsNothing = ["content-security-policy", "default-src 'none'; sandbox"] as const;

export type SchemeServer = (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>;

export async function respond(
  place: SchemePlace,
  url: URL,
  request: IncomingMessage,
  response: ServerResponse,
  answer: SchemeServer | undefined,
): Promise<void> {
  const { method } = request;
  const path = decodedPath(url.pathname);
  if (method !== "GET" && method !== "HEAD") return refuse(response, 405);
  // A service worker would answer for pages, without their policy.
  if (request.headers["service-worker"]) return refuse(response, 403);
  if (path === undefined) return refuse(response, 400);
  if (!answer) return refuse(response, 404);

  const { host } = place;
  const { range } = request.headers;
  const { status, headers = {}, body } = await answer({ method, host, path, query: url.searchParams, range });

  response.statusCode = status;
  for (const [name, value] of protection(place)) response.appendHeader(name, value);
  const isPolicy = (name: string) => name.toLowerCase() === "content-security-policy";
  if (place.scheme !== "app" && !Object.keys(headers).some(isPolicy)) response.setHeader(...showsNothing);
  for (const [name, value] of Object.entries(headers)) {
    // A second policy only narrows the first; every other header is the feature's to decide.
    if (isPolicy(name)) response.appendHeader(name, value);
    else response.setHeader(name, value);
  }

  if (typeof body === "object" && !(body instanceof Uint8Array)) {
    if (method === "GET") return pipeline(body, response);
    (body as { destroy?(): void }).destroy?.();
  } else if (body !== undefined && !response.hasHeader("content-length")) {
    response.setHeader("content-length", Buffer.byteLength(body));
  }
  response.end(method === "GET" ? body : undefined);
}

function protection({ scheme }: SchemePlace): readonly (readonly [string, string])[] {
  const always = [
    ["x-content-type-options", "nosniff"],
    ["cache-control", "no-store"],
  ] as const;
  if (scheme === "app")
    return [
      ...always,
      ["content-security-policy", "frame-ancestors 'none'"],
      ["cross-origin-resource-policy", "same-origin"],
    ];
  // Whoever has the address may read it; sandboxed previews have no origin that could be named here.
  return [
    ...always,
    ["access-control-allow-origin", "*"],
    ["referrer-policy", "same-origin"],
    ["access-control-expose-headers", "accept-ranges, content-length, content-range"],
  ];
}

/** The path as the feature sees it. Undefined when decoding would make other segments than the address shows. */
function decodedPath(pathname: string): string | undefined {
  try {
    const segments = pathname.slice(1).split("/").map(decodeURIComponent);
    return segments.some((segment) => /[/\\\0]/.test(segment) || segment === ".." || segment === ".")
      ? undefined
      : segments.join("/");
  } catch {
    return undefined;
  }
}

export function refuse(response: ServerResponse, status: number): void {
  response.setHeader(...showsNothing);
  response.writeHead(status, { "content-length": 0, "cache-control": "no-store" }).end();
}
