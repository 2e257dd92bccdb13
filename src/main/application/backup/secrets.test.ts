/*
 * Template keys must vanish from a tool's settings while placeholders survive, which a comparison
 * of the whole result shows.
 */
import { expect, test } from "vitest";
import { withoutToolKeys } from "./secrets";

// A sign-in before the host goes entirely, but `key={{key}}` stays, being only a placeholder.
test.each([
  ["https://api.test/now?appid=K1&q={{city}}&lang=zh", "https://api.test/now?appid=&q={{city}}&lang=zh"],
  ["https://me:K1@api.test/{{path}}?api_key=K1", "https://api.test/{{path}}?api_key="],
  ['{"token": "K1", "q": "{{q}}"}', '{"token": "", "q": "{{q}}"}'],
  ["https://api.test:8080/weather?key={{key}}", "https://api.test:8080/weather?key={{key}}"],
])("of the template %s others get %s", (template, shared) => {
  // Each text is tried as address and body alike; an empty `key` builds the expected result,
  // without credentials.
  const settings = (text: string, key: string) => ({
    toolCredentials: key ? { "web-search": { apiKey: key } } : {},
    customTools: [{ id: "a", httpConfig: { urlTemplate: text, bodyTemplate: text, headers: { "X-Key": key } } }],
  });
  expect(withoutToolKeys(settings(template, "K1"))).toEqual(settings(shared, ""));
});
