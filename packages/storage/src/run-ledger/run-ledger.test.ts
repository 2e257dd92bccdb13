/*
 * Tests the run ledger through real files in a temporary folder made anew for each test. The small
 * builders make triggers, runs and events whose ids fit together, so that a test spoils or adds
 * just what it is about. A second store on the same path stands for a restart: it has nothing in
 * memory and must read what the first one left on the disk.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  createRunLedgerStore,
  emptyRunLedger,
  validateRunLedger,
  type AgentRun,
  type RunEvent,
  type RunLedgerFile,
  type RunStatus,
  type RunTrigger,
  type RunTriggerKind,
} from ".";

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "run-ledger-"));
  // The folder `root` does not exist yet; the first save has to make it.
  path = join(folder, "root", "agent-runs.json");
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

const schemaVersion = 1;
const trigger = (id: string, kind: RunTriggerKind = "user_message"): RunTrigger => {
  return { schemaVersion, id, kind, actor: { type: "user" }, createdAt: 1 };
};
const run = (id: string, status: RunStatus = "running", finishedAt?: number): AgentRun => {
  const common = {
    schemaVersion,
    id,
    triggerId: `t-${id}`,
    executorRef: "desktop",
    runtime: "pi",
    createdAt: 1,
  } as const;
  // Without an end, or with 0, the key is left out altogether.
  return { ...common, status, ...(finishedAt && { finishedAt }) };
};
const event = (runId: string, triggerId = `t-${runId}`): RunEvent => {
  return { schemaVersion, id: "e", runId, type: "queued", at: 1, executorRef: "desktop", runtime: "pi", triggerId };
};
/**
 * Gives every run its own trigger and one event. A run passed twice therefore brings its trigger
 * twice as well.
 */
const ledgerOf = (...runs: AgentRun[]): RunLedgerFile => ({
  schemaVersion,
  triggers: runs.map(({ triggerId }) => trigger(triggerId)),
  runs,
  events: runs.map(({ id }) => event(id)),
});

describe("the file", () => {
  it("is one compact line", () => {
    const store = createRunLedgerStore(path);
    expect(store.load()).toEqual(emptyRunLedger());
    // Saving what was just loaded writes the file even though the ledger is empty.
    store.save(store.load());
    expect(readFileSync(path, "utf8")).toBe('{"schemaVersion":1,"triggers":[],"runs":[],"events":[]}\n');
    store.save(ledgerOf(run("a")));
    expect(createRunLedgerStore(path).load()).toEqual(ledgerOf(run("a")));
  });

  it("is set aside when it is damaged, and the next run can begin", () => {
    const store = createRunLedgerStore(path);
    store.save(emptyRunLedger());
    // With no backup left, the torn text below is all there is to read.
    rmSync(`${path}.bak`, { force: true });
    writeFileSync(path, '{"schemaVersion":1,"runs":');
    // The same store has a ledger in memory from its save, but the file has changed since, so it
    // must look at the disk again.
    expect(store.load()).toEqual(emptyRunLedger());
    store.save(ledgerOf(run("a")));
    expect(store.load().runs).toHaveLength(1);
    const kept = readdirSync(join(folder, "root")).filter((name) => name.includes("damaged"));
    // The damaged text survives unchanged under another name, and just once.
    expect(kept.map((name) => readFileSync(join(folder, "root", name), "utf8"))).toEqual([
      '{"schemaVersion":1,"runs":',
    ]);
  });

  it("stays as it is when the ledger is invalid or the file is of a newer version", () => {
    const store = createRunLedgerStore(path);
    store.save(ledgerOf(run("a")));
    // The complaint is about the trigger and not the run: both runs bring `t-b`, and triggers are
    // checked first.
    expect(() => store.save(ledgerOf(run("b"), run("b")))).toThrow("Run 日志含无效或重复 Trigger");
    expect(store.load()).toEqual(ledgerOf(run("a")));

    writeFileSync(path, '{"schemaVersion":2}');
    const refusal = "不支持的 Run Ledger 版本：2";
    expect(() => createRunLedgerStore(path).load()).toThrow(refusal);
    // Saving is refused too, or a program that knows only version 1 would overwrite the newer
    // ledger.
    expect(() => createRunLedgerStore(path).save(emptyRunLedger())).toThrow(refusal);
    expect(readFileSync(path, "utf8")).toBe('{"schemaVersion":2}');
  });
});

