/*
 * Separates answers that come from something in between, such as a login page, from refusals by
 * the platform itself.
 */
import { expect, test } from "vitest";
import { readAnswer } from "./feishu/service";
import { answerIn } from "./read-record";
import { PlatformRefusal } from "./speaking";

test.each([
  [200, "<html>登录</html>"],
  [302, ""],
  [403, "blocked"],
])("what somebody else answers (%i %s) is no refusal of the platform", (status, text) => {
  expect(() => answerIn({ status, text })).toThrow("请检查网络是否需要登录");
  // Another kind of error may still be thrown here; only `PlatformRefusal` is ruled out.
  expect(() => readAnswer({ status, text })).not.toThrow(PlatformRefusal);
});

test("its own refusals are", () => {
  expect(() => readAnswer({ status: 200, text: '{"code":514,"msg":"invalid"}' })).toThrow(PlatformRefusal);
  // An empty body is fine with status 200, unlike the empty 302 above.
  expect(answerIn({ status: 200, text: "" })).toEqual({});
});
