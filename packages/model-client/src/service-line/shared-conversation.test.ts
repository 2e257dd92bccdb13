/*
 * Sends small conversations through `asItsModelTakes` and compares the body that comes out with
 * the one expected. Messages are built by a function of the id, once with the id that goes in and
 * once with the one that must come out, so a call and its result are held to the same name.
 * Expected ids come from `plainCallId` itself, so their exact form is not checked here.
 */
import { expect, test } from "vitest";
import { plainCallId } from "./call-ids";
import { asItsModelTakes } from "./shared-conversation";

type Body = Record<string, unknown>;

function told(path: string, body: Body): Body {
  const request = { url: `https://a.test/v1/${path}`, method: "POST", body: JSON.stringify(body) } as const;
  return JSON.parse(String(asItsModelTakes(request).body)) as Body;
}

const LONG = "call_12345678-1234-1234-1234-123456789012";
/**
 * The input has an `id` of its own, which the search for ids in the text finds too. Only the id of
 * the part may be renamed, so the input must come out as it went in.
 */
const use = (id: string) => ({ type: "tool_use", id, name: "read", input: { id: "一 个" } });
const result = (id: string) => ({ type: "tool_result", tool_use_id: id, content: "好" });

test.each([
  ["claude-sonnet-5-5", "functions.Read:0", plainCallId("functions.Read:0")],
  ["vendor/kimi-k3", "functions.Read:0", "functions.Read:0"],
  ["mistral-medium", "toolu_1", plainCallId("toolu_1")],
  ["anything", "toolu_1", "toolu_1"],
])("%s is told of the call %s as %s", (model, id, known) => {
  const messagesWith = (name: string) => [
    { role: "assistant", content: [{ type: "thinking", thinking: "想" }, use(name)] },
    { role: "user", content: [result(name)] },
  ];
  expect(told("messages", { model, messages: messagesWith(id) })).toEqual({ model, messages: messagesWith(known) });
});

test("OpenAI's protocols get ids that are short enough, each time the same", () => {
  const id = plainCallId(LONG);
  const called = (name: string) => [
    { role: "assistant", tool_calls: [{ id: name, type: "function", function: { name: "read", arguments: "{}" } }] },
    { role: "tool", tool_call_id: name, content: "好" },
  ];
  expect(told("chat/completions", { model: "gpt-6", messages: called(LONG) })["messages"]).toEqual(called(id));
  // The entry's own `id`, "fc_1", has to stay: in this protocol only `call_id` ties a call to its
  // output.
  const items = (name: string) => [
    { type: "function_call", id: "fc_1", call_id: name, name: "read", arguments: "{}" },
    { type: "function_call_output", call_id: name, output: "好" },
  ];
  expect(told("responses", { model: "gpt-6", input: items(LONG) })["input"]).toEqual(items(id));
});

test("a call that another model made without thoughts gets empty ones where the model wants some", () => {
  const messages = [{ role: "assistant", content: [use("a")] }];
  const first = (body: Body) => (told("messages", body)["messages"] as { content: Body[] }[])[0]!.content[0]!["type"];
  // The empty thought is put before the call, so the first part changes from "tool_use" to
  // "thinking". With thinking disabled the same model gets its messages as they were.
  expect(first({ model: "deepseek-v4-pro", thinking: { type: "enabled" }, messages })).toBe("thinking");
  expect(first({ model: "deepseek-v4-pro", thinking: { type: "disabled" }, messages })).toBe("tool_use");
  expect(first({ model: "claude-opus-5-5", thinking: { type: "enabled" }, messages })).toBe("tool_use");
});
