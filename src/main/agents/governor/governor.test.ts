/*
 * Checks the governor from single tool results up to logs on disk. The tables turn made-up tool
 * calls into facts and compare the verdicts and summaries drawn from them, without touching a
 * file. The last two tests append events to a log in a temporary folder and load it again, so they
 * cover writing, parsing, folding and forking together. Each of them makes its own folder and
 * removes it at the end.
 */
import { appendFileSync, existsSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { foldTaskGraphEvents } from "@riziro/project-core";
import { expect, onTestFinished, test } from "vitest";
import { removeFolder } from "../../../../tools/testing/remove-folder";
import { fitFocusLines } from "./focus-block";
import { createHarnessLogs } from "./harness-log";
import { rootTaskOf } from "./task-texts";
import { buildToolFact } from "./tool-facts";
import { evaluateTaskVerification } from "./verdicts";

/**
 * The task id must be that of the task created in the verdict test below, so that the facts belong
 * to it.
 */
const scope = { goalId: "goal", turnId: "turn", taskId: "task" };
/**
 * Each call gets a fresh toolUseId, so two runs of the same command stay two facts.
 */
const factOf = (toolName: string, input: Record<string, unknown>, isError = false) =>
  buildToolFact(scope, {
    toolName,
    toolUseId: crypto.randomUUID(),
    input,
    text: "",
    isError,
    cwd: "/work",
    durationMs: 20,
  });
const ran = (command: string, isError = false) => factOf("Bash", { command }, isError);

// Facts are listed from oldest to newest, and the order decides. A double space still matches the
// command, but `|| true` does not, as it hides the exit code, and a background run has no result
// yet. A later failure of another check gives "failed", an edit after the passing run gives
// "pending", and so does a failed rerun even if another check passes after it. An artifact counts
// once it was read without error.
test.each([
  ["做完即可", [], "not_required"],
  ["@verify: 看起来不错", [ran("npm test")], "pending"],
  ["@verify: `npm test`", [ran("npm  test")], "verified"],
  ["@verify: npm test", [ran("npm test || true")], "pending"],
  ["@verify: npm test", [factOf("Bash", { command: "npm test", run_in_background: true })], "pending"],
  ["@verify: npm test", [ran("npm test"), ran("npx tsc", true)], "failed"],
  ["@verify: npm test", [ran("npm test"), ran("npm test", true), ran("npx tsc")], "pending"],
  ["@verify: npm test", [ran("npm test"), factOf("Edit", { file_path: "a" })], "pending"],
  ["@artifact: docs/a.md", [factOf("Read", { file_path: "/work/docs/a.md" })], "verified"],
  ["@artifact: docs/a.md", [factOf("Read", { file_path: "/work/docs/a.md" }, true)], "pending"],
])("%s, case %#", (description, facts, state) => {
  const { nodes } = foldTaskGraphEvents([
    { type: "task_created", taskId: "task", timestamp: 1, payload: { description } },
  ]);
  // The cwd is the one in factOf, by which docs/a.md and /work/docs/a.md are the same file.
  expect(evaluateTaskVerification({ task: nodes["task"]!, previous: undefined, facts, cwd: "/work" }).state).toBe(
    state,
  );
});

// A command sent to the background has only been started, so its outcome is unknown and no exit
// code is named.
test.each([
  [ran("ls"), "Bash command success exit=0"],
  [factOf("Bash", { command: "npm start", run_in_background: true }), "Bash command unknown"],
  [ran("npm test", true), "Bash test failure"],
])("of a command its result is kept, case %#", ({ summary }, expected) => expect(summary).toBe(expected));

// A small fix and a question make no task. Otherwise the subject is the first sentence, with the
// key in it redacted.
test.each([
  ["改一下这个错字", undefined],
  ["为什么要分阶段迁移？", undefined],
  ["分阶段迁移数据库，api_key: abc123。先从用户表开始", "分阶段迁移数据库，[redacted]"],
])("the first task of “%s”", (message, subject) => expect(rootTaskOf(message)?.subject).toBe(subject));

test("a block that is too long says so", () => {
  // The result is exactly 30 characters: 4 for "<a>" and its break, 10 of the x, 1 break and 15
  // for the marker.
  expect(fitFocusLines(["<a>", "x".repeat(50), "</a>"], 30, 100)).toBe(`<a>\n${"x".repeat(10)}\ntruncated: true`);
});

test("a damaged line costs no other, and a fork takes the goals that were settled by then", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-harness-"));
  onTestFinished(() => removeFolder(folder));
  const logs = createHarnessLogs((sessionId) => join(folder, sessionId));
  const created = {
    type: "goal_created",
    payload: { policy: { permissionMode: "auto", governorMode: "shadow" } },
  } as const;
  const fact = ran("npm test");
  logs.append("one", "goal", created, { type: "tool_fact_recorded", turnId: "turn", payload: { fact } });
  appendFileSync(join(folder, "one"), 'null\n{"version":1,"type":"autonomy_budget_consumed"}\n{"version":1}\n{"vers');
  const payload = { state: "verified" as const, reason: "", evidenceFactIds: [fact.id] };
  logs.append("one", "goal", { type: "verification_state_changed", taskId: "task", payload });
  logs.append("one", "goal", { type: "goal_settled", payload: {} });
  // This goal is never settled, so the fork below has to leave it out.
  logs.append("one", "open", created);
  expect((await logs.load("one")).diagnostics).toMatchObject([
    { line: 3, code: "unsupported_version" },
    { line: 5, code: "invalid_event" },
    { line: 6, code: "invalid_json" },
  ]);

  // No event is as old as timestamp 0, so nothing is copied and no file is made.
  expect([await logs.fork("one", "early", 0), existsSync(join(folder, "early"))]).toEqual([0, false]);
  // The four are the creation, the fact, the verdict and the settling of "goal".
  expect(await logs.fork("one", "two", Infinity)).toBe(4);
  const { goals, facts, verificationByTask } = await logs.load("two");
  expect([...goals.values()]).toMatchObject([{ id: expect.not.stringMatching("goal"), state: "settled" }]);
  expect(facts.has(fact.id)).toBe(false);
  // The fact has a new id in the fork, and the evidence must have followed it.
  expect(verificationByTask.get("task")!.evidenceFactIds).toEqual([...facts.keys()]);
});

