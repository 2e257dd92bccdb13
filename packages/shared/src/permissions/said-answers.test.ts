import { expect, test } from "vitest";
import { answerIn, verdictIn } from "./said-answers";

test.each([
  ["允许", "allow"],
  ["好的。", "allow"],
  [" ＯＫ！", "allow"],
  ["👌", "allow"],
  ["总是允许", "always"],
  ["不允许", "deny"],
  ["算了吧", "deny"],
  ["可以，但别删旧的", undefined],
  ["对不起，等一下", undefined],
  ["", undefined],
])("%j means %s", (text, verdict) => {
  expect(verdictIn(text)).toBe(verdict);
});

const options = ["老茶馆", "**新**茶馆", "都不去"].map((label) => ({ label }));
test.each([
  ["老茶馆", false, "老茶馆"],
  ["２", false, "**新**茶馆"],
  ["新茶馆", false, "**新**茶馆"],
  ["1、2", true, "老茶馆, **新**茶馆"],
  ["1、2", false, "1、2"],
  ["4", false, "4"],
  ["去河边的那家", true, "去河边的那家"],
])("%j (several: %s) answers with %s", (text, multiSelect, answer) => {
  expect(answerIn({ question: "去哪里？", options, multiSelect }, text)).toBe(answer);
});
