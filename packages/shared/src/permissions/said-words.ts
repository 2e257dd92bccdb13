/**
 * What people mean who answer in words of their own. A yes says nothing else: each of its words has to be known, and they
 * have to agree together. What asks back, hesitates, sets a condition or says two things at once is unclear, and neither
 * allows nor refuses.
 */
import { agrees, hearsOnly } from "./said-consent";
import { inWordsOfHere, knownAt, knownWord, type KnownWord } from "./said-vocabulary";

export type Meaning =
  | "yes"
  /** And they do not want to be asked again. */
  | "always"
  | "no"
  /** Not now. */
  | "wait"
  /** Something of their own, for the agent to read: what it has asked for is not wanted as it is. */
  | "wish"
  | "unclear";

const SIGNS: readonly (readonly [RegExp, string])[] = [
  [/\b(?:yes|ok(?:ay)?|sure),? (?:and )?do(?: not|n['’]?t) ask(?: me)?(?: again)?\b/gu, "允许，不用再问"],
  [/\bno (?:problem|worries|objection)s?(?: at all)?\b|[冇木米么莫无没](?:得|啥|什么|任何|有任何)?问题/gu, "没问题"],
  [/\bnot (?:now|yet)\b|\b(?:(?:give me|just) )?(?:one|a) (?:sec|second|moment|minute)\b/gu, "等等"],
  [/\b(?:hold on|hang on|let me (?:check|think|see|look|ask|read|review))\b/gu, "等等"],
  [
    /\b(?:do not|don['’]?t|not|never) (?:allow|approve|accept|agree|confirm)\w*|\babsolutely not\b|\bno way\b/gu,
    "不行",
  ],
  [
    /\b(?:(?:sounds|looks|seems) (?:good|fine|great|ok(?:ay)?)(?: to me)?|(?:that|it)['’]?s (?:fine|good|great)|(?:good|fine|ok(?:ay)?) (?:by|for|with) me|works for me|good to go|go (?:ahead|on|for it))\b/gu,
    "ok",
  ],
  [/\bas you (?:wish|like)\b|\bup to you\b|\byour call\b/gu, "随你"],
  [/\byou (?:can|may)\b(?! ?not|['’]?t)/gu, "可以"],
  [/\b(?:yes[, ]+)?of course\b|\bsure thing\b|\b(?:yes{2,}|ok{2,}|yea)\b/gu, "ok"],
  [/\bnever ?mind\b|\bnvm\b|\bforget it\b|\bno{2,}\b/gu, "算了"],
  [/(?:现在|目前|这会儿)(?:还|先)?不(?:行|要|方便|可以)|不是现在/gu, "等等"],
  // "按照你的计划来"
  [
    /(?:按照?|照)[你您]?[说讲提]?的?(?:计划|方案|思路|办法|想法|建议)|(?:按照?|照)[你您](?:[说讲提]的|的(?:来|意思))/gu,
    "照做",
  ],
  // "跑没跑"
  [/(?<![不没别])(?![不没别])(\p{Script=Han}{1,2})[不没]\1/gu, "?"],
  [/\byeah,? right\b|\bconfirm it\b/gu, "?"],
  // "我看过了，可以"
  [/(?<!\p{L})(?:我|都|已经?|全部?){0,4}(?:看|检查|确认|核对|考虑|想|问)[过好完]?了(?=[\s,;。]+\p{L})/gu, ""],
  // Cantonese
  [/唔该晒?/gu, "谢谢"],
  [/(?:唔好|咪)住|等阵先?|等埋/gu, "等等"],
  [/唔(?=\p{Script=Han})/gu, "不"],
  // "我先问问领导"
  [
    /(?<![帮给替为跟和])(?:让|容|等)?我们?(?:先|再|去|得|需要|要){0,4}(?:([看想问查])一?\1|(?:看|想|问|查|检查|核对|研究|商量|讨论|考虑|了解|确认)一?下|考虑)|(?:需要|得|要|先|再)确认一?下/gu,
    "等等",
  ],
  [/不过(?![关审期])/gu, "，但是"],
  // A slip: 执行把
  [/(?<=\p{Script=Han})(?<![第十选百千项条步])[把八巴](?![\p{L}\d])/gu, "吧"],
  [/(继续|接着)([做干来跑]?)[\s,]*(?:别|不要|不)停(?![\p{Script=Han}])/gu, "$1$2"],
  [/百分之?百|100%/gu, "完全"],
  [/计画/gu, "计划"],
  [/(?<!\d)\+1(?!\d)/gu, "，好，"],
  [/h{2,}/gu, "h"],
  [/不\s*ok|\bnot ok(?:ay)?\b/gu, "不行"],
  [/\[(?:ok|强|赞|好的|耶|鼓掌)\]|[👍👌✅🆗🙆👏💯✔✓√☑]/gu, "，好，"],
  [/\[(?:弱|不|no)\]|[👎❌🙅🚫✖✗✘×⛔🛑🈲]/gu, "，不要，"],
  [/[✋⏸]/gu, "，等等，"],
  [/\[(?:疑问|疑惑|思考|问号)\]|[🤔❓❔🤨😕🧐]/gu, "?"],
  [/\[\p{Script=Han}{1,4}\]/gu, ""],
  // (•̀ω•́)
  [/\p{L}?\([^()\p{Script=Han}a-z\d]+\)\p{L}?/gu, "，"],
];
const UNSURE = /[?⁇…吗]|^再|\.{2,}|。{2,}|么[\p{P}\s]*$/u;
/** What comes after a yes, and takes some of it back or adds to it. */
const TURNS =
  /但|可是|不过|然而|另|还|除|只|第|前[两二三几\d]|改|换|加|留|先|记得|注意|小心|顺便|告诉|通知|其他|其它|别的|部分|基本|原则|把|照|按(?![钮键])|but|only|except|first|also/;
const TURNS_AT_ONCE = new RegExp(`^(?:${TURNS.source})`);
/** "同意书", "成都" and "算了一下" are neither yes nor no. */
const NAMES =
  /^(?:(?:同意|允许|许可|批准|确认|确定|取消|拒绝|停止)(?:书|栏|率|人|证|函|码|信|邮件|按钮|键|框|页|名单|列表)|成都|行动|停用|不等式|是否|别的|算了一下)/u;
/** Before what nobody knows here they speak of something else: "支持导出", "取消按钮", "看看目录". */
const TAKES_OBJECT =
  /^(?:支持|通过|确认|确定|需要|必须|取消|停止|终止|中断|跳过|放弃|反对|禁止|拒绝|没有?|停|等|安排)$/;
const WAITS = /^(?:先[别不]|等|稍|暂停|停|慢着)/;
/** "等领导批", "我先备份一下" */
const PUTS_OFF = /^[再先稍请你那]*(?:等(?![于级式价额比同号距高宽])|我们?(?:得|要)?[先再])[^\p{P}\n]*$/u;
/** "1" and "第二个" name what nobody has offered. */
const PLACES = /^[\d第个选和前后最一二两三四五六七八九十]+$/;
/** Who agrees with a word that nobody knows here is asked once more. A longer text is for the agent. */
const SHORT = 6;
/** So short a word may be a yes of some place, or of another language, or a slip of the keys. */
const TINY = /^(?:\p{Script=Han}{1,2}|[a-z]{1,3}|[\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}ー]{1,6})$/u;

const plainWords = (text: string): string =>
  SIGNS.reduce(
    (all, [signs, word]) => all.replace(signs, word),
    inWordsOfHere(text.normalize("NFKC").toLowerCase()),
  ).replaceAll(/['’]/g, "");

type Kind = KnownWord["kind"];
const REPLIES: readonly (Kind | undefined)[] = ["yes", "always", "no", "wait"];

/** "这会影响线上吗？", "只删日志": nothing but the request can be meant. */
const ASKS_ABOUT_IT =
  /^(?:那|所以|请问|真的)*(?:这(?!周|月|年)|不?会(?!议|员|计|话)|有(?:没有|什么)?(?:什么)?(?:风险|危险|影响|问题)|安全|危险|影响|为什么|为啥|为何|凭什么|干嘛|什么意思|啥意思|(?:why|what|is|will|does) (?:is |does |would )?(?:this|it|that)\b).*(?:[?吗呢么]|什么|啥|为何)|^is (?:this|it|that) |^(?:为什么|为啥|凭什么|什么意思|啥意思)[\p{P}\s]*$/u;
const RESTRICTS =
  /^(?:只(?!是|有)|仅|除了?(?!法))|(?:就|再|才能?|后)(?:执行|继续)|(?:可以|不行|同意)[的吧了]*(?:[\p{P}\s]|$)/u;
/** What is longer comes next. */
const SHORT_REPLY = 20;

/** Whether it speaks to what was asked. Who begins otherwise, and is free to say anything, may want something else. */
export function isReply(text: string): boolean {
  const said = plainWords(text);
  const words = wordsIn(said);
  const rest = restOf(words);
  if (!rest || PLACES.test(rest) || TINY.test(rest) || ASKS_ABOUT_IT.test(said)) return true;
  if (said.length <= SHORT_REPLY && (PUTS_OFF.test(said) || RESTRICTS.test(said))) return true;
  const clause = said.split(/[\p{P}\n]+/u).find((part) => part.trim()) ?? "";
  const isAgreed = !restOf(wordsIn(clause)) && ["yes", "always"].includes(meaningOf(clause));
  return isAgreed || REPLIES.includes(words.find(({ kind }) => kind !== "aside")?.kind);
}

export function meaningOf(text: string): Meaning {
  const said = plainWords(text);
  const words = wordsIn(said);
  const rest = restOf(words);
  const has = (...some: Kind[]) => words.some(({ kind }) => kind && some.includes(kind));
  const isUnsure = UNSURE.test(said);
  if (rest) {
    if (PUTS_OFF.test(said) && !has("yes")) return "wait";
    if (PLACES.test(rest) && !has("yes", "no")) return "unclear";
    if (isUnsure || has("no") || rest.length > SHORT || TURNS.test(rest) || hasObject(words)) return "wish";
    return has("wait") ? "wait" : has("yes", "deed") || TINY.test(rest) ? "unclear" : "wish";
  }
  if (isUnsure || has("unclear") || isTurnedRound(words)) return "unclear";
  // "对" alone has to end a sentence, and "对对对" need not.
  const isSaidAgain = (at: number) => [at - 1, at + 1].some((near) => words[near]?.text === words[at]!.text);
  const parts = words.map(({ part }, at) => (part === "S" && isSaidAgain(at) ? "E" : part)).join("");
  if (has("no")) return has("act") ? "wish" : has("yes") && !hearsOnly(parts) ? "unclear" : "no";
  if (has("wait")) return has("yes") ? "unclear" : "wait";
  if (!agrees(parts) || (has("act") && !has("yes"))) return "unclear";
  return has("always") ? "always" : "yes";
}

interface Word {
  text: string;
  /** Undefined for what says something of its own. */
  kind: Kind | undefined;
  part: string;
}

/** "不是不行" refuses nothing, and "执行不" asks. */
const isTurnedRound = (words: readonly Word[]): boolean =>
  words.some(({ kind, text }, at) => {
    const before = words[at - 1];
    if (kind !== "no" || !before || before.part === ",") return false;
    const isLast = (words[at + 1]?.part ?? ",") === ",";
    return before.kind === "no"
      ? before.text !== text && /^不./.test(text) && /^(?:不|没|别)/.test(before.text)
      : isLast && /^(?:不|没|没有|否)$/.test(text) && /^[DLRESFUG]$/.test(before.part);
  });

/** "运行测试": they say what is to be done, and what with. */
const hasObject = (words: readonly Word[]): boolean =>
  words.some(
    ({ kind }, at) =>
      !kind && ["deed", "act"].includes(words[at - 1]?.kind ?? "") && restOf(words.slice(at, at + 2)).length > 1,
  );

const restOf = (words: readonly Word[]): string => words.flatMap(({ kind, text }) => (kind ? [] : text)).join("");

const PAUSE: Word = { text: "", kind: "aside", part: "," };

/** A blank between foreign words is no pause. */
const RUNS = /\p{Script=Han}+|[^\P{L}\p{Script=Han}]+|\d+|(?:(?<![a-z])\s|\s(?![a-z])|[^\p{L}\d\s])+/gu;

/** A foreign word is known as a whole, or not at all. */
const wordsIn = (said: string): Word[] =>
  (said.match(RUNS) ?? []).flatMap((run) =>
    /^\p{Script=Han}/u.test(run) ? chineseWordsIn(run) : /^[\p{L}\d]/u.test(run) ? wordOf(run) : PAUSE,
  );

const wordOf = (text: string): Word => ({ text, kind: undefined, part: "?", ...knownWord(text) });

const segmenter = new Intl.Segmenter("zh", { granularity: "word" });

function chineseWordsIn(run: string): Word[] {
  const words: Word[] = [];
  const begins = new Set(Array.from(segmenter.segment(run), ({ index }) => index));
  let at = 0;
  while (at < run.length) {
    const after = run.slice(at);
    const [name] = NAMES.exec(after) ?? [];
    const text = name ?? knownAt(after) ?? after[0]!;
    at += text.length;
    const next = run.slice(at);
    const isBeforeUnknown = next !== "" && !knownAt(next) && !TURNS_AT_ONCE.test(next);
    const isAfterUnknown = words.length > 0 && !words.at(-1)!.kind;
    // "完成" and "成绩" hold no yes, and "别墅" no refusal.
    const isPart = /^[不别甭莫]$/.test(text)
      ? isBeforeUnknown && !begins.has(at)
      : text.length === 1 && (isBeforeUnknown || isAfterUnknown);
    const word = name ? { text, kind: undefined, part: "?" } : wordOf(text);
    const takesObject = TAKES_OBJECT.test(text) || (word.kind === "wait" && !WAITS.test(text));
    const isOther = word.kind !== "aside" && (isPart || (isBeforeUnknown && takesObject));
    words.push(isOther ? { ...word, kind: undefined } : word);
  }
  return words;
}
