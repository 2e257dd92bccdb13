/*
 * Checks the way from a protocol's events to a finished reply, and how `streamReply` asks for one.
 * The first tests use `gather`, which leaves out bytes and network: objects go through the
 * adapter's reader straight into the gatherer. The last ones replace the HTTP client by a mock
 * that rejects, so that only the requests made and the final error count.
 */
import type { HttpClient } from "@riziro/desktop/network";
import { ServiceRefusal } from "@riziro/shared/failures";
import { expect, test, vi } from "vitest";
import { anthropicMessages } from "../protocols/anthropic-messages";
import { openAiCompletions } from "../protocols/openai-completions";
import type { ProtocolAdapter } from "../protocols";
import { createEventDecoder } from "./event-data";
import { createReplyGatherer } from "./gather-reply";
import { streamReply } from "./stream-reply";

function gather(adapter: ProtocolAdapter, events: object[]) {
  const read = adapter.openReader();
  const gatherer = createReplyGatherer();
  // The close is added here, so the events of a test need no ending of their own.
  for (const event of [...events.flatMap(read), { type: "closed" } as const]) gatherer.add(event);
  return gatherer.finish();
}

test.each([{ reasoning: "想" }, { reasoning_content: "想" }, { reasoning: "想", reasoning_content: "想" }])(
  "thoughts are read once, under either name: %j",
  (delta) => expect(gather(openAiCompletions, [{ choices: [{ delta }] }]).reasoning).toBe("想"),
);

test("the input of a provider's own tool is no part of the call before it", () => {
  const block = (type: string, input: string) => [
    { type: "content_block_start", content_block: { type, id: type, name: "web_search" } },
    { type: "content_block_delta", delta: { type: "input_json_delta", partial_json: input } },
    { type: "content_block_stop" },
  ];
  // The blocks carry no index. Input of the second passed on like that would be added to the last
  // call, and `{"a":1}{"b":2}` is no JSON.
  const { toolCalls } = gather(anthropicMessages, [
    ...block("tool_use", '{"a":1}'),
    ...block("server_tool_use", '{"b":2}'),
  ]);
  expect(toolCalls).toMatchObject([{ id: "tool_use", arguments: { a: 1 } }]);
});

// The first input has a real line break inside a string, the second has one between its tokens,
// where it must stay as it is, and the third is wrapped in a string once more.
test.each(['{"a":"x\ny"}', '{\n"a":"x\\ny"}', JSON.stringify('{"a":"x\\ny"}')])(
  "the input of a call is understood however its lines end: %j",
  (input) => {
    const calls = [{ index: 0, id: "c", function: { name: "f", arguments: input } }];
    const { toolCalls } = gather(openAiCompletions, [{ choices: [{ delta: { tool_calls: calls } }] }]);
    expect(toolCalls[0]!.arguments).toEqual({ a: "x\ny" });
  },
);

// The reader finds nothing it knows, so the gatherer sees just the close, which does not count as
// an event.
test("a reply in another protocol is called that, though it ends as it should", () =>
  expect(() => gather(anthropicMessages, [{ choices: [{ delta: { content: "好" } }] }])).toThrow("不是所选协议"));

test("a line without end is given up", () => {
  const decoder = createEventDecoder(() => {});
  const piece = Buffer.alloc(16 * 1024, "x");
  expect(() => {
    // 5000 pieces of 16 KiB are 81,920,000 letters. The limit of 67,108,864 is reached exactly
    // with piece 4096 and exceeded with the next.
    for (let count = 0; count < 5000; count++) decoder.push(piece);
  }).toThrow("过长");
});

test.each([
  ["ollama", 600_000],
  ["anthropic", 120_000],
])("a model of %s has %i ms to begin its answer", async (provider, answerTimeoutMs) => {
  const send = vi.fn().mockRejectedValue(new Error("坏了"));
  const reply = streamReply({
    http: { send } as unknown as HttpClient,
    model: { adapter: openAiCompletions, provider, apiKey: "" },
    request: { url: "", body: {} },
    signal: new AbortController().signal,
    onEvent() {},
  });
  await expect(reply).rejects.toThrow("坏了");
  expect(send).toHaveBeenCalledWith(expect.objectContaining({ answerTimeoutMs }));
});

test.each([
  [20, 2],
  [3_600_000, 1],
])("a service that wants %i ms of rest is asked %i times", async (restMs, times) => {
  const refusal = new ServiceRefusal({ kind: "too-fast", status: 429, words: "限流", restMs });
  // The two errors differ so that the last one shows who was heard: 坏了 comes from a second
  // request, 限流 means that the first refusal was final.
  const send = vi.fn().mockRejectedValueOnce(refusal).mockRejectedValue(new Error("坏了"));
  const begin = performance.now();
  const reply = streamReply({
    http: { send } as unknown as HttpClient,
    model: { adapter: openAiCompletions, provider: "custom", apiKey: "" },
    request: { url: "", body: {} },
    signal: new AbortController().signal,
    onEvent() {},
    // One millisecond of usual delay, so a longer pause must come from `restMs`.
    retryDelay: () => 1,
  });
  await expect(reply).rejects.toThrow(times === 1 ? "限流" : "坏了");
  expect(send).toHaveBeenCalledTimes(times);
  // Slightly less than the 20 ms asked for, since a timer may fire a little early by this clock.
  if (times > 1) expect(performance.now() - begin).toBeGreaterThan(18);
});