test("what a turn has proven goes with its files, and nothing else does", async () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-harness-"));
  onTestFinished(() => removeFolder(folder));
  // The log asks for this set at each load, so adding a turn later takes effect without a new log.
  const gone = new Set<string>();
  const logs = createHarnessLogs(
    () => join(folder, "log"),
    () => gone,
  );
  const policy = { permissionMode: "auto", governorMode: "shadow" };
  for (const [turnId, state] of [
    ["first", "pending"],
    ["second", "verified"],
  ] as const) {
    // The goal is noted before its turn starts, yet it has to go with that turn and not with the
    // one before.
    logs.append(
      "s",
      turnId,
      { type: "goal_created", payload: { policy } },
      { type: "turn_started", turnId, payload: {} },
    );
    const payload = { state, reason: "", evidenceFactIds: [] };
    // This event carries no turnId; it belongs to the turn by its place in the log.
    logs.append("s", turnId, { type: "verification_state_changed", taskId: "task", payload });
  }
  const standing = async () => {
    const { goals, verificationByTask } = await logs.load("s");
    return [[...goals.keys()], verificationByTask.get("task")?.state];
  };
  expect(await standing()).toEqual([["first", "second"], "verified"]);
  gone.add("second");
  // With the second turn its goal and verdict are gone, and the first turn's "pending" holds
  // again.
  expect(await standing()).toEqual([["first"], "pending"]);
});
