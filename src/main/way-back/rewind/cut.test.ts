/*
 * Runs findCut over one short made-up log and checks how many messages stay, which turns give
 * their files back, and whether the cut falls inside a turn. The later tests append to a copy of
 * that log, so the positions expected for it hold throughout.
 */
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RewindTarget } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { findCut } from "./cut";

const prompt = (uuid: string, runId: string): SDKMessage => ({
  type: "user",
  uuid,
  message: { content: uuid },
  _provenance: { schemaVersion: 1, messageId: uuid, author: { type: "user" }, runId },
});
const say = (uuid: string): SDKMessage => ({ type: "assistant", uuid, message: { content: [] } });
const call = (uuid: string): SDKMessage => ({
  type: "assistant",
  uuid,
  message: { content: [{ type: "tool_use", id: uuid, name: "Write", input: {} }] },
});
const notice = (uuid: string, subtype: string): SDKMessage => ({ type: "system", subtype, uuid });

/**
 * Positions count from 0: "added" at 9 carries the run of "p3" at 7, so it begins no turn of its
 * own. "p2" calls no tool, so its id is expected in no turnIds.
 */
const log = [
  prompt("p1", "r1"),
  call("c1"),
  say("a1"),
  notice("stop", "interruption_record"),
  notice("why", "task_trigger"),
  prompt("p2", "r2"),
  say("a2"),
  prompt("p3", "r3"),
  call("c3"),
  prompt("added", "r3"),
  call("c4"),
  say("a3"),
];

// Keeping up to "a1" (2) also keeps the stop notice (3) and ends at the trigger (4), hence 4.
// Cutting before "added" keeps 9 messages, while the call at 10 still counts for "p3", begun at 7,
// so that turn is split.
test.for<[RewindTarget, keptCount: number, turnIds: string[], splitsTurn: boolean]>([
  [{ kind: "session-start" }, 0, ["p1", "p3"], false],
  [{ kind: "message", messageUuid: "a1" }, 4, ["p3"], false],
  [{ kind: "after-turn", turnId: "p1" }, 4, ["p3"], false],
  [{ kind: "before-turn", turnId: "p2" }, 4, ["p3"], false],
  [{ kind: "before-turn", turnId: "added" }, 9, ["p3"], true],
  [{ kind: "message", messageUuid: "c4" }, 11, [], false],
  [{ kind: "message", messageUuid: "a3" }, 12, [], false],
])("%j keeps %i messages", ([target, keptCount, turnIds, splitsTurn]) => {
  expect(findCut(log, target)).toMatchObject({ keptCount, turnIds, splitsTurn });
});

test("a turn that the end of a background task has begun gives its files back too", () => {
  const woken = [...log, { ...notice("task", "task_trigger"), task_id: "t" }, call("c5")];
  expect(findCut(woken, { kind: "message", messageUuid: "a3" })).toMatchObject({ prompts: [], turnIds: ["task"] });
});

test("each turn of a goal gives its files back, and one can be kept without the next", () => {
  const round = (uuid: string, count: number) => ({ ...prompt(uuid, uuid), _goalIteration: count });
  // These land at 12 to 15 and the later "c6" at 16, so keeping "g1" whole keeps 15 messages.
  // "goal" itself is followed by a round before any tool call and gives no files back.
  const goal = [...log, { ...prompt("goal", ""), _provenance: undefined }, round("g1", 1), call("c5"), round("g2", 2)];
  const pursued = [...goal, call("c6")];
  expect(findCut(pursued, { kind: "before-turn", turnId: "goal" })).toMatchObject({
    prompts: ["goal", "Goal 自动迭代 · 第 1 轮", "Goal 自动迭代 · 第 2 轮"],
    turnIds: ["g1", "g2"],
  });
  expect(findCut(pursued, { kind: "after-turn", turnId: "g1" })).toMatchObject({ keptCount: 15, turnIds: ["g2"] });
});

test("a target that is not there, or a turn that begins nowhere, cuts nothing", () => {
  expect(findCut(log, { kind: "message", messageUuid: "gone" })).toBeUndefined();
  // "a1" is in the log but begins no turn, so a turn target cannot name it, though a message
  // target can.
  expect(findCut(log, { kind: "before-turn", turnId: "a1" })).toBeUndefined();
});
