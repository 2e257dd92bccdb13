/*
 * Sends streams that bend their protocol through `inOneForm` and a translator, and checks what a
 * plain client then understands. `read` does this for most tests: the translated bytes are cut
 * into events, the protocol's own reader turns these into reply events, and the gatherer puts the
 * reply together, so the expectations speak of finished replies rather than of bytes. A few tests
 * look at the pieces themselves, where order, event names or the moment of leaving matter. What
 * `inOneForm` learns about a model's way of ending outlives one stream, so tests that depend on it
 * use model names of their own.
 */
import { setTimeout as wait } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { anthropicMessages } from "../../protocols/anthropic-messages";
import { openAiCompletions } from "../../protocols/openai-completions";
import { openAiResponses } from "../../protocols/openai-responses";
import { createEventDecoder } from "../../stream/event-data";
import { createReplyGatherer } from "../../stream/gather-reply";
import { inOneForm, type Translator } from ".";
import { translateCompletions } from "./completions";
import { translateMessages } from "./messages";
import { translateResponses } from "./responses";

/**
 * Its output is empty, so whatever a test finds in the reply must come from the events before it.
 */
const COMPLETED = { type: "response.completed", response: { output: [] } };

/**
 * Adapter and translator stand under one key, so that `read` cannot pair the reader of one
 * protocol with the translator of another.
 */
const SPOKEN = {
  completions: [openAiCompletions, translateCompletions],
  messages: [anthropicMessages, translateMessages],
  responses: [openAiResponses, translateResponses],
} as const;

const bytesOf = async function* (text: string) {
  yield Buffer.from(text);
};
/**
 * Keeps the raw event as its message, by which a test can recognise the failure that was reported.
 */
const refusalIn = (event: string) => new Error(event);
const inForm = (text: string, translator: Translator, model = "m") =>
  inOneForm({ body: bytesOf(text), translator, refusalIn, model, leave() {} });

/** What a client that knows only the protocol makes of a stream. */
async function read(text: string, sent = "", protocol: keyof typeof SPOKEN = "completions", model = "m") {
  // `read` adds no "closed" event of its own. Unless the translated stream brings an end that the
  // reader understands, `finish` throws, which is how the tests notice a reply that broke off.
  const [adapter, translate] = SPOKEN[protocol];
  const gatherer = createReplyGatherer();
  const readEvent = adapter.openReader();
  const decoder = createEventDecoder((data) => {
    if (data !== "[DONE]") readEvent(JSON.parse(data)).forEach(gatherer.add);
  });
  for await (const piece of inForm(text, translate(sent), model)) decoder.push(piece);
  decoder.end();
  return gatherer.finish();
}

const DONE = "data: [DONE]\n\n";
/**
 * Each choice becomes an event of its own. `index: 0` stands before the spread, so a choice could
 * still bring another index.
 */
const events = (...choices: object[]) =>
  choices.map((choice) => `data: ${JSON.stringify({ choices: [{ index: 0, ...choice }] })}\n\n`).join("");

/**
 * The fields are `unknown` so that a test can send wrong types. `undefined` disappears in
 * `JSON.stringify` while `null` is sent, and services do both.
 */
const piece = (index: unknown, id: unknown, name: unknown, input: unknown) => ({
  index,
  id,
  function: { name, arguments: input },
});
const [look, again] = ['{"a":1}', '{"a":2}'];

