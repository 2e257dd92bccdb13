/** What somebody's own words make of a request, wherever they answer it. */
import type { AnswerTo, PermissionRequest, PersonAnswer, UserQuestion } from "../messages";
import { plainTextOf } from "../plain-text";
import { answerTo, answerToQuestion, byKind } from "./person-requests";
import { spelledOut } from "./requested-call";
import { meaningOf } from "./said-words";

type SaidToPermission = AnswerTo["permission"] & {
  /** They have said what to do instead, which the agent has to read. */
  isWish: boolean;
};

/** For who has said neither yes nor no, nor what they want. The request waits on. */
export const ASKED_BACK =
  "这还不算回答，请求继续等你。要它这样做就回复“可以”，不要就回复“不行”，也可以直接写出要怎么做。";

export function saidToPermission(
  { alwaysAllows }: Pick<PermissionRequest, "alwaysAllows">,
  text: string,
): SaidToPermission | undefined {
  const meaning = meaningOf(text);
  if (meaning === "unclear" || meaning === "wait") return undefined;
  const isAllowed = meaning === "yes" || meaning === "always";
  const alwaysAllow = meaning === "always" && alwaysAllows !== undefined;
  return { behavior: isAllowed ? "allow" : "deny", alwaysAllow, isWish: meaning === "wish" };
}

/** Words alone never give an agent every right. */
export function saidToPlan(text: string): AnswerTo["plan"] | undefined {
  const said = saidToPermission({}, text);
  if (!said) return undefined;
  if (said.isWish) return { action: "feedback", feedback: text };
  return { action: said.behavior === "allow" ? "approve_edit" : "deny" };
}

const plain = (text: string) => plainTextOf(text).normalize("NFKC").trim().toLowerCase();

/** "只要第二个" */
const ORDINAL = /^(?:就|只|选|要|用)*第([1-9一二三四五六七八九])[个個项項种種条條]?$/;
const NUMBERS = /\d+(?:\.\d+)?|[一二两三四五六七八九十百千万]+/g;

/** Where the options are amounts, "3" is one, and not the third of them. */
export function hasPlaces({ options }: UserQuestion): boolean {
  const labels = options.map(({ label }) => plain(label));
  const kinds = new Set(labels.map((label) => label.replaceAll(NUMBERS, "")));
  return kinds.size === labels.length && !labels.some((label) => /^\d/.test(label));
}

/** The options that somebody has named, by their numbers or words. None when they say something of their own. */
export function optionsIn(question: UserQuestion, text: string): string[] {
  const { options, multiSelect } = question;
  function find(said: string) {
    const [, ordinal] = ORDINAL.exec(said) ?? [];
    if (ordinal) return options["一二三四五六七八九123456789".indexOf(ordinal) % 9];
    const named = options.find(({ label }) => plain(label) === plain(said));
    if (named || !/^\d+(?:\.\d+)?$/.test(said)) return named;
    if (hasPlaces(question)) return /^\d+$/.test(said) ? options[Number(said) - 1] : undefined;
    const equal = options.filter(({ label }) => Number(/\d+(?:\.\d+)?/.exec(plain(label))?.[0]) === Number(said));
    return equal.length === 1 ? equal[0] : undefined;
  }
  const said = text.normalize("NFKC").trim();
  const whole = find(said) ?? find(said.replace(/[.。!]+$/, ""));
  if (whole) return [whole.label];
  const parts = said.split(/[\s,、;。和]+/).filter(Boolean);
  const found = parts.flatMap((part) => find(part)?.label ?? []);
  return found.length === parts.length && (multiSelect || found.length === 1) ? found : [];
}

/** Not when it neither agrees nor refuses where that is asked. */
export const isAnswer = (question: UserQuestion, text: string): boolean =>
  text.trim() !== "" && (!question.isConsent || saidToConsent(question, text) !== undefined);

export function answerIn(question: UserQuestion, text: string): string {
  const selected = optionsIn(question, text);
  return answerToQuestion(question, selected, selected.length > 0 ? "" : text);
}

/** "确定取消订单吗？": there "可以，取消吧" agrees, and "取消" alone may mean the order or the question. */
const ENDINGS = /取消|放弃|停止|终止|中止|拒绝/g;

export function saidToConsent(question: UserQuestion, answer: string): SaidToPermission | undefined {
  const place = question.options.findIndex(({ label }) => label === optionsIn(question, answer)[0]);
  if (place < 0) {
    const asked: readonly string[] = question.question.match(ENDINGS) ?? [];
    return saidToPermission(
      {},
      answer.replaceAll(ENDINGS, (word) => (asked.includes(word) ? "" : word)),
    );
  }
  return { behavior: place === 0 ? "allow" : "deny", alwaysAllow: false, isWish: false };
}

interface SaidAnswer {
  /** Something goes on because of it that the agent has asked leave for. */
  isYes: boolean;
  /** The agent has to read the words themselves before the answer lets it go on. */
  isWish: boolean;
  /** For who has said it, in a few words. */
  outcome: string;
  answer: PersonAnswer;
}

/**
 * What somebody's words answer. `before`: what they have said to the questions before this one. Undefined when it is neither
 * yes nor no.
 */
export const saidTo = byKind<SaidAnswer | undefined, [text: string, before?: readonly string[]]>({
  permission(request, text) {
    const said = saidToPermission(request, text);
    if (!said) return undefined;
    const { isWish, ...answer } = said;
    const isYes = answer.behavior === "allow";
    const decision = !isYes ? "🚫 已拒绝" : answer.alwaysAllow ? "✅ 本次会话总是允许" : "✅ 已允许";
    return {
      isYes,
      isWish,
      outcome: `${decision}：${spelledOut(request.description)}`,
      answer: answerTo(request, answer),
    };
  },
  question(request, text, before = []) {
    const { questions } = request;
    const question = questions[before.length]!;
    if (!isAnswer(question, text)) return undefined;
    const answers = [...before, answerIn(question, text)];
    const given = questions.map(({ question }, place) => [question, answers[place] ?? ""] as const);
    return {
      isYes: question.isConsent === true && saidToConsent(question, text)?.behavior === "allow",
      isWish: false,
      outcome: "✅ 已回答",
      answer: answerTo(request, { answers: Object.fromEntries(given) }),
    };
  },
  plan(request, text) {
    const said = saidToPlan(text);
    if (!said) return undefined;
    const isYes = said.action === "approve_edit";
    return {
      isYes,
      isWish: false,
      outcome: isYes ? "✅ 已批准计划，开始执行" : said.feedback ? "✅ 已转告修改意见" : "🚫 已拒绝计划",
      answer: answerTo(request, said),
    };
  },
});
