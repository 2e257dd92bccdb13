/*
 * Two tables hold isPromptTooLong to its judgement, one refusal sentence per row: the first must
 * give true, the second false. Many rows of the second use the words of the first about other
 * things, so a pattern widened for one table can break the other.
 */
import { expect, test } from "vitest";
import { isPromptTooLong } from ".";

// The row with "<= 4096" is cut after that number, and its first sentence decides: "inputs" is
// what was sent, "tokens" the measure, "<= 4" the excess. It names max_new_tokens too, yet passes
// because "inputs" counts for both.
test.each([
  "length of prompt_tokens (35000) must be less than max_seq_len (32768).",
  "max_total_tokens (33802) must be less than or equal to max_seq_len (32768)",
  "The decoder prompt (length 35000) is longer than the maximum model length of 32768.",
  "Prompt exceeds max length",
  "Total tokens of image and text exceed max message tokens. Request id: 021",
  "The input token count (1100000) exceeds the maximum number of tokens allowed (1048576).",
  "This model's maximum prompt length is 131072 but the request contains 537812 tokens.",
  "the request exceeds the available context size, try increasing it",
  "Prompt has 9000 tokens, but the configured context size is 8192 tokens",
  "inputs tokens + max_new_tokens must be <= 4096. Given: 5000 inputs tokens and 512 max_new_tokens",
  "litellm.ContextWindowExceededError: litellm.BadRequestError: this model has a smaller window",
  '{"message":"This model supports at most 8192 input tokens, got 9000","code":40303}',
  "模型 glm-5 的上下文窗口为 131072，您的请求包含 140000 tokens",
  "输入 token 数超出上限",
  "当前会话的上下文已超出模型窗口",
  "提示词太长了，最多支持 32768 个 token",
])("a conversation is too long: %s", (text) => expect(isPromptTooLong(text)).toBe(true));

// "30000 input tokens per minute" fits all three patterns and is turned down only for its "per
// minute".
test.each([
  "max_tokens exceeds the model's maximum of 8192",
  "Invalid request: 'max_tokens' is too large: 100000. This model supports at most 16384 completion tokens",
  "Invalid 'messages[2].tool_calls[0].id': string too long. Expected a string with maximum length 40.",
  "Rate limit reached for requests: 30000 input tokens per minute",
  "image exceeds 5 MB maximum: 6291456 bytes > 5242880 bytes",
  "thinking.budget_tokens must be less than max_tokens",
  "Request timed out after waiting longer than 600 seconds",
  "A maximum of 4 blocks with cache_control may be provided. Found 5.",
  "每分钟输入 token 数超过上限",
  "每次请求最多支持 10 张图片",
  "工具名称长度不能超过 64 个字符",
  "输出长度超过限制",
])("something else is too long: %s", (text) => expect(isPromptTooLong(text)).toBe(false));