// The number of inputs is the number of calls expected. Ids alone do not decide it: in the first
// row `{"a"` under "x" and `:1}` under "y" are one call, because the first input was unfinished;
// further down "x" and "y" at the same place are two, because `{"a":1}` was already whole.
test.each<[string, pieces: object[], inputs: object[]]>([
  ["with a new id and its name in every piece", [piece(0, "x", "f", '{"a"'), piece(0, "y", "f", ":1}")], [{ a: 1 }]],
  ["with its id too late", [piece(0, undefined, "f", ""), piece(0, "x", undefined, look)], [{ a: 1 }]],
  ["with its name too late", [piece(0, "x", undefined, '{"a"'), piece(0, null, "f", ":1}")], [{ a: 1 }]],
  ["with a record for its input", [piece(0, "x", "f", { a: 1 })], [{ a: 1 }]],
  ["without a place", [piece(undefined, "x", "f", ""), piece(undefined, undefined, null, look)], [{ a: 1 }]],
  ["whose name comes once more in the end", [piece(0, "", "f", look), piece(0, "", "f", "")], [{ a: 1 }]],
  ["that begins with an empty input", [piece(0, "x", "f", "{}"), piece(0, undefined, undefined, look)], [{ a: 1 }]],
  ["without any input", [piece(0, "x", "f", "null")], [{}]],
  ["beside another at the same place", [piece(0, "x", "f", look), piece(0, "y", "f", again)], [{ a: 1 }, { a: 2 }]],
  ["beside another with the same id", [piece(0, "x", "f", look), piece(1, "x", "f", again)], [{ a: 1 }, { a: 2 }]],
  ["beside another without any id", [piece(0, "", "f", look), piece(0, "", "f", again)], [{ a: 1 }, { a: 2 }]],
])("a call %s", async (_name, pieces, inputs) => {
  // No piece is followed by a finish reason. The gatherer drops all calls of a reply that is not
  // "complete", so this also checks that such a stream counts as complete.
  const { toolCalls } = await read(events(...pieces.map((each) => ({ delta: { tool_calls: [each] } }))) + DONE);
  expect(toolCalls.map((call) => [call.name, call.arguments])).toEqual(inputs.map((input) => ["f", input]));
  // Calls without an id all become "none", so two of them would leave one entry where two are
  // expected.
  expect(new Set(toolCalls.map(({ id }) => id || "none"))).toHaveLength(inputs.length);
});

test("a call's id that the conversation knows already is another's", async () => {
  const call = events({ delta: { tool_calls: [piece(0, "call_0", "f", look)] } }) + DONE;
  expect((await read(call)).toolCalls[0]!.id).toBe("call_0");
  // The second argument is what the conversation already holds. The same id is kept when that is
  // empty, as the line above shows, and must change when it occurs there.
  expect((await read(call, '{"id":"call_0"}')).toolCalls[0]!.id).not.toBe("call_0");
});

// Every row must give the same single word. Where a whole message repeats the pieces, a second 好
// would mean that it was added instead of recognised; an empty finish reason must not count as an
// unknown one.
test.each<[string, stream: string, end: string]>([
  ["does not say that it ends", events({ delta: { content: "好" }, finish_reason: "" }) + DONE, "complete"],
  ["ends in other words", events({ delta: { content: "好" } }, { delta: {}, finish_reason: "max_tokens" }), "length"],
  ["comes as a whole", events({ message: { content: "好" }, finish_reason: "stop" }) + DONE, "complete"],
  ["is said twice", events({ delta: { content: "好" } }, { message: { content: "好" } }) + DONE, "complete"],
  ["comes in parts", events({ delta: { content: [{ type: "text", text: "好" }] } }) + DONE, "complete"],
  ["has no empty lines", events({ delta: { content: "好" } }).trim() + "\n" + DONE, "complete"],
  [
    "comes between other things",
    `data:\n\ndata: 嗯\n\n: 等\n\n${events({ delta: { content: "好" } })}${DONE}`,
    "complete",
  ],
])("a reply that %s", async (_name, stream, endReason) =>
  expect(await read(stream)).toMatchObject({ content: "好", endReason }),
);

// The first row cuts both tags in two: `<th` and `ink>` open the thoughts, `</thi` and `nk>` close
// them. `<thin` never becomes a tag and must come out as text in the end, and a tag behind the
// beginning of an answer is part of the answer.
test.each<[pieces: string[], reasoning: string, content: string]>([
  [["\n<th", "ink>想一", "想</thi", "nk>答"], "想一想", "答"],
  [["<think>想", "不完"], "想不完", ""],
  [["<thin"], "", "<thin"],
  [["a < b ", "<think>x</think>"], "", "a < b <think>x</think>"],
])("thoughts in the text: %j", async (pieces, reasoning, content) => {
  const said = pieces.map((text) => ({ delta: { content: text } }));
  const stream = events(...said, { delta: {}, finish_reason: "stop" });
  expect(await read(stream)).toMatchObject({ reasoning, content });
});

