/*
 * Checks the goals file against a real `goals.json` in a temporary folder made anew for each test.
 * The tests write raw JSON or go through `openGoalsFile`, then compare what the open file holds
 * with what stands on disk or what a second opening reads. In the archive test each step builds on
 * what the one before has left.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { AgentGoal } from "@riziro/shared/goals";
import { afterEach, beforeEach, expect, test } from "vitest";
import { openGoalsFile } from "./goals-file";

let folder: string;
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "riziro-goals-"))));
afterEach(() => rmSync(folder, { recursive: true }));
const path = () => join(folder, "goals.json");
const stored = () => JSON.parse(readFileSync(path(), "utf8"));

const counts = { iteration: 2, consecutiveFailures: 0, startedAt: 1, updatedAt: 2 };
/**
 * Without `revision` and `lifecycle`, which the schema fills in as 1 and an empty list.
 */
const early = {
  id: "a",
  sessionId: "s",
  goal: "写",
  status: "paused",
  ...counts,
  limits: { maxConsecutiveFailures: 3 },
};

test("goals of an early version are read, and what is none takes no other along", () => {
  // It ends at 4 but starts at 5, so the schema refuses it, and with it the whole goal.
  const turn = { iteration: 1, startedAt: 5, finishedAt: 4, status: "continue", summary: "", evidence: [] };
  const damaged = { ...early, id: "b", history: [turn] };
  writeFileSync(path(), JSON.stringify({ version: 1, goals: [early], history: [damaged] }));
  const file = openGoalsFile(path());
  expect(file.live()).toMatchObject([{ id: "a", revision: 1, lifecycle: [] }]);
  expect(file.archived()).toEqual([]);

  file.archive({ ...file.live()[0]!, status: "stopped" });
  expect(stored()).toMatchObject({ version: 3, goals: [], history: [{ id: "a" }], unreadable: [damaged] });
  expect(openGoalsFile(path()).archived()).toMatchObject([{ id: "a", status: "stopped" }]);
});

test("a file of a newer version stays as it is", () => {
  const text = JSON.stringify({ version: 9, goals: [] });
  writeFileSync(path(), text);
  expect(() => openGoalsFile(path())).toThrow("已保留原文件");
  expect(readFileSync(path(), "utf8")).toBe(text);
});

test("what is saved is what is read again", () => {
  const goal = { ...early, revision: 4, lifecycle: [], contract: undefined, usage: undefined } as AgentGoal;
  openGoalsFile(path()).saveLive([goal]);
  expect(openGoalsFile(path()).live()).toEqual([JSON.parse(JSON.stringify(goal))]);
});

test("when the archive grows too large, old goals lose the records of their turns first, and the last stays", () => {
  const file = openGoalsFile(path());
  const goal = (id: string, length: number) =>
    ({ ...early, id, revision: 1, lifecycle: [], lastSummary: "长".repeat(length) }) as unknown as AgentGoal;
  // Some 400,000 characters each against a limit of 1,000,000: c drives out a, and d drives out b.
  for (const id of ["a", "b", "c", "d"]) file.archive(goal(id, 400_000));
  expect(file.archived().map(({ id }) => id)).toEqual(["c", "d"]);
  const turn = {
    iteration: 1,
    startedAt: 5,
    finishedAt: 9,
    status: "continue",
    summary: "长".repeat(250_000),
    evidence: [],
  };
  const working = { ...goal("f", 0), history: [turn] } as unknown as AgentGoal;
  // With f the sum is about 1,050,000. Neither c nor d has turns to give up, so c goes, and g then
  // fits at about 900,000.
  for (const id of ["f", "g"]) file.archive({ ...working, id });
  expect(file.archived().map(({ id, elapsedMs, history }) => [id, elapsedMs, history?.length])).toEqual([
    ["d", undefined, undefined],
    ["f", undefined, 1],
    ["g", undefined, 1],
  ]);
  // About 1,150,000 now: f gives up its turn, whose 9 - 5 = 4 stays as `elapsedMs`. That suffices,
  // so g keeps its own.
  file.archive({ ...working, id: "h" });
  expect(file.archived().map(({ id, elapsedMs, history }) => [id, elapsedMs, history?.length])).toEqual([
    ["d", undefined, undefined],
    ["f", 4, undefined],
    ["g", undefined, 1],
    ["h", undefined, 1],
  ]);
  // Too large even alone, it drives out all others and still stays.
  file.archive(goal("e", 2_000_000));
  expect(file.archived().map(({ id }) => id)).toEqual(["e"]);
});
