/*
 * Sends odd completion streams through readCompletions and then through the ordinary decoder,
 * reader and gatherer, to show that the later stages need not know about the oddities. The cases
 * cover tool calls with missing or repeated ids, places and names, and replies that end in unusual
 * ways or not at all. They look at the gathered reply, not at the repaired events.
 */
import { expect, test } from "vitest";
import { openAiCompletions } from "../protocols/openai-completions";
import { createEventDecoder } from "../stream/event-data";
import { createReplyGatherer } from "../stream/gather-reply";
import { readCompletions } from "./completion-stream";

/**
 * Runs the whole path for one stream; sent stands for the text of the request, where ids may
 * already be in use.
 */
async function read(text: string, sent = "") {
  const gatherer = createReplyGatherer();
  const readEvent = openAiCompletions.openReader();
  const decoder = createEventDecoder((data) => {
    // The closing mark is no JSON, so it has to be kept from the parser.
    if (data !== "[DONE]") readEvent(JSON.parse(data)).forEach(gatherer.add);
  });
  const body = (async function* () {
    yield Buffer.from(text);
  })();
  for await (const piece of readCompletions(body, sent)) decoder.push(piece);
  decoder.end();
  return gatherer.finish();
}

const DONE = "data: [DONE]\n\n";
/**
 * Makes one event for each choice, and no closing mark: a case adds DONE itself or leaves it out
 * on purpose.
 */
const events = (...choices: object[]) =>
  choices.map((choice) => `data: ${JSON.stringify({ choices: [{ index: 0, ...choice }] })}\n\n`).join("");

const piece = (index: unknown, id: unknown, name: unknown, input: unknown) => ({
  index,
  id,
  function: { name, arguments: input },
});
/**
 * Each is a complete object, which matters: after whole input, a further piece with a name and
 * input begins another call, while after '{"a"' it continues the same one.
 */
const [look, again] = ['{"a":1}', '{"a":2}'];

// In the first case the ids "x" and "y" differ, yet '{"a"' is not whole and the name is the same,
// so both pieces make one call with {"a":1}. In the last, place and missing id are the same, but
// the first input is whole, so the second piece opens a call of its own.
test.each<[string, pieces: object[], inputs: object[]]>([
  ["with a new id and its name in every piece", [piece(0, "x", "f", '{"a"'), piece(0, "y", "f", ":1}")], [{ a: 1 }]],
  ["with its id too late", [piece(0, undefined, "f", ""), piece(0, "x", undefined, look)], [{ a: 1 }]],
  ["with its name too late", [piece(0, "x", undefined, '{"a"'), piece(0, null, "f", ":1}")], [{ a: 1 }]],
  ["with a record for its input", [piece(0, "x", "f", { a: 1 })], [{ a: 1 }]],
  ["without a place", [piece(undefined, "x", "f", ""), piece(undefined, undefined, null, look)], [{ a: 1 }]],
  ["whose name comes once more in the end", [piece(0, "", "f", look), piece(0, "", "f", "")], [{ a: 1 }]],
  ["beside another at the same place", [piece(0, "x", "f", look), piece(0, "y", "f", again)], [{ a: 1 }, { a: 2 }]],
  ["beside another with the same id", [piece(0, "x", "f", look), piece(1, "x", "f", again)], [{ a: 1 }, { a: 2 }]],
  ["beside another without any id", [piece(0, "", "f", look), piece(0, "", "f", again)], [{ a: 1 }, { a: 2 }]],
])("a call %s", async (_name, pieces, inputs) => {
  const { toolCalls } = await read(events(...pieces.map((each) => ({ delta: { tool_calls: [each] } }))) + DONE);
  expect(toolCalls.map((call) => [call.name, call.arguments])).toEqual(inputs.map((input) => ["f", input]));
  // Empty ids all count as "none", so two calls left without an id would shrink the set to one and
  // fail.
  expect(new Set(toolCalls.map(({ id }) => id || "none"))).toHaveLength(inputs.length);
});

// The same stream is read twice: the id is kept while the request does not contain it, and
// replaced once it stands there in quotes.
test("a call's id that the conversation knows already is another's", async () => {
  const call = events({ delta: { tool_calls: [piece(0, "call_0", "f", look)] } }) + DONE;
  expect((await read(call)).toolCalls[0]!.id).toBe("call_0");
  expect((await read(call, '{"id":"call_0"}')).toolCalls[0]!.id).not.toBe("call_0");
});

// The reason is made up only when [DONE] comes without one. "max_tokens" is translated to
// "length", and a whole message that follows its own deltas is dropped, or the text would be there
// twice.
test.each<[string, stream: string, end: string]>([
  ["does not say that it ends", events({ delta: { content: "好" }, finish_reason: "" }) + DONE, "complete"],
  ["ends in other words", events({ delta: { content: "好" } }, { delta: {}, finish_reason: "max_tokens" }), "length"],
  ["comes as a whole", events({ message: { content: "好" }, finish_reason: "stop" }) + DONE, "complete"],
  ["is said twice", events({ delta: { content: "好" } }, { message: { content: "好" } }) + DONE, "complete"],
  ["has no empty lines", events({ delta: { content: "好" } }).trim() + "\n" + DONE, "complete"],
  [
    "comes between other things",
    `data:\n\ndata: 嗯\n\n: 等\n\n${events({ delta: { content: "好" } })}${DONE}`,
    "complete",
  ],
])("a reply that %s", async (_name, stream, endReason) =>
  expect(await read(stream)).toMatchObject({ content: "好", endReason }),
);

// Neither a reason nor [DONE] arrives, so no end is added and the gatherer has to refuse the
// reply.
test("a reply that breaks off is not taken for a whole one", () =>
  expect(read(events({ delta: { content: "好" } }))).rejects.toThrow("写完之前关闭"));
