/*
 * Checks the rules by which the renderer tells the state of an agent run, joins its messages and
 * picks a first model. The functions under test are called directly with small made-up values,
 * without a store or a host. Messages are named by single letters, so that a whole list can be
 * compared as one word. Several tests compare by identity, because an unchanged object is part of
 * what they demand.
 */
import type { Channel, CompletionFields, RetryAttempt, SDKMessage } from "@riziro/shared/messages";
import { describeRunFailure } from "@riziro/shared/sessions";
import { expect, test } from "vitest";
import { resolveAgentModelSelection } from "./agent-defaults";
import { withLiveMessages, withNewest } from "./message-lists";
import { describeAgentRunStatus } from "./run-status";
import { agentStreamReducer, isSameRun, settleAgentStreamingState, type AgentStreamEvent } from "./stream-state";

/**
 * The letter becomes the uuid. Fields in the second argument come last and so override the
 * defaults.
 */
const said = (uuid: string, more = {}): SDKMessage => ({ type: "assistant", uuid, message: { content: [] }, ...more });
const lettersOf = (messages: readonly SDKMessage[] | undefined) => messages?.map(({ uuid }) => uuid).join("");
/**
 * Plays the events in order on a run that has just begun. Without events it gives that first state
 * itself.
 */
const after = (...events: AgentStreamEvent[]) => events.reduce(agentStreamReducer, { running: true });
const attemptData = { attempt: 1 } as RetryAttempt;

// Jotai tells readers of an atom only when its value is another object, so a new but equal state
// for each streamed word would redraw them all.
test("words that stream leave the state of the run the same object", () => {
  const state = after();
  expect(agentStreamReducer(state, { type: "message", message: said("a") })).toBe(state);
});

test("retries end with the model's next word, unless they have failed", () => {
  const starting: AgentStreamEvent = {
    type: "retry",
    status: "starting",
    attempt: 1,
    maxAttempts: 5,
    delaySeconds: 1,
    reason: "",
  };
  // The second start must keep the attempt that was noted between the two, so the history holds
  // one entry and not none.
  const retrying = after(starting, { type: "retry", status: "attempt", attemptData }, starting);
  expect(retrying.retrying).toMatchObject({ maxAttempts: 5, history: [attemptData] });
  // The limit comes from the latest start, 36 instead of 5, and the history stays empty because no
  // attempt was reported.
  expect(after(starting, { ...starting, maxAttempts: 36 }).retrying).toMatchObject({ maxAttempts: 36, history: [] });
  expect(describeAgentRunStatus(retrying, null, []).kind).toBe("retrying");
  expect(agentStreamReducer(retrying, { type: "message", message: said("a") }).retrying).toBeUndefined();

  // Here the failure arrives without any start before it. Nobody has named a limit, so 3 is what
  // the state falls back on, and settling the run must not wipe the failure.
  const failed = after({ type: "retry", status: "failed", attemptData });
  expect(describeAgentRunStatus(failed, null, [])).toMatchObject({ kind: "interrupted", showRetry: true });
  expect(settleAgentStreamingState(failed).retrying).toMatchObject({ maxAttempts: 3, failed: true });
});

// The run still counts as active although there is no line to show. The boundary message brings
// the line back.
test("a compaction hides the status line for as long as it lasts", () => {
  const system = (subtype: string): AgentStreamEvent => ({ type: "message", message: { type: "system", subtype } });
  expect(describeAgentRunStatus(after(system("compacting")), null, [])).toMatchObject({ kind: "none", active: true });
  expect(describeAgentRunStatus(after(system("compacting"), system("compact_boundary")), null, []).kind).toBe(
    "running",
  );
});

// Runs are told apart by their start: an end that carries 4 does not belong to the run that began
// at 5.
test("the end of an earlier run does not end the one that is shown", () => {
  expect(isSameRun({ running: true, startedAt: 5 }, { startedAt: 4 })).toBe(false);
  expect(isSameRun({ running: true, startedAt: 5 }, { startedAt: 5 })).toBe(true);
});

test("a message grows in its place, and a replay neither doubles nor shortens it", () => {
  // Both have the same uuid, and only the first is marked as still growing.
  const [partial, whole] = [said("b", { _partial: true }), said("b")];
  // The whole "b" takes the place of the partial one, ahead of "c". The replayed "a" and the late
  // partial "b" then change nothing.
  const live = withLiveMessages([], [said("a"), partial, said("c"), whole, said("a"), partial]);
  expect(lettersOf(live)).toBe("abc");
  expect(live[1]).toBe(whole);
});

