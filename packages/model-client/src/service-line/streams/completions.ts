/** OpenAI's older protocol. */
import { asText, isRecord } from "@riziro/shared";
import { createThoughtReader } from "@riziro/shared/thoughts";
import { readContent } from "../../protocols/openai-completions/answer";
import { parseObject } from "../parse-object";
import type { Sent } from "../sent-text";
import { createIds, type Ending, type JsonRecord, type Translator } from ".";

interface OpenCall {
  id: string;
  /** As the service numbers and names it. */
  place: unknown;
  givenId: string;
  name: string;
  /** As far as it has come. */
  input: string;
  /** What of it has not been told yet. */
  held: string;
  hasTold: boolean;
}

/** Some gateways begin each call with this, and then send its arguments after all. */
const NO_INPUT = /^\s*(?:\{\s*\}|null)?\s*$/;

/** How a text ends that nobody has cut off. */
const FINISHED = /[。！？…．.!?;；:：)）\]】」』”"'`~|*}>]\s*$/;

const REASONS: Readonly<Record<string, string>> = {
  ...Object.fromEntries(["end", "eos", "eos_token", "stop_sequence", "end_turn"].map((reason) => [reason, "stop"])),
  ...Object.fromEntries(
    ["max_tokens", "model_length", "model_context_window_exceeded"].map((reason) => [reason, "length"]),
  ),
  tool_use: "tool_calls",
  sensitive: "content_filter",
};

export function translateCompletions(sent: Sent): Translator {
  const idFor = createIds(sent);
  const thoughts = createThoughtReader();
  const calls: OpenCall[] = [];
  let last: JsonRecord = {};
  let hasSpoken = false;
  let hasWords = false;
  let lastWords = "";
  /** The service has told how much it has written, which nobody does in the midst of a reply. */
  let hasCounted = false;
  let hasEnded = false;
  /** The newest piece that was not empty called itself the last one. Some say so with each. */
  let endsWithWords = false;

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
      call = { id: idFor(part.id), place: index, givenId: part.id, name: "", input: "", held: "", hasTold: false };
      calls.push(call);
    }
    call.name ||= part.name;
    const isFirst = !call.hasTold && NO_INPUT.test(call.input) && part.input !== "";
    call.input = isFirst ? part.input : call.input + part.input;
    call.held = isFirst ? part.input : call.held + part.input;
    if (!call.name) return undefined; // it is told together with its name
    const ready = NO_INPUT.test(call.held) ? "" : call.held;
    if (ready) {
      call.held = "";
      call.hasTold = true;
    }
    const place = calls.indexOf(call);
    if (wasNamed) return ready ? { index: place, function: { arguments: ready } } : undefined;
    return { ...others, index: place, id: call.id, type: "function", function: { name: call.name, arguments: ready } };
  }

  /** Calls that really have no arguments. */
  const emptyInputs = () =>
    calls.flatMap((call, index) => {
      if (!call.name || call.hasTold) return [];
      call.hasTold = true;
      return [{ index, function: { arguments: "{}" } }];
    });

  function seemsWhole(manner: Ending): boolean {
    if (!hasWords || !calls.every(({ input }) => NO_INPUT.test(input) || isWhole(input))) return false;
    return manner === "usual" || hasCounted || (manner === "unknown" && (calls.length > 0 || FINISHED.test(lastWords)));
  }

  return {
    read(event) {
      const { choices } = event;
      const choice: unknown = Array.isArray(choices) ? choices[0] : undefined;
      if (!isRecord(choice)) {
        hasCounted ||= hasWords && isRecord(event["usage"]);
        return [event];
      }
      last = event;
      // Some services repeat in the end all that they have said.
      const said = choice["delta"] ?? (hasSpoken ? {} : choice["message"]);
      const delta = isRecord(said) ? said : {};
      const { tool_calls: pieces, content: given } = delta;
      const reason = asText(choice["finish_reason"]);
      const { text: content, reasoning } = readContent(given);
      const { thought, text } = thoughts.read(content);
      const words = reason ? text + thoughts.rest() : text;
      if (!hasSpoken || !isEmpty(delta)) endsWithWords = reason !== "";
      hasSpoken = true;
      hasEnded ||= reason !== "";
      hasWords ||= content !== "" || Array.isArray(pieces);
      lastWords = content || lastWords;
      const isUsual =
        said === choice["delta"] && !Array.isArray(pieces) && !Array.isArray(given) && !Object.hasOwn(REASONS, reason);
      const isOfText = typeof given === "string" || words !== "";
      const isCalling = reason !== "" && calls.length > 0;
      if (isUsual && !isCalling && words === content && (reason || choice["finish_reason"] == null)) return [event];
      const parts = Array.isArray(pieces) ? pieces.filter(isRecord) : [];
      const told = parts.map(readCall).filter((call) => call !== undefined);
      if (reason) told.push(...emptyInputs());
      const plain = {
        ...choice,
        delta: {
          ...delta,
          ...((isOfText || Array.isArray(given)) && { content: words }),
          ...((reasoning || thought) && { reasoning_content: reasoning + thought }),
          tool_calls: told.length > 0 ? told : undefined,
        },
        message: undefined,
        finish_reason: reason ? (REASONS[reason] ?? reason) : null,
      };
      return [{ ...event, choices: [plain] }];
    },

    isOver: () => hasEnded,
    mayGoOn: () => endsWithWords,

    end(manner) {
      if (hasEnded || !hasSpoken || !(manner === "said" || seemsWhole(manner))) return [];
      hasEnded = true;
      const delta = { content: thoughts.rest(), ...(calls.length > 0 && { tool_calls: emptyInputs() }) };
      const reason = calls.length > 0 ? "tool_calls" : "stop";
      return [{ ...last, choices: [{ index: 0, delta, finish_reason: reason }] }];
    },
  };
}

const isEmpty = (delta: JsonRecord) =>
  Object.entries(delta).every(([name, value]) => name === "role" || !value || (Array.isArray(value) && !value.length));

/** Some give each piece of a call a new id, or its name once more, and others give several calls one place or one id. */
function beginsAnew(call: OpenCall, { id, name, input }: Record<"id" | "name" | "input", string>): boolean {
  if (!name || !call.name) return false;
  const isOther = id !== "" && id !== call.givenId;
  if (isWhole(call.input)) return isOther || input.trim() !== "";
  return name !== call.name || (isOther && !call.input && !input);
}

const isWhole = (input: string) => input.trimEnd().endsWith("}") && parseObject(input) !== undefined;
