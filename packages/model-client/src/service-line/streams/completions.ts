/** OpenAI's older protocol. */
import { asText, isRecord } from "@riziro/shared";
import { createThoughtReader } from "@riziro/shared/thoughts";
import { parseObject } from "../failure-in";
import type { Sent } from "../sent-text";
import { createIds, type JsonRecord, type Translator } from ".";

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

export function translateCompletions(sent: Sent): Translator {
  const idFor = createIds(sent);
  const thoughts = createThoughtReader();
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
      call = { id: idFor(part.id), place: index, givenId: part.id, name: "", input: "" };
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
    read(event) {
      const { choices } = event;
      const choice: unknown = Array.isArray(choices) ? choices[0] : undefined;
      if (!isRecord(choice)) return [event];
      last = event;
      // Some repeat in the end all that they have said.
      const said = choice["delta"] ?? (hasSpoken ? {} : choice["message"]);
      const delta = isRecord(said) ? said : {};
      const { tool_calls: pieces, content } = delta;
      const reason = asText(choice["finish_reason"]);
      const { thought, text } = thoughts.read(asText(content));
      const words = reason ? text + thoughts.rest() : text;
      hasSpoken = true;
      hasEnded ||= reason !== "";
      const isUsual = said === choice["delta"] && !Array.isArray(pieces) && !Object.hasOwn(REASONS, reason);
      const isOfText = typeof content === "string" || words !== "";
      if (isUsual && words === asText(content) && (reason || choice["finish_reason"] == null)) return [event];
      const given = Array.isArray(pieces) ? pieces.filter(isRecord) : [];
      const told = given.map(readCall).filter((call) => call !== undefined);
      const plain = {
        ...choice,
        delta: {
          ...delta,
          ...(isOfText && { content: words }),
          ...(thought && { reasoning_content: thought }),
          tool_calls: told.length > 0 ? told : undefined,
        },
        message: undefined,
        finish_reason: reason ? (REASONS[reason] ?? reason) : null,
      };
      return [{ ...event, choices: [plain] }];
    },

    end(isSaid) {
      if (!isSaid || hasEnded || !hasSpoken) return [];
      const reason = calls.length > 0 ? "tool_calls" : "stop";
      return [{ ...last, choices: [{ index: 0, delta: { content: thoughts.rest() }, finish_reason: reason }] }];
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
