/**
 * The strictest services refuse a request for one word that they do not know, or for a longer answer than they write, and
 * then every later one too. They name the word, and are asked without it.
 */
import type { HttpRequest } from "@riziro/desktop/network";
import { asText, isRecord } from "@riziro/shared";
import { isMissingThoughts, isThinkingSignatureError, type FailureKind } from "@riziro/shared/failures";
import { habitsOfModel } from "@riziro/shared/providers";
import type { LineAnswer } from ".";
import { parseObject } from "./parse-object";
import { modelAsked, sentText, speaksMessages } from "./sent-text";
import { inMessages, isThought, withEmptyThoughts } from "./shared-conversation";

type Body = Readonly<Record<string, unknown>>;
type Change = (body: Body) => Body;

const REFUSED = new Set([400, 422]);
/** Of these the request's words are not the reason. */
const FOR_ANOTHER_REASON: readonly (FailureKind | undefined)[] = [
  "no-money",
  "wrong-key",
  "used-up",
  "too-fast",
  "refused-content",
];
const MOST_CHANGES = 6;
/** Without them a request still means what it says. */
const DISPENSABLE =
  /^(?:stream_options|parallel_tool_calls|store|metadata|temperature|response_format|service_tier|tool_stream|prompt_cache_\w+|reasoning(?:_effort)?|thinking|enable_thinking|output_config|context_management|chat_template_kwargs)$/;
/** Of these the person chooses how much. A service that refuses one choice may take another. */
const CHOSEN = /^(?:reasoning(?:_effort)?|thinking|output_config)$/;
const LIMITS = ["max_tokens", "max_completion_tokens", "max_output_tokens"];
const UNKNOWN = /un(?:known|recogni[sz]ed|supported|expected)|not (?:supported|permitted|allowed)|不支持|未知/i;
/** Where a model's thoughts go back to it. Some refuse them there. */
const THOUGHTS = "reasoning_content";
/** A question that got no answer stands before the next one. */
const SAME_ROLE =
  /roles? must alternate|alternat\w+ (?:between )?(?:user|roles?)|(?:successive|consecutive) (?:user|assistant|messages)|连续/i;
const SHORTEST_LIMIT = 256;
/** The conversation is counted with its answer. The next one may leave more room. */
const OF_BOTH = /context.?(?:length|window|size|limit)|in the messages|上下文/i;

/** By model: what no service changes its mind about while the program runs. */
const learned = new Map<string, ReadonlySet<Change>>();

/** `ask` gives refusals that can be read more than once. */
export async function askInKnownWords(
  request: HttpRequest,
  ask: (request: HttpRequest) => Promise<LineAnswer>,
): Promise<LineAnswer> {
  const model = modelAsked(request);
  const lasting = new Set(learned.get(model));
  const changes = new Set(lasting);
  const known = lasting.size;
  for (let attempt = 0; ; attempt++) {
    const body = changes.size > 0 ? parseObject(sentText(request)) : undefined;
    const changed = body && [...changes].reduce<Body>((before, change) => change(before), body as Body);
    const answer = await ask(changed ? { ...request, body: JSON.stringify(changed) } : request);
    if (answer.status < 300 && lasting.size > known) learned.set(model, lasting);
    if (!REFUSED.has(answer.status) || attempt === MOST_CHANGES) return answer;
    if (FOR_ANOTHER_REASON.includes(answer.refusal?.kind)) return answer;
    const { text } = await answer.readText(Infinity);
    const asked = changed ?? ((parseObject(sentText(request)) ?? {}) as Body);
    const isUnclear = speaksMessages(request) && answer.refusal?.kind === "bad-request";
    const change = changeFor(text, asked, request) ?? (isUnclear && firstThatChanges(asked, [withoutInstructions]));
    if (!change) return answer;
    changes.add(change);
    if (!OF_BOTH.test(text) && change !== withoutThinking) lasting.add(change);
  }
}

/** No function in here may speak of the body: changes are kept, and would keep the whole conversation with them. */
function changeFor(refusal: string, body: Body, request: HttpRequest): Change | undefined {
  const isAnthropics = speaksMessages(request);
  if (isThinkingSignatureError(refusal)) {
    for (const thought of thoughtsIn(body)) refusedThoughts.add(signatureOf(thought));
    return firstThatChanges(body, [withoutRefusedThoughts]);
  }
  if (isMissingThoughts(refusal)) {
    const { signsThoughts } = habitsOfModel(String(body["model"]));
    return firstThatChanges(body, [...(signsThoughts ? [] : givingThoughts(isAnthropics)), withoutThinking]);
  }
  const mended = firstThatChanges(body, [
    ...(SAME_ROLE.test(refusal) ? [withoutNeighbours] : []),
    ...(refusal.includes(THOUGHTS) ? [withoutField] : []),
  ]);
  if (mended) return mended;
  const fields = Object.keys(body);
  const names = fields.filter((name) => isNamed(name, refusal));
  const word = names.find((name) => DISPENSABLE.test(name));
  if (word) {
    const refused = JSON.stringify(body[word]);
    const isMeant = (value: unknown) => !CHOSEN.test(word) || JSON.stringify(value) === refused;
    return (before) => (isMeant(before[word]) ? without(before, word) : before);
  }
  // Without them a long conversation costs many times as much, so one that has too many of them keeps them.
  if (/\bcache_control\b/.test(refusal) && UNKNOWN.test(refusal)) return withoutCacheMarks;
  const limit = LIMITS.find((name) => fields.includes(name));
  if (!limit || !(names.includes(limit) || /in the completion|output tokens/.test(refusal))) return undefined;
  const other = limit === "max_tokens" ? "max_completion_tokens" : "max_tokens";
  if (names.includes(limit) && UNKNOWN.test(refusal) && limit !== "max_output_tokens") {
    return (before) => (limit in before ? { ...without(before, limit), [other]: before[limit] } : before);
  }
  const wished = Number(body[limit]);
  const allowed = OF_BOTH.test(refusal) ? [] : (refusal.match(/\d+/g) ?? []).map(Number);
  const most = Math.max(...allowed.filter((number) => number >= SHORTEST_LIMIT && number < wished));
  if (most > 0) return (before) => (Number(before[limit]) > most ? { ...before, [limit]: most } : before);
  // Only Anthropic's protocol demands a limit.
  return isAnthropics ? undefined : (before) => without(before, limit);
}

