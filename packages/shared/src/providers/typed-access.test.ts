/*
 * Pins how typed or pasted addresses and keys are tidied: wide signs become plain, invisible
 * letters and surrounding marks go, a bare host gains a scheme.
 */
import { expect, test } from "vitest";
import { describeAddressFault } from "./address";
import { tidyAddress, tidyKey } from "./typed-access";

test.each([
  ["　ｈｔｔｐｓ：／／ａｐｉ．a.cn／v1　", "https://api.a.cn/v1"],
  ["https：//api。a。cn/v1。", "https://api.a.cn/v1"],
  ["「https://api.a.cn/v1/chat/completions」", "https://api.a.cn/v1/chat/completions"],
  ["\u200bhttps://a.cn/v1\u200b", "https://a.cn/v1"],
  ["api.a.cn/v1", "https://api.a.cn/v1"],
  ["127.0.0.1:1234", "http://127.0.0.1:1234"],
  ["http://模型.local/v1?a=b", "http://模型.local/v1?a=b"],
  ["", ""],
])("the address %j means %j", (typed, meant) => expect(tidyAddress(typed)).toBe(meant));

// Tidying strips only the ends, so the blank in the middle stays and describeAddressFault gets to
// report the whole text as invalid.
test("a key that was pasted behind the address does not become a part of it", () =>
  expect(describeAddressFault(tidyAddress("https://a.cn/v1 sk-secret"))).toContain("不是有效的地址"));

test.each([
  ["\u200bsk-a1\u200b ", "sk-a1"],
  ["Bearer sk-a1", "sk-a1"],
  ["“ｓｋ－a1”", "sk-a1"],
  ["token=abc;org=o1", "token=abc;org=o1"],
  ['{"token":"abc"}', '{"token":"abc"}'],
])("the key %j means %j", (typed, meant) => expect(tidyKey(typed)).toBe(meant));
