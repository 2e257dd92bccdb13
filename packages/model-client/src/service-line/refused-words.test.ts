/*
 * Runs askInKnownWords against a service in memory that answers with 200 or refuses with 400, as a
 * function of the parsed body decides. Each body that arrives is noted, so the tests can read off
 * how often a request was repeated and in what shape. What is learned is kept by address and model
 * for the whole module and outlives a test, so the tests name models of their own.
 */
import { formAnswer, type HttpRequest } from "@riziro/desktop/network";
import { expect, test } from "vitest";
import { readRefusal } from "./refusal";
import { askInKnownWords } from "./refused-words";

type Body = Record<string, unknown>;

/** Refuses with the first words that it finds, and notes what it was asked. */
function service(refusalOf: (body: Body) => string | undefined) {
  const asked: Body[] = [];
  async function ask(request: HttpRequest) {
    const said = JSON.parse(String(request.body)) as Body;
    asked.push(said);
    const refusal = refusalOf(said);
    // Iterating this starts a fresh generator, where a bare one would be empty after its first
    // pass. The words of a refusal are read to find a change, and the same answer may still be
    // handed on.
    const pieces = {
      async *[Symbol.asyncIterator]() {
        yield Buffer.from(refusal ?? "好");
      },
    };
    const answer = formAnswer({ status: refusal ? 400 : 200, headers: {} }, pieces);
    return refusal ? { ...answer, refusal: readRefusal(answer, refusal) } : answer;
  }
  return {
    asked,
    send: (body: Body, path = "/chat/completions") =>
      askInKnownWords({ url: `https://a.test/v1${path}`, method: "POST", body: JSON.stringify(body) }, ask),
  };
}

const user = (content: unknown) => ({ role: "user", content });

// The first send takes three requests: refused for stream_options, refused for reasoning_effort,
// accepted. Both changes are then learned, so the second send takes one. The field stream stays,
// because isNamed wants the word to end there and an underscore goes on with it.
test("words that a service does not know are left out, and from then on at once", async () => {
  const strict = service((body) => {
    const unknown = ["stream_options", "reasoning_effort"].find((name) => name in body);
    return unknown && `Unrecognized request argument supplied: ${unknown}`;
  });
  const body = { model: "strict", messages: [user("好")], stream_options: {}, reasoning_effort: "low", stream: true };
  expect((await strict.send(body)).status).toBe(200);
  expect((await strict.send(body)).status).toBe(200);
  expect(strict.asked).toHaveLength(4);
  expect(strict.asked.at(-1)).toEqual({ model: "strict", messages: [user("好")], stream: true });
});

const thinking = { role: "assistant", content: "嗯", reasoning_content: "想" };
// Of 1 and 8192 only the second can be a limit, as 1 is below SHORTEST_LIMIT. A context length
// counts the conversation too, so its numbers are not used and the limit is dropped. In the last
// row thinking stays, since empty thoughts are tried first.
test.each<[refusal: string, body: Body, accepted: Body]>([
  ["Range of max_tokens should be [1, 8192]", { max_tokens: 32_000 }, { max_tokens: 8192 }],
  ["max_tokens exceeds the model's maximum of 8192", { max_tokens: 32_000 }, { max_tokens: 8192 }],
  ["max_completion_tokens: unknown field", { max_completion_tokens: 900 }, { max_tokens: 900 }],
  [
    "maximum context length is 8192 tokens, you requested 33000 (1000 in the messages, 32000 in the completion)",
    { max_tokens: 32_000 },
    {},
  ],
  ["Model grok-4 does not support parameter reasoningEffort.", { reasoning: { effort: "high" } }, {}],
  ["Argument not supported on this model: reasoningEffort", { reasoning_effort: "high" }, {}],
  ["Conversation roles must alternate", { messages: [user("一"), user("二")] }, { messages: [user("一\n\n二")] }],
  [
    "messages.0.reasoning_content: Extra inputs are not permitted",
    { messages: [thinking] },
    { messages: [{ role: "assistant", content: "嗯" }] },
  ],
  [
    "reasoning_content is missing in assistant message",
    { messages: [{ role: "assistant", content: "嗯" }] },
    { messages: [{ role: "assistant", content: "嗯", reasoning_content: "" }] },
  ],
  [
    "The reasoning_content in the thinking mode must be passed back",
    { thinking: {}, messages: [{ role: "assistant", content: "嗯" }] },
    { thinking: {}, messages: [{ role: "assistant", content: "嗯", reasoning_content: "" }] },
  ],
])("after %j a request is", async (refusal, body, accepted) => {
  const model = refusal;
  // Only the exact first body is refused, so any change at all brings a 200. That the right one
  // was made is shown by comparing the last body.
  const strict = service((asked) =>
    JSON.stringify(asked) === JSON.stringify({ model, ...body }) ? refusal : undefined,
  );
  expect((await strict.send({ model, ...body })).status).toBe(200);
  expect(strict.asked.at(-1)).toEqual({ model, ...accepted });
});

