/*
 * Runs free text through the functions that turn a person's words into an answer, one table for
 * each sort of request. The first reads the same text as a reply to a permission and to a plan,
 * the second matches it against offered options, and the third decides whether it agrees to a
 * notice. Undefined means that the request stays open.
 */
import { expect, test } from "vitest";
import { answerIn, isAnswer, saidToConsent, saidToPermission, saidToPlan } from "./said-answers";

test.each([
  ["好的，继续", "allow once", "approve_edit"],
  ["总是允许", "allow for the session", "approve_edit"],
  ["都可以", "allow once", "approve_edit"],
  ["算了吧", "deny", "deny"],
  ["可以，但别删旧的", "deny, with words", "feedback"],
  ["对不起，等一下", undefined, undefined],
  ["嗯？", undefined, undefined],
  ["", undefined, undefined],
])("%j answers a permission with %s, a plan with %s", (text, permission, plan) => {
  const said = saidToPermission({ alwaysAllows: "gzip" }, text);
  const rights = said?.alwaysAllow ? " for the session" : said?.behavior === "allow" ? " once" : "";
  expect(said && said.behavior + rights + (said.isWish ? ", with words" : "")).toBe(permission);
  expect(saidToPlan(text)?.action).toBe(plan);
  // Without alwaysAllows there is nothing to grant for the session, so even "总是允许" allows just
  // once.
  expect(saidToPermission({}, text)?.alwaysAllow ?? false).toBe(false);
});

/**
 * The bold label is matched by its plain text, yet the answer keeps the label as it was offered,
 * marks included.
 */
const places = ["老茶馆", "**新**茶馆", "都不去"];
test.each([
  [places, "老茶馆", false, "老茶馆"],
  [places, "２。", false, "**新**茶馆"],
  [places, "新茶馆", false, "**新**茶馆"],
  [places, "1、2", true, "老茶馆, **新**茶馆"],
  [places, "1、2", false, "1、2"],
  [places, "1.2", true, "1.2"],
  [places, "4", false, "4"],
  [places, "2.0", false, "2.0"],
  [places, "去河边的那家", true, "去河边的那家"],
  [["2", "4", "8"], "3", false, "3"],
  [["2", "4", "8"], "4", false, "4"],
  [["2", "4", "8"], "选第三个", false, "8"],
  [["1 份", "2 份", "5 份"], "3", false, "3"],
  [["1 份", "2 份", "5 份"], "5", false, "5 份"],
  [["端口 3000", "端口 8080", "随便"], "2", false, "2"],
  [["一个", "两个", "四个"], "3", false, "3"],
  [["方案甲（3 天）", "方案乙（5 天）"], "2", false, "方案乙（5 天）"],
  [["2. 支付页", "1. 登录页"], "1", false, "1. 登录页"],
])("of %j, %j (several: %s) answers with %s", (labels, text, multiSelect, answer) => {
  // Labels that begin with a digit count as amounts: of 2, 4 and 8, "3" picks nothing and stays
  // the person's own words, while "第三个" still picks 8.
  const options = labels.map((label) => ({ label }));
  expect(answerIn({ question: "哪个？", options, multiSelect }, text)).toBe(answer);
});

test.each([
  ["知道了，可以使用", "allow"],
  ["1", "allow"],
  ["可以啊", "allow"],
  ["不用浏览器", "deny"],
  ["2", "deny"],
  ["不行", "deny"],
  ["只看百度", "deny"],
  ["嗯？", undefined],
])("%j agrees to a notice: %s", (text, behavior) => {
  // The first option is the one that agrees, so "1" allows and "2" denies. "可以啊" names neither and
  // is judged by its meaning.
  const options = [{ label: "知道了，可以使用" }, { label: "不用浏览器" }];
  const question = { question: "可以吗？", options, multiSelect: false, isConsent: true };
  expect(saidToConsent(question, text)?.behavior).toBe(behavior);
  // Whoever has not agreed or refused is asked back, and is not told that this was an answer.
  expect(isAnswer(question, text)).toBe(behavior !== undefined);
});
