/** The sentence and the codes of a refusal, out of whatever its service or a gateway has packed them in. */
import { asText, asTextOrNumber, isRecord, parseJson } from "@riziro/shared";
import { describePage, isPage } from "../foreign-text";

interface Said {
  /** The service's own sentence. Empty when it has none. */
  words: string;
  codes: string[];
  /** As the body names it; 0 when it does not. */
  status: number;
  /** All in which it may say when to ask again. */
  times: string;
}

const SENTENCES =
  /^(?:message|msg|err(?:or)?_?msg|error_?message|status_?msg|detail|details|error_description|raw|error|reason|title)$/i;
const CODES =
  /^(?:code|_*type|status|reason|err(?:or)?_?code|status_?code|http_?code|error_?type|finish_reason|block_?reason)$/i;
const TIMES = /retry|reset/i;
/** What gateways say instead of what they have been told. */
const SAYS_NOTHING = /^(?:provider returned error|openai_error|error|null|unknown|bad_response_status_code|\d*)\.?$/i;
/** "<400> InternalError.Algo.InvalidParameter: …" */
const STATUS_BEFORE = /^<(\d{3})>/;
const DEEPEST = 6;

type Found = Record<"sentences" | "codes" | "times", string[]>;

export function readSaid(text: string): Said {
  const inPlain = (words: string): Said => ({ words: plain(words), codes: [], status: 0, times: words });
  if (isPage(text)) return inPlain(describePage(text));
  const body = parseJson(text);
  if (body === undefined && /^\s*[{[]/.test(text)) return inPlain(firstSentenceIn(text));
  if (typeof body !== "object" || body === null) return inPlain(String(body ?? text));
  const found: Found = { sentences: [], codes: [], times: [] };
  collect(body, found);
  const { sentences, codes, times } = found;
  const words = sentences.find((sentence) => !SAYS_NOTHING.test(sentence)) ?? sentences.find(Boolean) ?? "";
  const [, inWords] = STATUS_BEFORE.exec(words) ?? [];
  const status = [...codes, inWords].map(Number).find((code) => code >= 400 && code <= 599) ?? 0;
  return {
    words: plain(words),
    codes: codes.filter((code) => !/^\d+$/.test(code)),
    status,
    times: [...sentences, ...times].join("\n"),
  };
}

/** The part of any answer that a person can read. */
export const excerpt = (text: string, length: number): string => (readSaid(text).words || plain(text)).slice(0, length);

/**
 * Some repeat the whole conversation that they refuse, and then only the begin of it has been read. What the person has
 * said there tells nothing about the failure.
 */
function firstSentenceIn(cut: string): string {
  const pairs = [...cut.slice(0, 4_000).matchAll(/"(\w{1,30})" ?: ?("(?:[^"\\]|\\.)+")/g)];
  const [, , sentence = ""] = pairs.find(([, name = ""]) => SENTENCES.test(name)) ?? [];
  return asText(parseJson(sentence));
}

/** Nearer ones first: what lies deeper only explains them. */
function collect(value: unknown, found: Found, depth = 0): void {
  if (depth > DEEPEST) return;
  const parts = Array.isArray(value)
    ? value.map((part: unknown) => ["", part] as const)
    : Object.entries(value as object);
  const deeper: unknown[] = [];
  for (const [name, part] of parts as [string, unknown][]) {
    const text = asTextOrNumber(part);
    if (text && TIMES.test(name)) found.times.push(`"${name}": "${text}"`);
    // Anthropic's protocol calls every failure so.
    const isEnvelope = name === "type" && text === "error";
    if (CODES.test(name) && /^[!-~]+$/.test(text) && !isEnvelope) found.codes.push(text);
    else if (SENTENCES.test(name) && text) {
      const packed = packedIn(text);
      if (packed) deeper.push(packed);
      else found.sentences.push(text);
    } else if (isRecord(part) || Array.isArray(part)) deeper.push(part);
  }
  for (const part of deeper) collect(part, found, depth + 1);
}

/** Many a gateway puts the whole answer of another into its own sentence. */
function packedIn(text: string): object | undefined {
  const begin = text.search(/[[{]\s*["{]/);
  const value = begin < 0 ? undefined : parseJson(text.slice(begin, text.search(/[}\]][^}\]]*$/) + 1));
  return typeof value === "object" && value !== null ? value : undefined;
}

/** "[1310][您已达到每周使用上限][20261231]": some put a code and an id beside it. */
const IN_BRACKETS = /^\[\d+\]\[(.+)\]\[\w+\]$/;

const plain = (text: string) => text.replace(/\s+/g, " ").trim().replace(IN_BRACKETS, "$1");
