import { randomUUID } from "node:crypto";
import { formAnswer, type HttpClient } from "@riziro/desktop/network";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { patientClient } from ".";

beforeEach(() => void vi.stubEnv("RIZIRO_RETRY_BASE_MS", "1"));
afterEach(() => void vi.unstubAllEnvs());

const busy = [503, "overloaded"] as const;
const fine = [200, "好"] as const;

test.each<[string, readonly (readonly [number, string])[], readonly [number, string], retries: number]>([
  ["that has worked before is waited for", [fine, ...Array(9).fill(busy), fine], fine, 9],
  ["that has never worked says so at once", [busy], busy, 0],
  ["that may have begun to think is not asked again", [fine, [504, "timeout"]], [504, "timeout"], 0],
  ["whose plan is used up says so at once", [fine, [429, "usage_limit_reached"]], [429, "usage_limit_reached"], 0],
  ["where the money is used up says so at once", [fine, [429, "insufficient_quota"]], [429, "insufficient_quota"], 0],
])("an overloaded service %s", async (_, answers, expected, retries) => {
  const url = `https://${randomUUID()}.test/v1`;
  const left = [...answers];
  async function send() {
    const [status, text] = left.shift()!;
    return formAnswer(
      { status, headers: {} },
      (async function* () {
        yield Buffer.from(text);
      })(),
    );
  }
  const onRetry = vi.fn();
  const client = patientClient({ send } as unknown as HttpClient, { modelAsked: (request) => request.url, onRetry });
  let last: readonly [number, string] | undefined;
  while (left.length > 0) {
    const answer = await client.send({ url });
    last = [answer.status, (await answer.readText(100)).text];
  }
  expect(last).toEqual(expected);
  expect(onRetry.mock.calls.filter(([{ status }]) => status === "attempt")).toHaveLength(retries);
});
