/**
 * Everybody offers OpenAI's older protocol, and hardly anybody speaks it to the letter: calls come without an id or all
 * with the same place, a reply ends without saying so, or comes whole where a stream was asked for. Whoever reads a
 * stream behind this gets what the protocol promises.
 */
import { randomUUID } from "node:crypto";
import { asText, isRecord } from "@riziro/shared";
import { createEventDecoder } from "../stream/event-data";
import { parseObject } from "./failure-in";

type JsonRecord = Readonly<Record<string, unknown>>;

interface OpenCall {
  id: string;
  /** As the service numbers and names it. */
  place: unknown;
  givenId: string;
  name: string;
  /** As far as it has come. */
  input: string;
}

const REASONS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(["end", "eos", "eos_token", "stop_sequence", "end_turn"].map((reason) => [reason, "stop"])),
  ...Object.fromEntries(
    ["max_tokens", "model_length", "model_context_window_exceeded"].map((reason) => [reason, "length"]),
  ),
  tool_use: "tool_calls",
  sensitive: "content_filter",
};

/** `sent` is the request's text: an id that stands in it already means another call. */
export async function* readCompletions(body: AsyncIterable<Uint8Array>, sent: string): AsyncGenerator<Uint8Array> {
  const { read, end } = createTranslator(sent);
  let events = "";
  const put = (data: string) => (events += `data: ${data}\n\n`);
  const decoder = createEventDecoder((data) => {
    if (data === "[DONE]") [...end(), data].forEach(put);
    else {
      const event = parseObject(data);
      const said = event && read(event as JsonRecord);
      if (said) put(said === event ? data : JSON.stringify(said));
    }
  });
  function taken(): Buffer {
    const bytes = Buffer.from(events);
    events = "";
    return bytes;
  }
  for await (const piece of body) {
    decoder.push(piece);
    if (events) yield taken();
  }
  decoder.end();
  if (events) yield taken();
}

function createTranslator(sent: string) {
  const calls: OpenCall[] = [];
  let last: JsonRecord = {};
  let hasSpoken = false;
  let hasEnded = false;

  function readCall(piece: JsonRecord): object | undefined {
    const { index, id, function: called, ...others } = piece;
    const { name, arguments: input } = isRecord(called) ? called : {};
    const part = {
      id: asText(id),
      name: asText(name),
      input: isRecord(input) ? JSON.stringify(input) : asText(input),
    };
    const before = calls.findLast(({ place, givenId }) =>
      typeof index === "number" ? place === index : !part.id || givenId === part.id,
    );
    let call = before && !beginsAnew(before, part) ? before : undefined;
    const wasNamed = call?.name;
    if (!call) {
      const isTaken = !part.id || calls.some((other) => other.id === part.id) || sent.includes(JSON.stringify(part.id));
      call = { id: isTaken ? `call_${randomUUID()}` : part.id, place: index, givenId: part.id, name: "", input: "" };
      calls.push(call);
    }
    call.name ||= part.name;
    call.input += part.input;
    if (!call.name) return undefined; // it is told together with its name
    const place = calls.indexOf(call);
    if (wasNamed) return part.input ? { index: place, function: { arguments: part.input } } : undefined;
    return {
      ...others,
      index: place,
      id: call.id,
      type: "function",
      function: { name: call.name, arguments: call.input },
    };
  }

  return {
    /** The same event when nothing was odd about it. */
    read(event: JsonRecord): JsonRecord | undefined {
      const { choices } = event;
      const choice: unknown = Array.isArray(choices) ? choices[0] : undefined;
      if (!isRecord(choice)) return event;
      last = event;
      // Some repeat in the end all that they have said.
      const said = choice["delta"] ?? (hasSpoken ? {} : choice["message"]);
      const delta = isRecord(said) ? said : {};
      const { tool_calls: pieces } = delta;
      const reason = asText(choice["finish_reason"]);
      hasSpoken = true;
      hasEnded ||= reason !== "";
      const isUsual = said === choice["delta"] && !Array.isArray(pieces) && !Object.hasOwn(REASONS, reason);
      if (isUsual && (reason || choice["finish_reason"] == null)) return event;
      const given = Array.isArray(pieces) ? pieces.filter(isRecord) : [];
      const told = given.map(readCall).filter((call) => call !== undefined);
      return {
        ...event,
        choices: [
          {
            ...choice,
            delta: { ...delta, tool_calls: told.length > 0 ? told : undefined },
            message: undefined,
            finish_reason: reason ? (REASONS[reason] ?? reason) : null,
          },
        ],
      };
    },

    /** The service says that this was all. */
    end(): string[] {
      if (hasEnded || !hasSpoken) return [];
      hasEnded = true;
      const reason = calls.length > 0 ? "tool_calls" : "stop";
      return [JSON.stringify({ ...last, choices: [{ index: 0, delta: {}, finish_reason: reason }] })];
    },
  };
}

/** Some give each piece of a call a new id, or its name once more, and others give several calls one place or one id. */
function beginsAnew(call: OpenCall, { id, name, input }: Record<"id" | "name" | "input", string>): boolean {
  if (!name || !call.name) return false;
  const isOther = id !== "" && id !== call.givenId;
  if (isWhole(call.input)) return isOther || input.trim() !== "";
  return name !== call.name || (isOther && !call.input && !input);
}

const isWhole = (input: string) => input.trimEnd().endsWith("}") && parseObject(input) !== undefined;
