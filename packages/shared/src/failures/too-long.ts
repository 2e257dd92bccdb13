/**
 * Whether a service has refused a conversation for its length. Each says so in words of its own, and so does every
 * gateway before it. What they have in common: one sentence names what goes to the model, how it is measured, and that
 * this is more than the model takes.
 */
import { anyOf } from "./any-of";

/** By these words alone, wherever they stand. */
const SAYS_SO = anyOf(
  /prompt_too_long|context_length_exceeded|model_context_window_exceeded|request_too_large|\bn_ctx\b/,
  /too many tokens\W{1,3}\d(?!.*(?:minute|second|day))/,
  /reduce the length of the (?:messages|prompt|input)|shorten (?:the|your) (?:messages|prompt|input|conversation)|range of input length/,
);

/** What goes to the model. */
const ASKED = anyOf(
  /\b(?:prompts?|inputs?|context|contextwindow\w*|conversation|chat|messages?|questions?|history|request(?:ed)?|total|sequence|tokens? (?:count|ids|indices)|text tokens)\b/,
  /(?:prompt|input|context|seq|total|model)_\w+/,
  /提示词?|输入|上下文|对话|会话|历史|消息|问题|请求|总 ?(?:长度|token)/,
);
/** What is counted in it. */
const MEASURE = anyOf(
  /\btokens?\b|_tokens?\b|_len(?:gth)?\b|\b(?:length|long|longer|size|window|large|larger)\b|context.{0,3}limit|context\W{1,3}\d|max(?:imum)? context/,
  /\bcharacters\b/,
  /长度|窗口|字数|字符|词元|[过太超]长|上下文/,
);
const TOO_MUCH = anyOf(
  /exceed|\bover(?:flow|\b)|\b(?:beyond|above)\b|limit (?:was |is |has been )?reached|\bis full\b|[<>≤≥]=? ?\d/,
  /too (?:long|large|many|big)|\b(?:longer|larger|greater|more|bigger) than\b/,
  /(?:must|should|has to|have to) (?:be|have) (?:less|fewer|smaller|at most|no more)/,
  /\b(?:should|must) be (?:in|within|between) /,
  /\b(?:maximum|max|at most|limit(?:ed)? (?:of|to|is)|up to|only|supports?)\b[^.]{0,60}\d|\bbut the\b.{0,40}\d/,
  /does not fit|doesn't fit/,
  /超[过出长限]|[过太][长多]|大于|上限|最[大长多]|不[能得可应]|仅支持|溢出/,
);

/**
 * Sentences of the same kind about something else: how much may be written, asked in a minute, spent or uploaded, and how
 * long a name or one field may be.
 */
const OF_SOMETHING_ELSE = [
  /per (?:minute|second|hour|day)|\b(?:tpm|rpm|qps|qpm|tpd|rate|quota|concurren\w+|frequen\w+|too many requests)\b|每(?:分钟|秒|小时|天|日)|频率|速率|限流|并发|额度|余额/i,
  /\b(?:images?|pictures?|files?|pixels?|audio|video|pages?|attachments?)\b(?! and text)(?!.*\btokens?\b)|图片|图像|文件|附件|像素|\b\d+ ?[mk]i?b\b/i,
  /\b(?:name|id|description|title|tags?|stop sequences?|metadata|user|string|tools?|functions?|schema|enum|header|url|tool_calls?|key)\b(?!.{0,40}\btokens?\b)|名称|工具|标题|描述|字段|密钥/i,
  /\b(?:seconds?|minutes?|timed? ?out|wait(?:ed|ing)?|queued?)\b|秒|超时|排队/i,
  /\binput should be (?:less|greater|an? |valid|')/i,
  /\btemperature\b|\btop_[pk]\b|budget_tokens|thinking[._ ]budget|思考(?:预算|长度)/i,
];
/** Of an answer's limit alone. Together with the conversation it is the conversation that has to become shorter. */
const OF_THE_ANSWER =
  /\bmax_(?:completion_|output_|new_)?tokens\b|\b(?:completion|output|generat\w+|response|answer)\b|输出|生成|回复/i;
const OF_BOTH = anyOf(
  /\b(?:prompt|inputs?|context|messages|total|sequence|seq|requested)\b|_(?:seq|model)_len|total_tokens/,
  /输入|上下文|提示|对话|总/,
);

export function isPromptTooLong(text: string): boolean {
  if (/prompt is too long/i.test(text) || SAYS_SO.test(text)) return true;
  return sentencesOf(text).some(
    (sentence) =>
      (ASKED.test(sentence) || hasTwoSizes(sentence)) &&
      MEASURE.test(sentence) &&
      (TOO_MUCH.test(sentence) || hasTwoSizes(sentence)) &&
      !OF_SOMETHING_ELSE.some((pattern) => pattern.test(sentence)) &&
      (!OF_THE_ANSWER.test(sentence) || OF_BOTH.test(sentence)),
  );
}

/** What was sent, and what the model takes. */
const hasTwoSizes = (sentence: string): boolean => (sentence.match(/\d[\d,]{3,}/g) ?? []).length > 1;

/** The marks of JSON divide too: a refusal may come with all that surrounds it. */
const sentencesOf = (text: string): string[] => text.slice(0, 20_000).split(/[.!?](?=\s|$)|[。！？；;\n"{}]/);
