import { expect, test } from "vitest";
import { processorTimeOf } from "../../../../../tools/testing/processor-time";
import { redact } from "./redact";

test.each([
  ["Authorization: Bearer abcdefgh12345678", "abcdefgh"],
  ['{"apiKey":"not-a-known-form-1234"}', "not-a-known"],
  ["key sk-proj-0123456789abcdefghij refused", "0123456789"],
  ["proxy http://user:hunter22@127.0.0.1:8080", "hunter22"],
  ["Authorization: Token abcdef123456", "abcdef"],
  ["Cookie: a=first; other=second-value", "second-value"],
  ["stored rizirov1:QUJDREVGR0g= here", "QUJD"],
  ["accessToken=tok_12345; next", "tok_12345"],
])("%s", (line, secret) => {
  expect(redact(line)).not.toContain(secret);
});

test("a long line costs nothing", () => {
  const pieces = ["a-", "token", "://a:", "Basic "];
  expect(processorTimeOf(() => pieces.forEach((piece) => redact(piece.repeat(100_000))))).toBeLessThan(500);
});

test("ordinary lines stay as they are", () => {
  const line = "[设置] 已更新 keys: themeMode, chatContentWidth";
  expect(redact(line)).toBe(line);
});
