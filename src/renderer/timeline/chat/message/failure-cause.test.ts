import { expect, test } from "vitest";
import { explainFailure } from "./failure-cause";

test.each([
  [
    'x API 错误 (401): {"error":{"message":"bad \\"key\\"","type":"au',
    'x API 错误 (401): bad "key"',
    "invalid_api_key",
  ],
  ["x API 错误 (403): Forbidden", "x API 错误 (403): Forbidden", "invalid_api_key"],
  [
    'x API 错误 (400): [{"error": {"message": "API key not valid"}}]',
    "x API 错误 (400): API key not valid",
    "invalid_api_key",
  ],
  ["上游模型服务请求过于频繁（429）", "上游模型服务请求过于频繁（429）", "rate_limited"],
  ['x API 错误 (400): {"message":"401 tokens', 'x API 错误 (400): {"message":"401 tokens', undefined],
])("%s", (error, text, cause) => expect(explainFailure(error)).toEqual({ text, cause }));