// The first change is bound to the value xhigh, and the third lowers only a limit above 8192, so a
// body without one passes. The second is never learned, because the next conversation may leave
// more room.
test.each<[refusal: string, refused: Body, next: Body]>([
  ["reasoning_effort does not support 'xhigh'", { reasoning_effort: "xhigh" }, { reasoning_effort: "high" }],
  ["maximum context length is 900 tokens (400 in the completion)", { max_tokens: 400 }, { max_tokens: 300 }],
  ["max_tokens must be at most 8192", { max_tokens: 9000 }, {}],
])("after %j another request is sent as it is", async (model, refused, next) => {
  const strict = service((asked) =>
    JSON.stringify(asked) === JSON.stringify({ model, ...refused }) ? model : undefined,
  );
  expect((await strict.send({ model, ...refused })).status).toBe(200);
  await strict.send({ model, ...next });
  expect(strict.asked.slice(2)).toEqual([{ model, ...next }]);
});

// All signatures in the refused body are remembered, here just the foreign one. The other thought
// comes later and is not among them.
test("thoughts that another model has signed are left out of their conversation, and only those", async () => {
  const thought = (signature: string) => ({
    role: "assistant",
    content: [{ type: "thinking", signature }, { type: "text" }],
  });
  const strict = service((body) =>
    JSON.stringify(body).includes("foreign")
      ? "messages.1.content.0: Invalid `signature` in `thinking` block"
      : undefined,
  );
  const messages = [thought("foreign"), user("好")];
  await strict.send({ model: "signing", messages });
  await strict.send({ model: "signing", messages: [...messages, thought("own")] });
  expect(strict.asked).toHaveLength(3);
  expect(strict.asked.at(-1)).toMatchObject({
    messages: [{ content: [{ type: "text" }] }, user("好"), thought("own")],
  });
});

// Missing thoughts are looked for before named fields. Otherwise thinking would count as a
// dispensable word, and its removal would be learned for the second send too.
test("a model whose thoughts cannot be completed thinks again in its next conversation", async () => {
  const strict = service(({ thinking }) =>
    thinking ? "Expected `thinking`, but found `tool_use` in message 1" : undefined,
  );
  const asked = { model: "claude-x", thinking: {}, messages: [user("好")] };
  expect((await strict.send(asked)).status).toBe(200);
  await strict.send(asked);
  expect(strict.asked.map((body) => "thinking" in body)).toEqual([true, false, true, false]);
});

// These words name no field. The address and the kind bad-request lead to withoutInstructions,
// which puts the instruction before the user's words in one message.
test("instructions between the messages are told in the person's place to whoever refuses them, in any words", async () => {
  const strict = service((body) => (JSON.stringify(body).includes("system") ? "参数错误" : undefined));
  const messages = [user("好"), { role: "system", content: "要简短" }];
  expect((await strict.send({ model: "plain", messages }, "/messages")).status).toBe(200);
  const told = ["要简短", "好"].map((text) => ({ type: "text", text }));
  expect(strict.asked.at(-1)).toEqual({ model: "plain", messages: [user(told)] });
});

// No field is named here, so there is nothing to change and the first refusal comes back after one
// request.
test("any other refusal stays what it is", async () => {
  const closed = service(() => "余额不足");
  const answer = await closed.send({ model: "closed", messages: [user("好")], max_tokens: 1000 });
  expect([answer.status, (await answer.readText(100)).text, closed.asked.length]).toEqual([400, "余额不足", 1]);
});
