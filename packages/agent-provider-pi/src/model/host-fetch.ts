import type { HttpClient } from "@riziro/desktop/network";
import { ServiceRefusal } from "@riziro/shared/failures";

const REFUSED = "The service has refused the request.";
const STATUSES_WITHOUT_BODY = [204, 205, 304];

interface HostFetchOptions {
  timeoutMs: number;
  /** What is thrown in the place of a failure. */
  explain?(error: unknown): unknown;
}

/** A `fetch` for the library's posts: through the host's client, so through the person's proxy and never after a redirect. */
export function createHostFetch(http: HttpClient, options: HostFetchOptions): typeof fetch {
  const { timeoutMs, explain = (error) => error } = options;
  return async (address, given) => {
    const { body, signal, ...others } = given ?? {};
    const isText = typeof body === "string";
    // A `Request` would make bytes of a text, and the whole conversation is in it.
    const request = new Request(address, { ...others, ...(!isText && { body }) });
    try {
      const answer = await http.send({
        url: request.url,
        method: "POST",
        headers: Object.fromEntries(request.headers),
        body: isText ? body : new Uint8Array(await request.arrayBuffer()),
        signal: signal ?? undefined,
        answerTimeoutMs: timeoutMs,
        silenceTimeoutMs: timeoutMs,
      });
      const pieces = answer.body[Symbol.asyncIterator]();
      const stream = new ReadableStream<Uint8Array>({
        async pull(reader) {
          const next = await pieces.next().catch((error: unknown) => Promise.reject(explain(error) as Error));
          if (next.done) reader.close();
          else reader.enqueue(next.value);
        },
        // Not awaited: it waits behind a read that only the request's signal can end.
        cancel: () => void pieces.return?.().catch(() => {}),
      });
      return new Response(STATUSES_WITHOUT_BODY.includes(answer.status) ? null : stream, {
        status: answer.status,
        headers: Object.entries(answer.headers).map(([name, value]): [string, string] => [name, String(value)]),
      });
    } catch (error) {
      const explained = explain(error);
      // Whatever is not an answer some of the makers' clients would ask for again.
      if (error instanceof ServiceRefusal) return Response.json({ error: { message: REFUSED } }, { status: 400 });
      throw explained;
    }
  };
}
