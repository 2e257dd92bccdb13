/*
 * Checks how pasted keys and stored logins are read, and which headers a key ends up in. The two
 * tables feed text straight to the parsers, with null where no credentials come out; the last test
 * goes through requestHeaders.
 */
import { expect, test } from "vitest";
import { parseApiKeyCredentials, parseOAuthCredentials } from "./credentials";
import type { WireProtocol } from "../protocols";
import { requestHeaders } from "./request-headers";

// In the fourth row the later token replaces the first, and the empty api-key is skipped although
// its name ranks before token, which leaves "second". Text that starts with "{" is read as JSON
// only, so "{token=abc}" gives null.
test.each([
  ["token=abc;org=o1", { apiKey: "abc", organization: "o1" }],
  ["API_KEY = k", { apiKey: "k" }],
  ["auth=Bearer a=b\r\nbigmodel-project=p\n", { apiKey: "Bearer a=b", project: "p" }],
  ["token=first;token=second;api-key=", { apiKey: "second" }],
  ['{"Api-Token":" t ","organization":7,"project":"p"}', { apiKey: "t", project: "p" }],
  ["{token=abc}", null],
  ["sk-plain", null],
  ["=abc", null],
  ["org=o1", null],
  ["  ", null],
])("the pasted text %j", (text, credentials) => {
  expect(parseApiKeyCredentials(text)).toEqual(credentials);
});

// An empty accountId is left out and the login still counts, but an expires given as text refuses
// it whole.
test.each([
  ['{"access":"a","refresh":"r","expires":1,"accountId":"","more":1}', { access: "a", refresh: "r", expires: 1 }],
  [
    '{"access":"a","refresh":"r","expires":1,"accountId":"x"}',
    { access: "a", refresh: "r", expires: 1, accountId: "x" },
  ],
  ['{"access":"a","refresh":"r","expires":"123"}', null],
  ['{"access":"","refresh":"r","expires":1}', null],
  ["null", null],
  ["sk-plain", null],
])("the stored login %s", (text, credentials) => {
  expect(parseOAuthCredentials(text)).toEqual(credentials);
});

test("each provider gets its key the way it asks for it", () => {
  const auth = (provider: string, apiKey: string, forceBearerAuth?: boolean) => {
    const headers = requestHeaders("anthropic-messages", { provider, apiKey, forceBearerAuth }, "1.2.3");
    expect(headers).not.toHaveProperty("content-type");
    return [headers["authorization"], headers["x-api-key"], headers["user-agent"]];
  };
  expect(auth("anthropic", "k")).toEqual(["Bearer k", "k", undefined]);
  expect(auth("anthropic", "k", true)).toEqual(["Bearer k", undefined, undefined]);
  expect(auth("minimax", "k")).toEqual(["Bearer k", undefined, undefined]);
  expect(auth("kimi-coding", "k")).toEqual(["Bearer k", undefined, "Riziro/1.2.3"]);
  // The pasted value already starts with "Bearer ", which must not end up there twice.
  expect(auth("zhipu-coding-team", "authorization=Bearer k;org=o")).toEqual(["Bearer k", undefined, "Riziro/1.2.3"]);
  const keyOf = (protocol: WireProtocol) =>
    requestHeaders(protocol, { provider: "local", apiKey: " " })["authorization"];
  expect([keyOf("openai-completions"), keyOf("google-generative-ai")]).toEqual(["Bearer local", undefined]);
});
