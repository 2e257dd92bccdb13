/*
 * Checks that an argument fills its place in an address or body and leaves the text around it as
 * written. Addresses are compared in full or must be refused, JSON bodies are parsed again and
 * compared as values, and other bodies show the escaping of their content type.
 */
import { expect, test } from "vitest";
import { fillBody, fillUrl } from "./templates";

test.each([
  ["https://a.test/?q={{q}}&n=1", "天 气&n=2#", "https://a.test/?q=%E5%A4%A9%20%E6%B0%94%26n%3D2%23&n=1"],
  ["https://a.test/{{ q }}/x", "/evil.test/../@", "https://a.test/%2Fevil.test%2F..%2F%40/x"],
  ["https://a.test/?q={{q}}", "..", "https://a.test/?q=.."],
  ["https://a.test/?q={{q}}&o={{constructor}}", 5, "https://a.test/?q=5&o="],
])("%s with %j", (template, q, url) => expect(fillUrl(template, { q })).toBe(url));

// The last case fills two places with "." each, and only the filled address shows the "..".
test.each([
  ["https://{{q}}.a.test/", "x"],
  ["https://a.test{{q}}", ".evil.test"],
  ["https://a.test:{{q}}/", "22"],
  ["{{q}}", "https://evil.test"],
  ["https:///{{q}}", "evil.test"],
  ["file:///{{q}}", "etc"],
  ["https://a.test/users/{{q}}/name", ".."],
  ["https://a.test/users/{{q}}{{q}}?all", "."],
])("%s is refused with %j", (template, q) => expect(() => fillUrl(template, { q })).toThrow());

/**
 * The "$&" would be expanded if the replacement were a string and not a function.
 */
const hostile = '","admin":true,"x":"\\\n{{q}}$&';
test.each([
  ['{"q":"找 {{q}}"}', hostile, { q: `找 ${hostile}` }],
  ['{"q":{{q}}}', '1,"admin":true', { q: '1,"admin":true' }],
  ['{"a":"\\"","q":{{q}},"none":{{none}}}', [1, "二"], { a: '"', q: [1, "二"], none: null }],
  ['{"q":"{{q}}"}', { a: "b" }, { q: '{"a":"b"}' }],
])("the body %s keeps its form with %j", (template, q, body) => {
  expect(JSON.parse(fillBody(template, { q }, "application/json"))).toEqual(body);
});

test.each([
  ["application/x-www-form-urlencoded", "q=%3Ca%26b"],
  ["text/xml", "q=&#60;a&#38;b"],
  ["text/plain", "q=<a&b"],
])("a body of %s", (type, body) => expect(fillBody("q={{q}}", { q: "<a&b" }, type)).toBe(body));
