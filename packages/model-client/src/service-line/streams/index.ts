/**
 * Everybody offers the protocols of others, and hardly anybody speaks them to the letter: calls come without an id or all
 * at the same place, a reply ends without saying so, or comes whole where a stream was asked for. Whoever reads a stream
 * behind this gets what its protocol promises.
 */
import { setTimeout as wait } from "node:timers/promises";
import { asText } from "@riziro/shared";
import { createEventDecoder } from "../../stream/event-data";
import { plainCallId } from "../call-ids";
import { parseObject } from "../parse-object";
import { hasGivenUp, isFailure } from "../refusal";
import type { Sent } from "../sent-text";

export type JsonRecord = Readonly<Record<string, unknown>>;

/** For one stream. It says an event as the protocol has it; the very same, where nothing was odd about it. */
export interface Translator {
  read(event: JsonRecord): readonly JsonRecord[];
  /** The service has said that this was all. What may follow tells only how much it was. */
  isOver(): boolean;
  /** The service has said so, but might say it with every piece. */
  mayGoOn?(): boolean;
  end(manner: Ending): readonly JsonRecord[];
}

/** The service has said that this was all, has closed the connection as it always does, or has done so for the first time. */
export type Ending = "said" | "usual" | "unknown" | "cut";

interface Stream {
  body: AsyncIterable<Uint8Array>;
  translator: Translator;
  /** What an event says that tells of a failure. */
  refusalIn(event: string): Error;
  /** A key that is the same for all requests to one model. */
  model: string;
  /** Closes the connection. */
  leave(): void;
}

/** In a piece of OpenAI's older protocol. */
const WORDS = /"(?:content|reasoning(?:_content)?)" ?: ?"[^"]|"tool_calls" ?: ?\[ ?\{/;

/** How long a service may take to tell how much it was. Some then keep the connection open, and say nothing more. */
const AFTERWORD_MS = 2_000;
/** How long one may pause that calls every piece the last one. */
const PAUSE_MS = 60_000;
/** By model: whether it says when it has finished. Some say it only by closing the connection. */
const saysEnd = new Map<string, boolean>();

export async function* inOneForm({ body, translator, refusalIn, model, leave }: Stream): AsyncGenerator<Uint8Array> {
  const { read, end, isOver, mayGoOn } = translator;
  let events = "";
  let isDone = false;
  let hasSpoken = false;
  let hasEvents = false;
  /** What came in the place of an event. */
  let plainWords = "";
  let refusal: Error | undefined;
  function put(event: JsonRecord, data = JSON.stringify(event)): void {
    const name = asText(event["type"]);
    events += `${name && `event: ${name}\n`}data: ${data}\n\n`;
  }
  const decoder = createEventDecoder((data) => {
    if (refusal) return;
    if (data === "[DONE]") {
      for (const event of end("said")) put(event);
      events += `data: ${data}\n\n`;
      isDone = true;
    }
    const event = parseObject(data) as JsonRecord | undefined;
    hasEvents ||= event !== undefined;
    if (!event && !isDone) plainWords ||= data;
    if (isFailure(event) || (!hasSpoken && hasGivenUp(event))) return void (refusal = refusalIn(data));
    hasSpoken ||= WORDS.test(data);
    const isAsItCame = (said: JsonRecord) => said === event && !data.includes("\n");
    for (const said of event ? read(event) : []) put(said, isAsItCame(said) ? data : undefined);
  });
  function taken(): Buffer {
    const bytes = Buffer.from(events);
    events = "";
    return bytes;
  }
  const pieces = body[Symbol.asyncIterator]();
  try {
    for (;;) {
      const next = pieces.next();
      const isLast = isDone || isOver();
      const patienceMs = !isDone && mayGoOn?.() ? PAUSE_MS : AFTERWORD_MS;
      const piece = isLast ? await orSilence(next, patienceMs) : await next;
      if (!piece || piece.done) break;
      decoder.push(piece.value);
      // Whoever waits is to know that somebody thinks, though there is nothing to say yet.
      events ||= ":\n\n";
      yield taken();
      if (refusal) throw refusal;
    }
  } finally {
    leave();
  }
  decoder.end();
  if (!hasEvents && plainWords) refusal ??= refusalIn(plainWords);
  if (refusal) throw refusal as Error;
  if (isDone || isOver()) saysEnd.set(model, true);
  const known = saysEnd.get(model);
  for (const event of end(known === undefined ? "unknown" : known ? "cut" : "usual")) put(event);
  // A service that does so twice does it always.
  if (known === undefined) saysEnd.set(model, false);
  if (events) yield taken();
}

/** Undefined when nothing comes any more. */
async function orSilence<Piece>(next: Promise<Piece>, patienceMs: number): Promise<Piece | undefined> {
  const silence = new AbortController();
  next.catch(() => {}); // it ends with the connection
  try {
    return await Promise.race([next, wait(patienceMs, undefined, { signal: silence.signal })]);
  } finally {
    silence.abort();
  }
}

/** An id that was sent already means another call. */
export function createIds(sent: Sent): (given: string) => string {
  const used = new Set<string>();
  return (given) => {
    // In the conversation it may stand under the one name or the other.
    const isTaken = !given || used.has(given) || [given, plainCallId(given)].some((id) => sent.includes(`"${id}"`));
    const id = isTaken ? plainCallId() : given;
    used.add(id);
    return id;
  };
}
