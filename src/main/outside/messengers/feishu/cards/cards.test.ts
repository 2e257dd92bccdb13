/*
 * Checks how cards are timed, cut and drawn, with a fake `ask` in place of the network. openCard
 * opens a growing card and records each PUT with its time, number and content, while the test
 * decides which attempts fail. The tests of runs build a state, by hand or by passing payloads
 * through reduceRunState and endedRunState, and examine what runCard makes of it. The rest compare
 * the Markdown functions and cardOfAnswer with literal results. Fake timers are set before each
 * test and taken away after it, so no test inherits another's clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import type { Messenger } from "../messenger";
import { cardOfAnswer } from "./answer-card";
import { openGrowingCard } from "./growing-card";
import { forMessageCard, splitMarkdown } from "./markdown";
import { runCard } from "./run-card";
import { endedRunState, newRunState, reduceRunState } from "./run-state";

// The fake clock holds Date.now still as well, which makes the times in `sent` and the duration of
// a run exact numbers.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * `fails` gets the number of the PUT, counted from 1 across all versions, so `attempt <= 2`
 * refuses the first two.
 */
async function openCard(fails: (attempt: number) => boolean = () => false) {
  const sent: { at: number; sequence: number; card: unknown }[] = [];
  const begun = Date.now();
  const ask = vi.fn(async (_path: string, { method, body }: { method?: string; body?: object } = {}) => {
    // Creating the card is answered with the id that openGrowingCard insists on, and is not
    // recorded in `sent`.
    if (method === "POST") return { data: { card_id: "card" } };
    const { sequence, card } = body as { sequence: number; card: { data: string } };
    // Recorded before the possible failure, so refused attempts stand in `sent` too. The test of
    // retries counts on that.
    sent.push({ at: Date.now() - begun, sequence, card: JSON.parse(card.data) });
    if (fails(sent.length)) throw new Error("busy");
    return {};
  });
  const messenger = { send: async () => "om_1" } as unknown as Messenger;
  const parts = { service: { ask }, messenger, openCards: { opened() {}, closed() {} } };
  return { sent, card: await openGrowingCard(parts, { chatId: "oc_1", heading: "h" }, {}) };
}

test("a growing card sends the newest version, and never two at a time", async () => {
  const { sent, card } = await openCard();
  // The first update starts the timer of 400 ms and the other nine only replace what is pending,
  // so a single PUT leaves at 400 with version 10.
  for (let version = 1; version <= 10; version++) card.update({ version });
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent).toEqual([{ at: 400, sequence: 1, card: { version: 10 } }]);
  // Version 11 waits for its timer, but finish clears that and sends 12 at once, still at 1000.
  // Version 13 comes after the end and is ignored.
  card.update({ version: 11 });
  expect(await card.finish({ version: 12 })).toBe(true);
  card.update({ version: 13 });
  await vi.advanceTimersByTimeAsync(1000);
  expect(sent.slice(1)).toEqual([{ at: 1000, sequence: 2, card: { version: 12 } }]);
});

test("a version that is refused comes again under its number, and then it is known to be lost", async () => {
  // Two refusals are just as many as MOST_RETRIES allows, so the third attempt is the last that
  // could succeed.
  const twice = await openCard((attempt) => attempt <= 2);
  expect(await twice.card.finish({ version: 1 })).toBe(true);
  expect(twice.sent.map(({ sequence }) => sequence)).toEqual([1, 1, 1]);
  const always = await openCard(() => true);
  expect(await always.card.finish({})).toBe(false);
});

test("growing messages replace themselves, and the end says what the turn has cost", () => {
  const said = (uuid: string, text: string, _partial?: true): AgentStreamPayload => ({
    kind: "sdk_message",
    message: { type: "assistant", uuid, ...(_partial && { _partial }), message: { content: [{ type: "text", text }] } },
  });
  let state = newRunState();
  // The three versions with uuid "a" fill one step in turn, and "b" adds a second, so only 你好。 and
  // 再见 remain.
  for (const payload of [said("a", "你", true), said("a", "你好", true), said("a", "你好。"), said("b", "再见")]) {
    state = reduceRunState(state, payload);
  }
  // toBe compares identity: an equal copy would not pass.
  expect(reduceRunState(state, { kind: "run_error", error: "x" })).toBe(state);
  const result = { type: "result", subtype: "success", usage: { input_tokens: 7 } } as const;
  state = reduceRunState(state, { kind: "sdk_message", message: result });
  vi.advanceTimersByTime(1500);
  const drawn = (completion: Partial<RunCompletion>) =>
    JSON.stringify(runCard(endedRunState(state, completion as RunCompletion), { header: "h", stopHint: "s" }).card);
  expect(drawn({})).toContain('"content":"你好。"},{"tag":"markdown","content":"再见"}');
  expect(drawn({})).toContain("1.5s  ·  7↑ 0↓ tokens");
  expect(drawn({ outcomeStatus: "failed", resultErrors: ["没有额度"] })).toMatch(/Agent 失败：没有额度.*/);
  expect(drawn({ stoppedByUser: true })).toContain("_已被中断_");
});

