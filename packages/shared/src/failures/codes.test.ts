import { expect, test } from "vitest";
import { isServiceBusy, turnFailureOf } from ".";

test.each([
  ["invalid_request", "400 messages.1: Invalid `signature` in `thinking` block", "thinking_signature_invalid"],
  [undefined, "thought_signature is missing", "thinking_signature_invalid"],
  ["invalid_api_key", "ChatGPT 的登录已失效，请重新登录", "login_expired"],
  ["invalid_api_key", "请检查是否选择了正确的 Riziro 供应渠道和模型", "invalid_api_key"],
])("a log that holds %s with %j tells of %s", (_errorCode, message, code) =>
  expect(turnFailureOf({ _errorCode, error: { message } })).toBe(code),
);

test("whether a service is busy is told by the code, and of an older Core by its words", () => {
  const attempts = [
    { errorCode: "provider_error", reason: "模型服务返回 HTTP 529" },
    { errorCode: "service_error", reason: "服务繁忙" },
    { reason: "服务繁忙" },
    { reason: "网络异常" },
  ];
  expect(attempts.map(isServiceBusy)).toEqual([true, false, true, false]);
});
