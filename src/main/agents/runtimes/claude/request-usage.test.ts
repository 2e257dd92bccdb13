/*
 * Sends a made-up answer of two events through `countRequest` and adds up what it spends.
 * Whichever event names the tokens, the sums must come out the same, and the answer must pass
 * through unchanged.
 */
import { Readable } from "node:stream";
import { text } from "node:stream/consumers";
import type { SDKTokenUsage } from "@riziro/shared/agent-messages";
import { expect, test } from "vitest";
import { countRequest } from "./request-usage";

/**
 * The line break after the data matters: `countRequest` reads a line only when its end has
 * arrived.
 */
const event = (type: string, content: object) => `event: ${type}\ndata: ${JSON.stringify({ type, ...content })}\n\n`;

test.each<[service: string, first: SDKTokenUsage, last: SDKTokenUsage, counted: SDKTokenUsage]>([
  ["counts all at first", { input_tokens: 9, cache_read_input_tokens: 50 }, { output_tokens: 3 }, { input_tokens: 9 }],
  [
    "finds the cache at the end",
    { input_tokens: 59 },
    { input_tokens: 9, cache_read_input_tokens: 50 },
    { input_tokens: 9 },
  ],
  [
    "has all from the cache",
    { input_tokens: 50 },
    { input_tokens: 0, cache_read_input_tokens: 50 },
    { input_tokens: 0 },
  ],
  [
    "counts only at the end",
    { input_tokens: 0 },
    { input_tokens: 9, cache_read_input_tokens: 50 },
    { input_tokens: 9 },
  ],
])("each token is counted once when a service %s", async (_service, first, last, counted) => {
  const total: Record<string, number> = {};
  const allowance = {
    reachedLimit: () => undefined,
    spend(usage: SDKTokenUsage) {
      // A count may be negative: input given as 59 and later as 9 is spent as 59, then -50, which
      // leaves 9.
      for (const [counter, count] of Object.entries(usage)) total[counter] = (total[counter] ?? 0) + count;
    },
  };
  const answer =
    event("message_start", { message: { usage: first } }) +
    event("message_delta", { delta: { stop_reason: "end_turn" }, usage: { output_tokens: 3, ...last } });
  expect(await text(Readable.from([answer]).pipe(countRequest(allowance, "m")))).toBe(answer);
  expect(total).toMatchObject({ ...counted, cache_read_input_tokens: 50, output_tokens: 3 });
});