// Each case but the list spoils one thing in a ledger that is otherwise valid, so the message
// shows which check caught it.
it.each<[string, unknown, string]>([
  ["a list", [], "Run 日志格式或 schemaVersion 无效"],
  ["no events", { ...emptyRunLedger(), events: undefined }, "Run 日志格式或 schemaVersion 无效"],
  ["another version", { ...emptyRunLedger(), schemaVersion: 2 }, "Run 日志格式或 schemaVersion 无效"],
  [
    "an unknown actor",
    { ...emptyRunLedger(), triggers: [{ ...trigger("t"), actor: { type: "robot" } }] },
    "Run 日志含无效或重复 Trigger",
  ],
  ["a run without its trigger", { ...ledgerOf(run("a")), triggers: [] }, "Run 日志含无效或重复 Run"],
  ["a run twice", { ...ledgerOf(run("a")), runs: [run("a"), run("a")] }, "Run 日志含无效或重复 Run"],
  ["an event of no run", { ...ledgerOf(run("a")), events: [event("b")] }, "Run 日志含无效事件"],
  ["an event without a time", { ...ledgerOf(run("a")), events: [{ ...event("a"), at: NaN }] }, "Run 日志含无效事件"],
])("refuses %s", (_, ledger, message) => {
  expect(() => validateRunLedger(ledger)).toThrow(message);
});

it("keeps open runs and the last finished ones, with all that belongs to them", () => {
  // The oldest of all has finished last: it is still looked for.
  const runs = [run("open"), run("late", "completed", 9999)];
  // Run `r1` ends at 1 and `r600` at 600. All have triggers of the kind `user_message`, so the
  // limit of 50 finished runs applies to them together with `late`.
  for (let index = 1; index <= 600; index++) runs.push(run(`r${index}`, "failed", index));
  const ledger = ledgerOf(...runs);
  // One further trigger belongs to a run that stays, the other to one that goes; only an event
  // ties either to its run.
  ledger.triggers.push(trigger("resume-open", "resume"), trigger("resume-r1", "resume"));
  ledger.events.push(event("open", "resume-open"), event("r1", "resume-r1"));

  const store = createRunLedgerStore(path);
  store.save(ledger);
  const kept = store.load();
  // Of the finished runs, `late` and the 49 from `r552` to `r600` make up the 50. The open run
  // does not count towards them, and the order of the ledger is kept.
  expect(kept.runs.map(({ id }) => id)).toEqual(["open", "late", ...runs.slice(-49).map(({ id }) => id)]);
  // These are the triggers of the 51 kept runs and `resume-open`; `resume-r1` goes with its run.
  expect(kept.triggers).toHaveLength(52);
  expect(kept.triggers.at(-1)!.id).toBe("resume-open");
  expect(kept.events).toHaveLength(52);
});

it("forgets the oldest approvals of finished runs, and none of an open one", () => {
  const ledger = ledgerOf(run("open"), run("done", "completed", 1));
  for (let index = 0; index < 300; index++) {
    for (const runId of ["open", "done"]) {
      ledger.triggers.push(trigger(`${runId}-${index}`, "resume"));
      // The type matters: only `waiting` and `resumed` events count as approvals.
      ledger.events.push({ ...event(runId, `${runId}-${index}`), type: "resumed" });
    }
  }
  createRunLedgerStore(path).save(ledger);
  const ids = createRunLedgerStore(path)
    .load()
    .triggers.map(({ id }) => id);
  // Of the 300 approvals of `done` the newest 100 stay, 200 to 299, so 199 is the last to go. The
  // open run keeps even its first.
  expect(["open-0", "done-199", "done-200"].filter((id) => ids.includes(id))).toEqual(["open-0", "done-200"]);
});

it("does not take a change that was never saved for a saved one", () => {
  const store = createRunLedgerStore(path);
  store.save(ledgerOf(run("a")));
  const changed = store.load();
  changed.runs[0]!.status = "failed";
  changed.events.length = 0;
  // Both the changed field of a run and the emptied list must leave the store's own copy alone.
  expect(store.load()).toEqual(ledgerOf(run("a")));
});
