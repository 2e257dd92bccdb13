/*
 * Checks on small written samples how a text falls into thinking and answer, and what
 * shortAnswerIn leaves of it.
 */
import { expect, test } from "vitest";
import { shortAnswerIn, splitThoughts } from ".";

// An opening tag that never closes makes thinking only while streaming; in a finished text it
// stays plain text. Tags inside backticks or a fence split nothing.
test.each([
  ["<think>想</think>\n答", false, ["thinking 想", "text \n答"]],
  ["<THINK>想\n着", true, ["thinking 想\n着"]],
  ["<think>想", false, ["text <think>想"]],
  ["想\n</think>\n\n答", false, ["thinking 想\n", "text \n\n答"]],
  ["答：`</think>` 结束它", false, ["text 答：`</think>` 结束它"]],
  ["写 `<think>x</think>`", true, ["text 写 `<think>x</think>`"]],
  ["```xml\n<think>x</think>\n```\n答", false, ["text ```xml\n<think>x</think>\n```\n答"]],
  ["```\n<think>x", true, ["text ```\n<think>x"]],
  ["```\na\n```\n<think>```\n想</think>答", false, ["text ```\na\n```\n", "thinking ```\n想", "text 答"]],
])("tags in %j", (written, isStreaming, parts) => {
  // Empty parts are dropped, so the cases say nothing about them.
  const found = splitThoughts(written, isStreaming).filter(({ text }) => text);
  expect(found.map(({ type, text }) => `${type} ${text}`)).toEqual(parts);
});

test.each([
  ["<think>想</think>\n好", "好"],
  ["想</think>好", "好"],
  ["<think>想不完", ""],
])("the answer in %j", (text, answer) => expect(shortAnswerIn(text)).toBe(answer));
