import { expect, test } from "vitest";
import { explainFailure } from "./failure-cause";

const key = /API Key 有误/;
test.each<[error: string, cause?: string, advice?: RegExp, text?: string]>([
  [
    'x API 错误 (401): {"error":{"message":"bad \\"key\\"","type":"au',
    "invalid_api_key",
    key,
    'x API 错误 (401): bad "key"',
  ],
  ["x API 错误 (403): Forbidden", "invalid_api_key", key],
  [
    'x API 错误 (400): [{"error": {"message": "API key not valid"}}]',
    "invalid_api_key",
    key,
    "x API 错误 (400): API key not valid",
  ],
  ["上游模型服务请求过于频繁（429）", "rate_limited"],
  ['x API 错误 (400): {"message":"401 tokens', "invalid_request", /不接受这次请求/],
  ["x API 错误 (404): Not Found", "invalid_request", /找不到这个地址或模型/],
  ["x API 错误 (402): ", "billing_error", /充值/],
  ["与 a.cn 的连接在回答完成前中断了", "network_error", /检查网络/],
  ["a.cn 拒绝连接，请确认地址和端口正确", "network_error"],
  ["说不清"],
])("%s", (error, cause, advice, text = error) => {
  const failure = explainFailure(error);
  expect([failure.text, failure.cause]).toEqual([text, cause]);
  expect(failure.advice ?? "").toMatch(advice ?? /^$/);
});
