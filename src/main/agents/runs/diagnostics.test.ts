import { expect, test } from "vitest";
import { formatErrorDiagnostics } from "./diagnostics";

test.each([
  [null, "error 为 null"],
  ["坏了", "[类型: string] 坏了"],
  [{ code: 7, body: "正文" }, '[类型: object, constructor: Object] keys: code, body | JSON: {"code":7,"body":"…"}'],
  [Object.create(null), "[类型: object, constructor: unknown] keys: (无) | JSON: {}"],
])("%j", (thrown, text) => expect(formatErrorDiagnostics(thrown)).toBe(text));

test("a failed request is told with its causes, and without anything that lets somebody in", () => {
  const cause = new TypeError("via http://me:SECRET@proxy:8080/v1?key=SECRET with Authorization: Bearer SECRET");
  const error = Object.assign(new Error('refused sk-SECRET0123 in {"access_token": "SECRET"}', { cause }), {
    status: 401,
    headers: { "x-own": "SECRET" },
    credential: "SECRET",
  });
  cause.cause = error;
  const text = formatErrorDiagnostics(error);
  expect(text).toMatch(/cause: \[类型: TypeError\][^]*proxy:8080[^]*额外属性: \{"status":401,/);
  expect(text).not.toContain("SECRET");
});
