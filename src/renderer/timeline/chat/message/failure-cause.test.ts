import { expect, test } from "vitest";
import { explainFailure } from "./failure-cause";

test.each([
  ['x API 错误 (401): {"error":{"message":"bad \\"key\\"","type":"au', 'x API 错误 (401): bad "key"', true],
  ["x API 错误 (403): Forbidden", "x API 错误 (403): Forbidden", true],
  ['x API 错误 (400): [{"error": {"message": "API key not valid"}}]', "x API 错误 (400): API key not valid", true],
  ['x API 错误 (400): {"message":"401 tokens', 'x API 错误 (400): {"message":"401 tokens', false],
])("%s", (error, text, isAboutKey) => expect(explainFailure(error)).toEqual({ text, isAboutKey }));
