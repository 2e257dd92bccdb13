import { anyOf } from "./any-of";

const REFUSED_SIGNATURE = anyOf(
  /signature.{0,40}thinking|thinking.{0,60}signature|thought[ _]?signature/,
  /thinking.{0,60}blocks.{0,80}cannot be modified/,
);

/** A provider signs a model's thoughts, and refuses a conversation that brings back thoughts signed by another. */
export const isThinkingSignatureError = (text: string): boolean => REFUSED_SIGNATURE.test(text);

/**
 * Models that think between their calls refuse a conversation in which a call stands without the thoughts that led to it:
 * another model has made it, or it was made while thinking was off. What their sentences have in common: they name
 * thoughts, a message in which those belong, and that they are not there.
 */
const THOUGHTS = /thinking|reasoning|thoughts?\b|think_|思考|推理|思维链/i;
const IN_A_MESSAGE = anyOf(
  /messages?\b|assistant|content|tool|\bcalls?\b|block|history|conversation|previous|turn|\bback\b/,
  /消息|历史|工具|调用|内容|对话|轮|回传|传回/,
);
const NOT_THERE = anyOf(
  /missing|lack|absent|without|omit|not (?:found|present|provided|included)|(?:field|is|are) required/,
  /requires?\b/,
  /must (?:be (?:pass|return|sen[dt]|includ|provid|present|preserv|kept|echo|suppl|round)|contain|have|include|start|begin|carry|accompany|follow|precede)/,
  /(?:should|needs? to|ha(?:s|ve) to) be (?:pass|return|sen[dt]|includ|provid|preserv|kept)/,
  /(?:pass|send|sent|return|hand|given?)\w* (?:it |them )?back|expected `?(?:thinking|reasoning)/,
  /缺[少失]|没有|未[传回携包提]|不能为空|必须|需要?[携回传包提保]|回传|传回|带上|保留/,
);
/**
 * Refusals in the same words about other things: a place that nobody knows, a choice, a budget, somebody else's
 * signature.
 */
const OTHERWISE = anyOf(
  /not (?:supported|permitted|allowed|available)|un(?:supported|known|recogni[sz]ed|expected)/,
  /extra (?:inputs|fields)|budget|signature|must be (?:less|greater|one of|enabled|disabled|set|a |an )/,
  /does(?: not|n't) (?:support|accept)|remove/,
  /不支持|未知|不允许|不接受|多余|预算|签名/,
);

export const isMissingThoughts = (text: string): boolean =>
  [THOUGHTS, IN_A_MESSAGE, NOT_THERE].every((pattern) => pattern.test(text)) && !OTHERWISE.test(text);
