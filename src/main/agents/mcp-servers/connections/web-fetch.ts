import { ReadableStream } from "node:stream/web";
import type { HttpClient } from "@riziro/desktop/network";
import { McpFailure } from "./failure";
import { leaveTimeToOthers } from "./leave-time";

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
        answerTimeoutMs: 0,
        silenceTimeoutMs: 0,
      })
      .catch((error: unknown) => {
        if (!init.signal?.aborted) onFailure(error);
        throw error;
      });
    const all = Object.entries(headers).flatMap(([name, value]) => [value ?? []].flat().map((one) => [name, one]));
    const isEmpty = [204, 205, 304].includes(status);
    if (isEmpty) for await (const _ of body) break;
    const isStream = /^text\/event-stream\b/i.test(String(headers["content-type"]));
    const stream = isEmpty ? null : ReadableStream.from(withinLimit(body, isStream));
    return new Response(stream as never, { status, headers: all as [string, string][] });
  };
}

const LARGEST_MESSAGE_BYTES = 64 * 2 ** 20;
const EVENT_ENDS = ["\n\n", "\r\n\r\n", "\r\r"];

/** The library collects a whole message, or event, before it looks at it. One without an end would take all memory. */
async function* withinLimit(body: AsyncIterable<Uint8Array>, isStream: boolean): AsyncGenerator<Uint8Array> {
  let bytes = 0;
  let before = Buffer.alloc(0);
  for await (const chunk of body) {
    bytes += chunk.length;
    if (isStream) {
      // An end can lie across two chunks.
      const text = Buffer.concat([before, chunk]);
      const end = Math.max(...EVENT_ENDS.map((sign) => text.lastIndexOf(sign)));
      if (end >= 0) bytes = text.length - end;
      before = text.subarray(-3);
    }
    if (bytes > LARGEST_MESSAGE_BYTES) throw new McpFailure("protocol-incompatible", "服务器的回答过大，已停止接收");
    const since = performance.now();
    yield chunk;
    await leaveTimeToOthers(since);
  }
}