// The order of the steps matters, since each stream teaches something about the model it names.
// "other" fails once and is believed the second time; "telling" has once sent a finish reason, so
// silence from it means a broken connection.
test("who closes the connection without a word has finished, unless they usually say so", async () => {
  const said = events({ delta: { content: "好" } });
  const readFrom = (model: string, text: string) => read(text, "", "completions", model);
  expect(await readFrom("silent", events({ delta: { content: "好。" } }))).toMatchObject({ endReason: "complete" });
  // The first time nobody knows, and this may go on.
  await expect(readFrom("other", said)).rejects.toThrow("写完之前关闭");
  expect(await readFrom("other", said)).toMatchObject({ content: "好", endReason: "complete" });
  await readFrom("telling", said + events({ delta: {}, finish_reason: "stop" }));
  await expect(readFrom("telling", said)).rejects.toThrow("写完之前关闭");
  // The usage, which has no choices, is accepted as a sign of the end even from a model that
  // usually gives a reason.
  const usage = 'data: {"choices":[],"usage":{"completion_tokens":1}}\n\n';
  expect(await readFrom("telling", said + usage)).toMatchObject({ endReason: "complete" });
  // In the midst of a call nobody has finished.
  const call = events({ delta: { tool_calls: [piece(0, "a", "look", '{"a":')] } });
  // "silent" was believed above, yet the input `{"a":` is unfinished, and that outweighs the
  // habit.
  await expect(readFrom("silent", call)).rejects.toThrow("写完之前关闭");
});

const text = { type: "message", content: [{ type: "output_text", text: "好" }] };
test.each<[string, said: object[]]>([
  ["tells a text when it is whole", [{ type: "response.output_text.done", output_index: 0, text: "好" }, COMPLETED]],
  ["tells everything in the end", [{ ...COMPLETED, response: { output: [text] } }]],
  ["comes at once", [{ object: "response", status: "completed", output: [text] }]],
  ["does not say that it ends", [{ type: "response.output_item.done", output_index: 0, item: text }]],
])("a response that %s", async (name, said) => {
  const stream = said.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
  // The row's title serves as the model's name, so no row profits from what another has taught
  // about endings.
  expect(await read(stream, "", "responses", name)).toMatchObject({ content: "好", endReason: "complete" });
});

/**
 * An added item has an empty input by default and the done item brings the whole one. An undefined
 * place is left out of the JSON.
 */
const callItem = (type: "added" | "done", place: number | undefined, call_id: string, whole = "") => ({
  type: `response.output_item.${type}`,
  output_index: place,
  item: { type: "function_call", call_id, name: "f", arguments: whole },
});
// Place and id can both mislead. In the last row the first call begins without an id and is done
// as "x", and that is still one call; the next item at place 0 is another, because the first was
// already done.
test.each<[string, said: object[]]>([
  [
    "at the same place",
    [
      callItem("added", 0, "x"),
      callItem("done", 0, "x", look),
      callItem("added", 0, "y"),
      callItem("done", 0, "y", again),
    ],
  ],
  [
    "at the same place, begun together",
    [
      callItem("added", 0, "x"),
      callItem("added", 0, "y"),
      callItem("done", 0, "x", look),
      callItem("done", 0, "y", again),
    ],
  ],
  [
    "with the same id, and without places",
    [
      callItem("added", undefined, "x"),
      callItem("done", undefined, "x", look),
      callItem("done", undefined, "x", again),
    ],
  ],
  [
    "without any id",
    [
      callItem("added", 0, ""),
      callItem("done", 0, "x", look),
      callItem("added", 0, ""),
      callItem("done", 0, "", again),
    ],
  ],
])("two calls of a response %s", async (_name, said) => {
  const stream = [...said, COMPLETED].map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
  const { toolCalls } = await read(stream, "", "responses");
  expect(toolCalls.map((call) => call.arguments)).toEqual([{ a: 1 }, { a: 2 }]);
});

test("texts of a response at the same place are all heard", async () => {
  const item = (words: string) => ({ type: "message", content: [{ type: "output_text", text: words }] });
  // Both items claim place 0. The second is no repetition of the first, so the reply must be 好的
  // and not 好.
  const said = ["好", "的"].map((words) => ({ type: "response.output_item.done", output_index: 0, item: item(words) }));
  const stream = [...said, COMPLETED].map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
  expect(await read(stream, "", "responses")).toMatchObject({ content: "好的" });
});

test("a connection that stays open after the end is left, but not in a pause of one who says with each word that it is the last", async () => {
  const left = vi.fn<() => void>();
  // The first event already says "stop", then comes a pause of 2.1 seconds in which nobody may
  // leave. After the second word an empty delta with a reason follows, and the body stays open for
  // good.
  const body = (async function* () {
    yield Buffer.from(events({ delta: { content: "想" }, finish_reason: "stop" }));
    await wait(2_100);
    // Checked inside the body, because this is the moment before the next word is handed over;
    // afterwards it would be too late to tell.
    expect(left).not.toHaveBeenCalled();
    yield Buffer.from(
      events({ delta: { content: "好" }, finish_reason: "stop" }, { delta: {}, finish_reason: "stop" }),
    );
    // Never settles. The loop below can therefore end only if `inOneForm` stops waiting for the
    // body by itself.
    await new Promise(() => {});
  })();
  for await (const _ of inOneForm({ body, translator: translateCompletions(""), refusalIn, model: "m", leave: left }));
  expect(left).toHaveBeenCalledOnce();
});

