import { expect, test } from "vitest";
import { isMissingThoughts } from ".";

test.each([
  "The `content[].thinking` in the thinking mode must be passed back to the API.",
  "thinking is enabled but reasoning_content is missing in assistant tool call message at index 1",
  "messages.1.content.0.type: Expected `thinking` or `redacted_thinking`, but found `tool_use`.",
  "assistant message at position 3 has tool calls without their reasoning",
  "思考模式下必须回传 reasoning_content",
  "开启思考时，历史消息需携带 reasoning_content 字段",
])("thoughts are missing: %s", (text) => expect(isMissingThoughts(text)).toBe(true));

test.each([
  "messages.0.reasoning_content: Extra inputs are not permitted",
  "messages.1.content.0: Invalid `signature` in `thinking` block",
  "max_tokens must be greater than thinking.budget_tokens",
  "temperature may only be set to 1 when thinking is enabled",
  "该模型不支持思考模式，必须关闭",
  "消息中缺少 tool_call_id",
])("no thoughts are missing: %s", (text) => expect(isMissingThoughts(text)).toBe(false));
