import { ReadableStream } from "node:stream/web";
import type { HttpClient } from "@riziro/desktop/network";

/**
 * The host's own road into the network, in the form that the library asks for. A redirect is an answer here, and the
 * library follows it only within the server's origin, so no header gets to anybody else.
 */
export function createWebFetch(http: HttpClient, onFailure: (error: unknown) => void): typeof fetch {
  return async (input, init = {}) => {
    const url = input instanceof Request ? input.url : String(input);
    const { status, headers, body } = await http
      .send({
        url,
        method: (init.method ?? "GET") as "GET",
        headers: Object.fromEntries(new Headers(init.headers)),
        ...(typeof init.body === "string" && { body: init.body }),
        ...(init.signal && { signal: init.signal }),
        // A tool may take its time, and a stream of notices is silent for hours. Whoever calls has a limit.
        ...{ answerTimeoutMs: 0, silenceTimeoutMs: 0 },
      })
      .catch((error: unknown) => {
        if (!init.signal?.aborted) onFailure(error);
        throw error;
      });
    const all = Object.entries(headers).flatMap(([name, value]) => [value ?? []].flat().map((one) => [name, one]));
    const isEmpty = [204, 205, 304].includes(status);
    if (isEmpty) for await (const _ of body) break;
    const stream = isEmpty ? null : ReadableStream.from(body);
    return new Response(stream as never, { status, headers: all as [string, string][] });
  };
}
