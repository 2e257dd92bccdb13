/*
 * Checks what is read back from a session's log once no turn is running, with real files in a
 * temporary folder. Each test writes JSON lines to the log of session "one" and then asks the
 * stored readings or `shareOf` for the result. The message fixtures are shared and spread into
 * variants, so a changed number in one of them moves the expected values of several tests.
 */
import { appendFileSync, existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { createMessageStore, messagePathIn } from "@riziro/storage/sessions";
import { expect, onTestFinished, test } from "vitest";
import { knowsBirthTimes } from "../../../../tools/testing/wine";
import { createContextUsage } from ".";
import { createStoredReadings } from "./stored-reading";

/**
 * Makes 1,500 input tokens: 1,000 + 500, with the null counted as 0.
 */
const usage = { input_tokens: 1_000, cache_read_input_tokens: 500, cache_creation_input_tokens: null };
const reply = { type: "assistant", _channelModelId: "m", message: { content: [], usage } };
const uncounted = { ...reply, message: { content: [], usage: { input_tokens: 0 } } };
const ofSubagent = { ...reply, parent_tool_use_id: "call", message: { content: [], usage: { input_tokens: 7 } } };
const modelUsage = { m: { contextWindow: 64_000 } };
const result = { type: "result", subtype: "success", _channelModelId: "m", usage: { input_tokens: 9 }, modelUsage };
const boundary = { type: "system", subtype: "compact_boundary" };

/**
 * The stored readings and `shareOf` work on the same log, and `append` lets a test grow it after a
 * reading has been kept.
 */
function sessionWith(...lines: (object | string)[]) {
  const root = mkdtempSync(join(tmpdir(), "riziro-usage-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const paths = resolveSessionStorePaths(join(root, "root"));
  const logPathOf = messagePathIn(paths);
  mkdirSync(dirname(logPathOf("one")), { recursive: true });
  const append = (line: object | string) =>
    appendFileSync(logPathOf("one"), `${typeof line === "string" ? line : JSON.stringify(line)}\n`);
  lines.forEach(append);
  const logs = { logPathOf, readPage: createMessageStore(paths).readPage };
  return {
    append,
    folder: dirname(logPathOf("one")),
    shareOf: createContextUsage({ ...logs, getSession: () => undefined }).shareOf,
    ...createStoredReadings(logs),
  };
}

// Forty sub-agent lines take the search past its pages of 16 to the reply at the very start. In
// the single-request case the newest result yields 9, and the search ends at the older result
// before it can reach the 1,500.
test.each([
  ["the last request, with the result's window", [reply, result], { inputTokens: 1_500, contextWindow: 64_000 }],
  ["not a sub-agent's, however many", [reply, ...Array<object>(40).fill(ofSubagent)], { inputTokens: 1_500 }],
  ["a provider that counts late", [uncounted, { ...result, _lateUsage: usage }], { inputTokens: 1_500 }],
  ["the sum of a single request", [reply, result, uncounted, { ...result, num_turns: 1 }], { inputTokens: 9 }],
  ["a compaction", [reply, { ...boundary, compact_metadata: { post_tokens: 80 } }], { inputTokens: 80 }],
  ["a compaction without a figure", [reply, boundary], undefined],
  ["a broken line at the end", [reply, '{"type":"sys'], undefined],
  ["a broken line before it", ['{"type":"sys', reply], { inputTokens: 1_500 }],
])("%s", async (_, lines, expected) => {
  // An undefined `expected` stays undefined, so those cases demand that there is no reading at
  // all.
  expect(await sessionWith(...lines).read("one")).toEqual(expected && expect.objectContaining(expected));
});

// The second reply makes the log longer but leaves it the same file, so the kept snapshot serves
// as baseline. Its model "m" matches, which lends 32,000 to the new count of 2,000; no result in
// the log could supply a window.
test.runIf(knowsBirthTimes)("a turn that a crash has ended keeps the window that its runtime named", async () => {
  const session = sessionWith(reply);
  await session.keep("one", { inputTokens: 1_500, model: "m", contextWindow: 32_000 });
  session.append({ ...reply, message: { content: [], usage: { input_tokens: 2_000 } } });
  expect(await session.read("one")).toMatchObject({ inputTokens: 2_000, contextWindow: 32_000 });
});

test("what the provider had in its cache fills the window once", async () => {
  expect(await sessionWith(reply, result).shareOf("one")).toBe(1_500 / 64_000);
});

// `keep` is not awaited before the rename, so its write may still be waiting. If it runs
// afterwards, it finds no log at the old path and gives up before it touches the folder.
test("a project that is moved away at this moment is not made anew", async () => {
  const { folder, keep } = sessionWith(reply);
  const kept = keep("one", { inputTokens: 1_500 });
  renameSync(folder, `${folder}-moved`);
  await kept;
  expect(existsSync(folder)).toBe(false);
});