test("an event may lie over several lines", async () => {
  // The data lines of one event are joined by a line break. Here it falls behind a comma, where
  // JSON allows one.
  const stream = `data: {"choices":[{"index":0,\ndata: "delta":{"content":"好"}}]}\n\n${DONE}`;
  expect(await read(stream)).toMatchObject({ content: "好" });
});

test("a failure in the midst of a reply comes behind what was said, whatever its form is", async () => {
  const failure = '{"code":500,"msg":"服务繁忙","success":false}';
  const told: string[] = [];
  // Runs on its own and collects as it goes, so that the pieces told before the failure can still
  // be looked at after the rejection.
  const reading = (async () => {
    const stream = `${events({ delta: { content: "好" } })}data: ${failure}\n\n${DONE}`;
    for await (const piece of inForm(stream, translateCompletions(""))) told.push(Buffer.from(piece).toString());
  })();
  await expect(reading).rejects.toThrow(failure);
  // A dot matches no line break, so this allows exactly one data line: neither the failure nor
  // `[DONE]` may have been passed on.
  expect(told.join("")).toMatch(/^data: .*"好".*\n\n$/);
});

const begin = { type: "message_start", message: { content: [], usage: { input_tokens: 1 } } };
const word = { type: "content_block_delta", index: 0, delta: { type: "text_delta", text: "好" } };
const ending = { type: "message_delta", delta: { stop_reason: "end_turn" } };
const called = { type: "tool_use", id: "", name: "f" };
/**
 * `partial_json` should be a string; `unknown` lets a row send a record in its place.
 */
const input = (partial_json: unknown) => ({
  type: "content_block_delta",
  index: 0,
  delta: { type: "input_json_delta", partial_json },
});

// Rows name just the part of the reply that matters to them, and all must end as "complete", even
// with the foreign reason "tool_calls" or without a `message_stop`.
test.each<[string, said: object[], reply: object]>([
  ["forgets how it begins and ends", [word, ending], { content: "好" }],
  ["begins no block", [begin, word, ending, { type: "message_stop" }], { content: "好" }],
  [
    "gives a call no id, and a record for its input",
    [begin, { type: "content_block_start", index: 0, content_block: called }, input({ a: 1 }), ending],
    { toolCalls: [{ id: expect.stringMatching(/^\w{9}$/), name: "f", arguments: { a: 1 } }] },
  ],
  [
    "gives a call's input at its beginning, and ends in another protocol's words",
    [
      begin,
      { type: "content_block_start", index: 0, content_block: { ...called, input: { a: 1 } } },
      { type: "content_block_stop", index: 0 },
      { type: "message_delta", delta: { stop_reason: "tool_calls" } },
    ],
    { toolCalls: [{ arguments: { a: 1 } }] },
  ],
  [
    "comes as a whole",
    [
      {
        type: "message",
        content: [
          { type: "thinking", thinking: "想" },
          { type: "text", text: "好" },
          { ...called, input: { a: 1 } },
        ],
        stop_reason: "tool_use",
      },
    ],
    { reasoning: "想", content: "好", toolCalls: [{ name: "f", arguments: { a: 1 } }] },
  ],
])("a message that %s", async (_name, said, reply) => {
  const stream = said.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
  expect(await read(stream, "", "messages")).toMatchObject({ ...reply, endReason: "complete" });
});

// Compares the bytes, because the decoder used in `read` skips every line that does not begin with
// "data" and would not miss the name.
test("an event of Anthropic's has its name, without which their client does not hear it", async () => {
  const pieces: Uint8Array[] = [];
  for await (const part of inForm(`data: ${JSON.stringify(begin)}\n\n`, translateMessages(""))) pieces.push(part);
  expect(Buffer.concat(pieces).toString()).toBe(`event: message_start\ndata: ${JSON.stringify(begin)}\n\n`);
});

// A comment carries no data, but something must be yielded for it. If it were swallowed, the first
// `next` would end without a value.
test("whoever waits hears that the service still thinks", async () =>
  expect((await inForm(": keep-alive\n\n", translateCompletions("")).next()).value).toBeTruthy());
