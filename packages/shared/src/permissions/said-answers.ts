/** What people mean who answer an agent in words of their own. */
import type { UserQuestion } from "../messages";
import { bareWords } from "../bare-words";
import { plainTextOf } from "../plain-text";
import { answerToQuestion } from "./person-requests";

type Verdict = "allow" | "always" | "deny";

const VERDICTS: readonly (readonly [Verdict, RegExp])[] = [
  ["always", /^(?:本次会话)?(?:总是|始终|一直|都)(?:允许|同意|可以)$/],
  ["deny", /^(?:拒绝|不(?:允许|同意|批准|可以|行|要|用|对)?|别|否|取消|算了|no|n)(?:了|的|吧)?$/],
  ["allow", /^(?:允许|同意|批准|确认|可以|好|行|是|对|嗯+|继续|执行|没问题|okay|ok|yes|y)(?:的|了|吧|啊|呀|执行)*$/],
];

/** Undefined for whoever says more than that. */
export function verdictIn(text: string): Verdict | undefined {
  const said = bareWords(text);
  return VERDICTS.find(([, words]) => words.test(said))?.[0];
}

const plain = (text: string) => plainTextOf(text).normalize("NFKC").trim().toLowerCase();

/** The options that somebody has named, by their numbers or words. None when they say something of their own. */
export function optionsIn({ options, multiSelect }: UserQuestion, text: string): string[] {
  const find = (said: string) =>
    options.find(({ label }) => plain(label) === plain(said)) ??
    (/^\d+$/.test(said) ? options[Number(said) - 1] : undefined);
  const whole = find(text.normalize("NFKC").trim());
  if (whole) return [whole.label];
  const parts = text
    .normalize("NFKC")
    .split(/[\s,、;.。和]+/)
    .filter(Boolean);
  const found = parts.flatMap((part) => find(part)?.label ?? []);
  return found.length === parts.length && (multiSelect || found.length === 1) ? found : [];
}

export function answerIn(question: UserQuestion, text: string): string {
  const selected = optionsIn(question, text);
  return answerToQuestion(question, selected, selected.length > 0 ? "" : text);
}
