/*
 * Feeds single tool calls through withoutTypedTexts and compares the whole message. Text typed
 * into a page leaves only its character count, as 春茶-2026 leaves 7, while a click, a key
 * combination and another tool's text come through unchanged.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { expect, test } from "vitest";
import { withoutTypedTexts } from "./typed-texts";

test.each([
  ["BrowserFill", { ref: "r1-2", text: "春茶-2026" }, { ref: "r1-2", text: "（7 个字符，已脱敏）" }],
  ["BrowserDomAction", { action: "click", selector: "a" }, { action: "click", selector: "a" }],
  ["BrowserPress", { key: "春茶" }, { key: "（2 个字符，已脱敏）" }],
  ["BrowserPress", { key: "Control+a" }, { key: "Control+a" }],
  ["Write", { text: "春茶" }, { text: "春茶" }],
])("%s is stored without what was typed", (name, input, stored) => {
  const call = { type: "tool_use", id: "1", name };
  const messageWith = (input: object) =>
    ({ type: "assistant", message: { content: [{ ...call, input }] } }) as SDKMessage;
  expect(withoutTypedTexts(messageWith(input))).toEqual(messageWith(stored));
});
