/*
 * Counts the tokens of two small logs, written as lines of JSON into a temporary folder, where the
 * second log repeats a message of the first.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { expect, onTestFinished, test } from "vitest";
import { sumDailyTokens } from "./daily-tokens";

test("what a fork has taken along is counted once, and a turn that was stopped counts too", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-tokens-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Months count from 0, so 4 is May; local time gives the same day key in any time zone.
  const _createdAt = new Date(2026, 4, 3).getTime();
  const first = { type: "result", uuid: "1", _createdAt, usage: { input_tokens: 100, output_tokens: 10 } };
  const stopped = { type: "system", uuid: "2", _createdAt, _usage: { input_tokens: 7 } };
  const logs = Object.entries({ origin: [first, stopped], fork: [first, { ...first, uuid: "3" }] });
  for (const [name, lines] of logs)
    writeFileSync(join(folder, name), lines.map((line) => JSON.stringify(line)).join("\n"));
  const paths = logs.map(([name]) => join(folder, name));
  const { days } = await sumDailyTokens(
    paths,
    { first: "2026-05-01", last: "2026-05-04" },
    (line) => JSON.parse(line) as SDKMessage,
  );
  // The origin gives 110 and 7. The fork's copy of uuid 1 is skipped, and its own uuid 3 adds 110:
  // 227.
  expect([...days]).toEqual([["2026-05-03", 227]]);
});