test.each([
  { page: "efgh", from: 4, joined: "cdefgh", why: "overlaps" },
  { page: "gh", from: 6, joined: "cdefgh", why: "follows directly" },
  { page: "abcdefg", from: 0, joined: "cdefg", why: "reaches further back" },
  { page: "de", from: 3, joined: "cde", why: "has become shorter" },
  { page: "hi", from: 7, joined: undefined, why: "leaves a gap" },
])("the end of a log that $why", ({ page, from, joined }) => {
  const held = { messages: [..."cdef"].map((id) => said(id)), startIndex: 2, total: 6, hasMore: true };
  const total = from + page.length;
  const read = {
    messages: [...page].map((id) => said(id)),
    startIndex: from,
    endIndex: total - 1,
    total,
    hasMore: from > 0,
  };
  const messages = withNewest(held, read)?.messages;
  expect(lettersOf(messages)).toBe(joined);
  // The third message is "e" in every joined case. It must be the object already held, not the
  // equal one just read.
  if (messages) expect(messages[2]).toBe(held.messages[2]);
});

test("lines of the log that are no messages take none off the screen", () => {
  const pageOf = (letters: string, startIndex: number, total: number) => ({
    messages: [...letters].map((id) => said(id)),
    startIndex,
    total,
    endIndex: total - 1,
    hasMore: startIndex > 0,
  });
  // Five messages stand on six lines, so a message's place in the list is not its line number. The
  // two lists have to be joined by what they share, here "def".
  const held = pageOf("abdef", 0, 6);
  expect(lettersOf(withNewest(held, pageOf("defg", 2, 7))?.messages)).toBe("abdefg");
  // Somebody has gone back elsewhere and written on: further back it is found where the two meet.
  expect(withNewest(held, pageOf("xyz", 4, 7))).toBeNull();
  expect(lettersOf(withNewest(held, pageOf("abxyz", 0, 7))?.messages)).toBe("abxyz");
  expect(lettersOf(withNewest(held, pageOf("xyz", 0, 3))?.messages)).toBe("xyz");
});

test("messages under one id are neither doubled nor taken for each other, however often the log is read", () => {
  // These two have no uuid and the same time, and differ only in their text. In the log below "b"
  // also occurs twice.
  const results = ["甲", "乙"].map((text): SDKMessage => {
    return { type: "assistant", message: { content: [{ type: "text", text }] }, _createdAt: 5 };
  });
  const log = [said("a"), ...results, said("b"), said("c"), said("b")];
  // The clone gives equal messages that are other objects, as a fresh reading would, so identity
  // cannot help to match them.
  const pageFrom = (startIndex: number) => ({
    messages: structuredClone(log.slice(startIndex)),
    startIndex,
    total: log.length,
    endIndex: log.length - 1,
    hasMore: startIndex > 0,
  });
  const held = { messages: log, startIndex: 0, total: log.length, hasMore: false };
  // Wherever the page begins, even at the last "b" alone, it brings nothing new, and the held
  // object itself must come back.
  for (let from = 0; from < log.length; from++) expect(withNewest(held, pageFrom(from))).toBe(held);
});

// The last case ends as "completed" and is still told as a failure, because its subtype names an
// error. The text of an error is shown without the blanks around it.
test.each<[Partial<CompletionFields>, string | undefined]>([
  [{ endReason: "completed" }, undefined],
  [{ endReason: "stopped_by_user", stoppedByUser: true }, undefined],
  [{ endReason: "error", resultErrors: ["", " 超时 "] }, "任务执行出错：超时"],
  [{ endReason: "unknown" }, "任务中断"],
  [{ endReason: "completed", resultSubtype: "error_max_budget_usd" }, "任务被中断：已达到预算上限。"],
])("the end %j is told as %s", (end, text) => {
  expect(describeRunFailure({ stoppedByUser: false, ...end })).toBe(text);
});

// The list in "claude" holds the channels chosen for that runtime. When it is empty, the choice
// moves on to "pi". For the deleted channel "openai" wins although "anthropic" stands first, so
// the runtime's preferred family decides there.
test.each([
  { runtime: "pi", claude: [], wanted: "anthropic", chosen: "pi anthropic" },
  { runtime: "pi", claude: [], wanted: "deleted", chosen: "pi openai" },
  { runtime: "claude", claude: ["anthropic"], wanted: "openai", chosen: "claude anthropic" },
  { runtime: "claude", claude: [], wanted: "anthropic", chosen: "pi anthropic" },
] as const)("who wants $wanted on $runtime begins with $chosen", ({ runtime, claude, wanted, chosen }) => {
  const channels = ["anthropic", "openai"].map(
    (id) => ({ id, provider: id, enabled: true, models: [{ id: "m", enabled: true }] }) as Channel,
  );
  const selection = resolveAgentModelSelection(channels, runtime, claude, { channelId: wanted, modelId: "m" });
  expect(`${selection?.runtime} ${selection?.channelId}`).toBe(chosen);
});
