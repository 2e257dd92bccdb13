/*
 * Runs the patient client against a service that gives a prepared list of answers, and checks what
 * the caller gets and how many waits were announced. The clock is mocked and moves only when a
 * request is sent, so minutes of outage pass in milliseconds.
 */
import { randomUUID } from "node:crypto";
import { HttpFailure, type HttpClient } from "@riziro/desktop/network";
import { ServiceRefusal, type FailureKind } from "@riziro/shared/failures";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPatience } from ".";

// The pauses become 1, 2, 4, 8 and then 16 ms. They are really waited for.
beforeEach(() => void vi.stubEnv("RIZIRO_RETRY_BASE_MS", "1"));
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

type Told = "fine" | readonly [kind: FailureKind, restMs?: number];

const busy: Told = ["busy"];
const fine: Told = "fine";

/** A service of its own, which gives these answers. Each takes it so long on everybody's clock. */
function serviceWith(answers: readonly (Told | Error)[], { minutes = 0 } = {}) {
  // Copied because each request takes one away, while the table keeps its rows.
  const left = [...answers];
  let time = Date.now();
  vi.spyOn(Date, "now").mockImplementation(() => time);
  async function send() {
    time += minutes * 60_000;
    const told = left.shift()!;
    if (told instanceof Error) throw told;
    if (told === "fine") return told;
    const [kind, restMs = 0] = told;
    throw new ServiceRefusal({ kind, status: 0, words: "", restMs });
  }
  const onRetry = vi.fn();
  const patience = createPatience(onRetry);
  const client = patience.clientOver({ send } as unknown as HttpClient, ({ url }) => url);
  // Which services and models have answered is remembered for the whole module. A random host,
  // whose address also serves as the model, makes each service start unknown.
  const url = `https://${randomUUID()}.test/v1`;
  return {
    left,
    ask: () =>
      client.send({ url }).catch((error: Error) => {
        if (error instanceof ServiceRefusal) return error.failure.kind;
        throw error;
      }),
    // Each wait is announced twice, as "starting" and as "attempt". Only the second is counted.
    waits: () =>
      onRetry.mock.calls.flatMap(([{ status, attemptData }]) =>
        status === "attempt" ? [attemptData.delaySeconds] : [],
      ),
  };
}

// In the row with 50, the named rest outweighs the usual first pause of 1 ms, and 50 ms are told
// as 0.05 seconds.
test.each<[string, Told[], expected: string, waits: unknown]>([
  ["that has worked before is waited for", [fine, ...Array<Told>(9).fill(busy), fine], "fine", { length: 9 }],
  ["that has never worked says so at once", [busy], "busy", []],
  ["that may have begun to think is not asked again", [fine, ["given-up"]], "given-up", []],
  ["whose plan is used up says so at once", [fine, ["used-up"]], "used-up", []],
  ["that names a time is asked again then, also at first", [["too-fast", 50], fine], "fine", [0.05]],
  ["that wants hours is not asked again", [["busy", 3_600_000]], "busy", []],
])("an overloaded service %s", async (_, answers, expected, waits) => {
  const { ask, left, waits: waited } = serviceWith(answers);
  let last: unknown;
  // One call may use up several answers, so calls go on until none is left, and the last result
  // counts.
  while (left.length > 0) last = await ask();
  expect(last).toBe(expected);
  expect(waited()).toMatchObject(waits as object);
});

test("whoever asks again after an outage of eight minutes begins no new wait, until something has worked", async () => {
  const away = new HttpFailure("unreachable", "无法连接");
  // The second call fails at 0, 2, 4, 6 and 8 minutes of trouble. Four waits fit, and the fifth
  // pause would pass the limit. The sixth failure and the busy answer fall to later calls, which
  // find the time used up.
  const { ask, waits } = serviceWith([fine, ...Array<Error>(6).fill(away), busy, fine, busy, fine], { minutes: 2 });
  await ask();
  await expect(ask()).rejects.toThrow("无法连接");
  expect(waits()).toHaveLength(4);
  await expect(ask()).rejects.toThrow("无法连接");
  expect(await ask()).toBe("busy");
  expect(waits()).toHaveLength(4);
  // The first success ends the old trouble, so the last busy answer is waited for again: the fifth
  // wait.
  expect([await ask(), await ask()]).toEqual([fine, fine]);
  expect(waits()).toHaveLength(5);
});