/** Some name "reasoningEffort" where they were asked with "reasoning_effort" or "reasoning". */
function isNamed(field: string, refusal: string): boolean {
  const written = field.replace(/_([a-z])/g, (_, letter: string) => `(?:_${letter}|${letter.toUpperCase()})`);
  return new RegExp(`\\b${written}(?:\\b|(?=[A-Z]))`).test(refusal);
}

const firstThatChanges = (body: Body, changes: readonly Change[]): Change | undefined =>
  changes.find((change) => change(body) !== body);

/** With the calls, and where that is not enough everywhere. */
const givingThoughts = (isAnthropics: boolean): Change[] =>
  [false, true].map(
    (everywhere): Change =>
      (body) =>
        withEmptyThoughts(body, isAnthropics, everywhere),
  );

const without = (body: Body, name: string): Body =>
  Object.fromEntries(Object.entries(body).filter(([other]) => other !== name));

/** Cache marks stand wherever something ends that may be asked again. */
function withoutCacheMarks<Value>(value: Value): Value {
  const text = JSON.stringify(value, (name, part: unknown) => (name === "cache_control" ? undefined : part));
  return JSON.parse(text) as Value;
}

/**
 * Claude's program puts instructions between the messages, which only its maker's newest models know. Whoever refuses them
 * may say so in any words. They come in a message of the user's, behind the results of tools and before their words: these are to
 * be answered.
 */
function withoutInstructions(body: Body): Body {
  const { messages } = body;
  if (!Array.isArray(messages)) return body;
  const told: unknown[] = [];
  for (const message of messages as unknown[]) {
    if (!isRecord(message) || message["role"] !== "system") {
      told.push(message);
      continue;
    }
    const before = told.at(-1);
    const isUsers = isRecord(before) && before["role"] === "user";
    if (isUsers) told.pop();
    const said = isUsers ? partsOf(before["content"]) : [];
    const isResult = (part: unknown) => isRecord(part) && part["type"] === "tool_result";
    const results = said.filter(isResult);
    const words = said.filter((part) => !isResult(part));
    told.push({ role: "user", content: [...results, ...partsOf(message["content"]), ...words] });
  }
  return told.length < messages.length ? { ...body, messages: told } : body;
}

const partsOf = (content: unknown): unknown[] => (Array.isArray(content) ? content : [{ type: "text", text: content }]);

/** What one side says in several messages, it says in one. */
function withoutNeighbours(body: Body): Body {
  const { messages } = body;
  if (!Array.isArray(messages)) return body;
  const joined: unknown[] = [];
  for (const message of messages as unknown[]) {
    const before = joined.at(-1);
    const isSame = isPlain(message) && isPlain(before) && message["role"] === before["role"];
    if (isSame) joined.push({ ...joined.pop()!, content: joinContents(before["content"], message["content"]) });
    else joined.push(message);
  }
  return joined.length < messages.length ? { ...body, messages: joined } : body;
}

const isPlain = (message: unknown): message is Body =>
  isRecord(message) && /^(?:user|assistant)$/.test(String(message["role"])) && !message["tool_calls"];

function joinContents(...contents: unknown[]): unknown {
  if (contents.every((content) => typeof content === "string")) return contents.join("\n\n");
  return contents.flatMap(partsOf);
}

/**
 * Without thinking, calls may stand there without thoughts. Only in this request: the model is to think in all others.
 */
const withoutThinking: Change = (body) => ("thinking" in body ? without(body, "thinking") : body);
const withoutField: Change = (body) =>
  inMessages(body, (message) => (THOUGHTS in message ? without(message, THOUGHTS) : message));

/** By their signatures. Somebody else has signed them, and they come again with all that their conversation asks. */
const refusedThoughts = new Set<string>();
const signatureOf = ({ signature, data }: Body) => asText(signature ?? data);
const isRefused = (part: unknown) => isRecord(part) && isThought(part) && refusedThoughts.has(signatureOf(part));
const thoughtsIn = ({ messages }: Body): Body[] =>
  (Array.isArray(messages) ? messages : []).flatMap((message: unknown) =>
    isRecord(message) && Array.isArray(message["content"]) ? message["content"].filter(isRecord).filter(isThought) : [],
  );

const withoutRefusedThoughts: Change = (body) =>
  inMessages(body, (message) => {
    const { content } = message;
    if (!Array.isArray(content) || !content.some(isRefused)) return message;
    const others = content.filter((part: unknown) => !isRefused(part));
    return others.length > 0 ? { ...message, content: others } : undefined;
  });
