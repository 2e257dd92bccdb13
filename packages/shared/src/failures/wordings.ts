/** How providers and gateways say what is wrong with a request, in whatever language and with whatever status. */

const EMPTY_ACCOUNT =
  /insufficient[ _](?:quota|balance|credit|fund)|credit balance is too low|out of credits|payment required|余额不足|额度不足|欠费/i;
const ABOUT_MONEY = /billing|quota|credit|balance(?!r)|payment|subscription/i;
/** Who says when to come back means the pace, even where a sentence about plans and billing follows. */
const NAMES_A_TIME =
  /(?:try again|retry|wait|reset)\w*\W+(?:(?:in|after|for|delay)\W+)?~?\d|retry.?(?:after|delay)\W+\d|\d+ ?(?:秒|分钟)(?:钟)?后/i;

export function isEmptyAccount(text: string): boolean {
  return EMPTY_ACCOUNT.test(text) || (ABOUT_MONEY.test(text) && !NAMES_A_TIME.test(text));
}

const PROMPT_TOO_LONG =
  /prompt is too long|prompt_too_long|input is too long|context_length_exceeded|context (?:length|limit|window|size)|reduce the length of the messages|maximum context|token limit|too many tokens|exceeds? the model|range of input length|input length (?:should|must)|(?:prompt|输入|上下文)[^。；\n]{0,12}(?:超长|过长|超出|超过)/i;

export const isPromptTooLong = (text: string): boolean => PROMPT_TOO_LONG.test(text);
