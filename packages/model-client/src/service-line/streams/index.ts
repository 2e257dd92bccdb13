/**
 * Everybody offers the protocols of others, and hardly anybody speaks them to the letter: calls come without an id or all
 * at the same place, a reply ends without saying so, or comes whole where a stream was asked for. Whoever reads a stream
 * behind this gets what its protocol promises.
 */
import { randomUUID } from "node:crypto";
import { asText, isRecord } from "@riziro/shared";
import { createEventDecoder } from "../../stream/event-data";
import { failureIn, parseObject } from "../failure-in";
import type { Sent } from "../sent-text";

export type JsonRecord = Readonly<Record<string, unknown>>;

/** For one stream. It says an event as the protocol has it; the very same, where nothing was odd about it. */
export interface Translator {
  read(event: JsonRecord): readonly JsonRecord[];
  /** The stream is over. `isSaid`: the service has said that this was all. */
  end(isSaid: boolean): readonly JsonRecord[];
}

export async function* inOneForm(
  body: AsyncIterable<Uint8Array>,
  { read, end }: Translator,
): AsyncGenerator<Uint8Array> {
  let events = "";
  function put(event: JsonRecord, data = JSON.stringify(event)): void {
    const name = asText(event["type"]);
    events += `${name && `event: ${name}\n`}data: ${data}\n\n`;
  }
  const decoder = createEventDecoder((data) => {
    if (data === "[DONE]") {
      for (const event of end(true)) put(event);
      events += `data: ${data}\n\n`;
    }
    const event = parseObject(data) as JsonRecord | undefined;
    // Clients know a failure in the midst of a reply only by this word, and would take what was said for all of it.
    const failure = isRecord(event?.["error"]) ? undefined : failureIn(event);
    if (failure)
      return put({ type: "error", error: { message: `${failure.status} ${failure.message}`, code: failure.status } });
    for (const said of event ? read(event) : []) put(said, said === event ? data : undefined);
  });
  function taken(): Buffer {
    const bytes = Buffer.from(events);
    events = "";
    return bytes;
  }
  for await (const piece of body) {
    decoder.push(piece);
    // Whoever waits is to know that somebody thinks, though there is nothing to say yet.
    events ||= ":\n\n";
    yield taken();
  }
  decoder.end();
  for (const event of end(false)) put(event);
  if (events) yield taken();
}

/** An id that was sent already means another call. */
export function createIds(sent: Sent): (given: string) => string {
  const used = new Set<string>();
  return (given) => {
    const isTaken = !given || used.has(given) || sent.includes(JSON.stringify(given));
    const id = isTaken ? `call_${randomUUID()}` : given;
    used.add(id);
    return id;
  };
}
