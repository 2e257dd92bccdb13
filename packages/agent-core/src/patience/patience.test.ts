import { randomUUID } from "node:crypto";
import { formAnswer, HttpFailure, type HttpClient } from "@riziro/desktop/network";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createPatience } from ".";

beforeEach(() => void vi.stubEnv("RIZIRO_RETRY_BASE_MS", "1"));
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

type Told = readonly [status: number, text: string, rest?: string];

const busy: Told = [503, "overloaded"];
const fine: Told = [200, "好"];

/** A service of its own, which gives these answers. Each takes it so long on everybody's clock. */
function serviceWith(answers: readonly (Told | Error)[], { minutes = 0 } = {}) {
  const left = [...answers];
  let time = Date.now();
  vi.spyOn(Date, "now").mockImplementation(() => time);
  async function send() {
    time += minutes * 60_000;
    const told = left.shift()!;
    if (told instanceof Error) throw told;
    const [status, text, rest] = told;
    const body = {
      [Symbol.asyncIterator]: async function* () {
        yield Buffer.from(text);
      },
    };
    return formAnswer({ status, headers: { "retry-after": rest } }, body);
  }
  const onRetry = vi.fn();
  const patience = createPatience(onRetry);
  const client = patience.clientOver({ send } as unknown as HttpClient, ({ url }) => url);
  const url = `https://${randomUUID()}.test/v1`;
  return {
    left,
    async ask(): Promise<Told> {
      const { status, headers, readText } = await client.send({ url });
      const rest = headers["retry-after"] as string | undefined;
      const { text } = await readText(1000);
      return rest ? [status, text, rest] : [status, text];
    },
    waits: () =>
      onRetry.mock.calls.flatMap(([{ status, attemptData }]) =>
        status === "attempt" ? [attemptData.delaySeconds] : [],
      ),
  };
}

test.each<[string, Told[], Told, waits: unknown]>([
  ["that has worked before is waited for", [fine, ...Array<Told>(9).fill(busy), fine], fine, { length: 9 }],
  ["that has never worked says so at once", [busy], busy, []],
  ["that may have begun to think is not asked again", [fine, [504, "timeout"]], [504, "timeout"], []],
  ["whose plan is used up says so at once", [fine, [429, "usage_limit_reached"]], [429, "usage_limit_reached"], []],
  ["where the money is used up says so at once", [fine, [429, "insufficient_quota"]], [429, "insufficient_quota"], []],
  ["that names a time is asked again then, also at first", [[429, "slow down", "0.05"], fine], fine, [0.05]],
  ["that wants hours is not asked again", [[503, "busy", "3600"]], [425, expect.stringContaining("3600 秒后")], []],
])("an overloaded service %s", async (_, answers, expected, waits) => {
  const { ask, left, waits: waited } = serviceWith(answers);
  let last: Told | undefined;
  while (left.length > 0) last = await ask();
  expect(last).toEqual(expected);
  expect(waited()).toMatchObject(waits as object);
});

test("whoever asks again after an outage of eight minutes begins no new wait, until something has worked", async () => {
  const away = new HttpFailure("unreachable", "无法连接");
  const { ask, waits } = serviceWith([fine, ...Array<Error>(6).fill(away), busy, fine, busy, fine], { minutes: 2 });
  await ask();
  await expect(ask()).rejects.toThrow("无法连接");
  expect(waits()).toHaveLength(4);
  await expect(ask()).rejects.toThrow("无法连接");
  expect(await ask()).toEqual(busy);
  expect(waits()).toHaveLength(4);
  expect([await ask(), await ask()]).toEqual([fine, fine]);
  expect(waits()).toHaveLength(5);
});
