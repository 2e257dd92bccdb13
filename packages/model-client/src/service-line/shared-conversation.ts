/**
 * A conversation goes from model to model, and some refuse what others have left in it, now and with every later message.
 * So each is told it as it takes it.
 */
import type { HttpRequest } from "@riziro/desktop/network";
import { isRecord } from "@riziro/shared";
import { habitsOfModel, type ModelHabits } from "@riziro/shared/providers";
import { openAiResponses } from "../protocols/openai-responses";
import { plainCallId } from "./call-ids";
import { parseObject } from "./parse-object";
import { modelIn, sentText, sentWords, speaksMessages } from "./sent-text";

type Body = Readonly<Record<string, unknown>>;

/** Where the protocols name a call: in their messages, and some in the parts of those. */
const IDS = /"(?:id|tool_use_id|tool_call_id)" ?: ?"([^"]*)"/g;
/** In Responses each entry has an id of its own too. */
const IDS_OF_RESPONSES = /"call_id" ?: ?"([^"]*)"/g;

export function asItsModelTakes(request: HttpRequest): HttpRequest {
  const words = sentWords(request);
  // Most requests of a conversation without calls hold nothing of the kind, and are long all the same.
  if (!words.includes('"tool_') && !words.includes('"function_call')) return request;
  const habits = habitsOfModel(modelIn(request));
  const text = sentText(request);
  const ids = openAiResponses.ownPath.test(request.url) ? IDS_OF_RESPONSES : IDS;
  const hasOddIds = [...text.matchAll(ids)].some(([, id]) => !habits.callIds.test(id!));
  const body = hasOddIds || habits.wantsThoughts ? (parseObject(text) as Body | undefined) : undefined;
  if (!body) return request;
  const named = hasOddIds ? withCallIds(body, habits) : body;
  const told = habits.wantsThoughts ? withEmptyThoughts(named, speaksMessages(request)) : named;
  return told === body ? request : { ...request, body: JSON.stringify(told) };
}

/** Answers the same body where nothing had to be changed. */
function withCallIds(body: Body, { callIds }: ModelHabits): Body {
  const known = (id: unknown) => (typeof id === "string" && !callIds.test(id) ? plainCallId(id) : id);
  const renamed = (part: Body, name: string): Body => (name in part ? { ...part, [name]: known(part[name]) } : part);
  return inMessages(body, (message) => {
    const { type, content, tool_calls: calls } = message;
    if (/^function_call/.test(String(type))) return renamed(message, "call_id");
    if (Array.isArray(calls)) {
      return { ...message, tool_calls: calls.map((call: unknown) => (isRecord(call) ? renamed(call, "id") : call)) };
    }
    if (!Array.isArray(content)) return renamed(message, "tool_call_id");
    const parts = content.map((part: unknown) => {
      if (!isRecord(part)) return part;
      return part["type"] === "tool_use" ? renamed(part, "id") : renamed(part, "tool_use_id");
    });
    return { ...renamed(message, "tool_call_id"), content: parts };
  });
}

const EMPTY_THOUGHT = { type: "thinking", thinking: "", signature: "" };
export const isThought = ({ type }: Body): boolean => /^(?:redacted_)?thinking$/.test(String(type));

/** While it does not think, a model wants none. `everywhere`: also where nothing was called. */
export function withEmptyThoughts(body: Body, isAnthropics: boolean, everywhere = false): Body {
  const { thinking } = body;
  if (isRecord(thinking) && thinking["type"] === "disabled") return body;
  return inMessages(body, (message) => {
    const { role, content, tool_calls: calls } = message;
    if (role !== "assistant") return message;
    if (!isAnthropics) {
      return "reasoning_content" in message || !(everywhere || calls) ? message : { ...message, reasoning_content: "" };
    }
    const parts = Array.isArray(content) ? content.filter(isRecord) : [{ type: "text", text: content }];
    const isCall = parts.some(({ type }) => type === "tool_use");
    return parts.some(isThought) || !(everywhere || isCall)
      ? message
      : { ...message, content: [EMPTY_THOUGHT, ...parts] };
  });
}

/** `change` answers the very same message where it changes nothing, and nothing for one that has to go. */
export function inMessages(body: Body, change: (message: Body) => Body | undefined): Body {
  const name = Array.isArray(body["input"]) ? "input" : "messages";
  const messages = body[name];
  if (!Array.isArray(messages)) return body;
  const changed = messages.map((message: unknown) => (isRecord(message) ? change(message) : message));
  const isSame = changed.every((message, place) => message === messages[place]);
  return isSame ? body : { ...body, [name]: changed.filter((message) => message !== undefined) };
}