test("a long run with a long report is drawn as far as the platform takes it", () => {
  // At full share the texts (14,400 bytes), the commands (14,400) and the thoughts (4,500) already
  // make 33,300 bytes. That is over the 28,000 of runCard, so a smaller share is taken, and there
  // the words no longer fit whole.
  const steps = Array.from({ length: 30 }, (_, step) => ({
    id: String(step),
    thinking: "想".repeat(500),
    blocks: [
      "报告".repeat(80),
      ...[0, 1].map((call) => ({ id: `${step}-${call}`, name: "Bash", input: { command: "查".repeat(80) } })),
    ],
  }));
  const { card, isWhole } = runCard({ ...newRunState(), steps, status: "done" }, { header: "h", stopHint: "s" });
  expect([Buffer.byteLength(JSON.stringify(card)) < 30_000, isWhole]).toEqual([true, false]);
});

test("a run of many small steps keeps every sentence", () => {
  // These are 120 blocks, and 40 are allowed. The oldest 82 become one text and one panel, the
  // newest 38 stay as they are, and no sentence is lost.
  const steps = Array.from({ length: 60 }, (_, step) => ({
    id: String(step),
    thinking: "",
    blocks: [`第 ${step} 步。`, { id: `${step}`, name: "Bash", input: { command: "true" } }],
  }));
  const { card, isWhole } = runCard({ ...newRunState(), steps, status: "done" }, { header: "h", stopHint: "s" });
  expect([JSON.stringify(card).match(/第 \d+ 步/g), isWhole]).toEqual([steps.map((_, step) => `第 ${step} 步`), true]);
});

test("a reply is cut between its lines, and code goes on as code", () => {
  const text = forMessageCard("# 标题\n![图](http://a/b.png) <at id=all></at>\n```js\n# 不是标题\n<at>\n```");
  expect(text).toBe("**标题**\n[图](http://a/b.png) &lt;at id=all>&lt;/at>\n```js\n# 不是标题\n<at>\n```");
  // The first piece gets a closing fence and the second opens again with "```js", so each can be
  // drawn alone.
  expect(splitMarkdown("```js\n1111\n2222\n```\n完", 12)).toEqual(["```js\n1111\n```", "```js\n2222\n```\n完"]);
});

test("answers of commands are cards", () => {
  const items = [
    { index: 1, name: "甲", isCurrent: true },
    { index: 2, name: "乙", isCurrent: false },
  ];
  expect(cardOfAnswer("一句话")).toBeUndefined();
  expect(cardOfAnswer({ kind: "workspaces", items })?.elements[0]).toEqual({
    tag: "markdown",
    content: "▶ **1.** 甲（当前）\n  **2.** 乙",
  });
  // The titles alone take 13 × 3 × 600 = 23,400 bytes, and the number and marks add at least 9 to
  // each line, which passes the 26,000 of fitsCard.
  const sessions = Array.from({ length: 600 }, (_, index) => ({
    id: `${index}`,
    index,
    title: "整理第三季度的客户回访记录",
    active: false,
  }));
  // As words it goes in several messages.
  expect(
    cardOfAnswer({ kind: "sessions", groups: [{ id: "w", name: "客户", sessions }], currentWorkspaceId: "w" }),
  ).toBeUndefined();
  const lists = { mcpServers: [], skills: [], workspaceFiles: [], sessionFiles: [] };
  // The backslash is doubled because the card is compared as JSON, where the line's end stands as
  // two characters.
  expect(JSON.stringify(cardOfAnswer({ kind: "status", ...lists }))).toContain(
    "**会话**: 未绑定（发送消息将自动创建）\\n**工作区**: 未设置",
  );
});
