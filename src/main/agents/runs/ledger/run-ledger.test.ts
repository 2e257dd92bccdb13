/*
 * Exercises the run ledger on a store whose file lies in a temporary folder, a new one for each
 * test. Steps go through `ledger`, while `events` asks the store directly; where the two differ,
 * the ledger holds something that is not written yet. The kind of trigger decides when that
 * happens: a user message is written within the call, a delegation may wait a little.
 */
import { copyFileSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { createRootOwnership } from "@riziro/storage/root";
import { createRunLedgerStore, type RunTrigger } from "@riziro/storage/run-ledger";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRunLedger } from "./run-ledger";

function openLedger() {
  const folder = mkdtempSync(join(tmpdir(), "riziro-ledger-"));
  // Registered right after the folder is made, so it is removed even when the test fails.
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "agent-runs.json");
  const store = createRunLedgerStore(path);
  const ledger = createRunLedger(store);
  return {
    folder,
    path,
    ledger,
    store,
    begin: (id: string, triggerId: string) =>
      ledger.begin({ id, trigger: trigger(triggerId), executorRef: "test", runtime: "pi" }),
    events: () => store.load().events.map(({ runId, type }) => `${runId} ${type}`),
  };
}

function trigger(id: string, kind: RunTrigger["kind"] = "user_message"): RunTrigger {
  return { schemaVersion: 1, id, kind, actor: { type: "user" }, createdAt: 1 };
}
const request = { type: "request", id: "r" };

test("what is told twice is written once, and the first end stands", () => {
  const { ledger, begin, events } = openLedger();
  begin("a", "first");
  // Each step runs twice, yet the list at the end has one event for each. The second `resume`
  // passes although the run no longer waits, because a trigger already known for this run is
  // looked up before the status is checked.
  for (const step of [
    () => expect(begin("b", "first")).toMatchObject({ run: { id: "a" }, deduplicated: true }),
    () => ledger.start("a"),
    () => expect(ledger.attachInput("a", trigger("second"))).toBe(true),
    () => expect(ledger.wait("a", request)).toMatchObject({ status: "waiting", waitingFor: request }),
    () => expect(ledger.resume("a", trigger("answer", "resume"))).not.toHaveProperty("waitingFor"),
    () => ledger.finish("a", { status: "stopped" }),
  ]) {
    step();
    step();
  }
  expect(ledger.finish("a", { status: "completed" }).status).toBe("stopped");
  expect(ledger.attachInput("a", trigger("late"))).toBe(false);
  // "second" only joined the run as an input, so it is found through its event and not through the
  // run's own `triggerId`.
  expect(begin("c", "second")).toMatchObject({ run: { id: "a" }, deduplicated: true });
  expect(events()).toEqual(["a queued", "a started", "a input_attached", "a waiting", "a resumed", "a stopped"]);
});

test("a step out of order is refused and leaves nothing", () => {
  const { ledger, begin, events } = openLedger();
  begin("a", "first");
  begin("b", "second");
  expect(() => begin("a", "third")).toThrow("Run a 已存在，不能覆盖");
  expect(() => begin(" ", "third")).toThrow("必须具有稳定身份");
  expect(() => ledger.start("c")).toThrow("Run c 不存在");
  expect(() => ledger.wait("a", request)).toThrow("尚未开始，不能等待");
  expect(() => ledger.finish("a", { status: "completed" })).toThrow("尚未启动，不能完成");
  expect(() => ledger.resume("a", trigger("answer"))).toThrow("必须使用 resume Trigger");
  // "a" isn't waiting either; this message shows that the owner of the trigger is checked first.
  expect(() => ledger.resume("a", trigger("second", "resume"))).toThrow("已属于另一个 Run");
  expect(() => ledger.resume("a", trigger("answer", "resume"))).toThrow("未处于等待状态");
  expect(ledger.attachInput("a", trigger("second"))).toBe(false);
  // The refusals are thrown before anything is saved, so only the two beginnings remain.
  expect(events()).toEqual(["a queued", "b queued"]);
});

test("runs that a process left open are closed once", () => {
  const { ledger, begin } = openLedger();
  for (const id of ["done", "open"]) ledger.start(begin(id, id).run.id);
  ledger.finish("done", { status: "completed" });
  expect(ledger.reconcileInterrupted()).toMatchObject([{ run: { id: "open", status: "failed" } }]);
  expect(ledger.reconcileInterrupted()).toEqual([]);
});

test("an end that the disk does not take stands, and is written a moment later", async () => {
  const { ledger, store, begin, events } = openLedger();
  ledger.start(begin("a", "first").run.id);
  // Only the first save fails. `finish` notes the end before it saves, so the ledger reports
  // "completed" while the store still shows the run as started.
  vi.spyOn(store, "save").mockImplementationOnce(() => {
    throw new Error("ENOSPC");
  });
  expect(() => ledger.finish("a", { status: "completed" })).toThrow("ENOSPC");
  expect(ledger.findByTrigger("first")).toMatchObject({ status: "completed" });
  expect(events()).toEqual(["a queued", "a started"]);
  await nextTurn();
  // Whether the retry or this beginning writes the end, "a completed" precedes "b queued": `load`
  // adds unsaved ends before a step runs.
  begin("b", "second");
  expect(events()).toEqual(["a queued", "a started", "a completed", "b queued"]);
});

test("what agents hand out at one moment is known at once and written together, but no message of the person waits", async () => {
  const { ledger, store, begin, events } = openLedger();
  const save = vi.spyOn(store, "save");
  const handOut = (id: string) =>
    ledger.begin({ id, trigger: trigger(id, "delegation"), executorRef: "test", runtime: "pi" });
  for (const id of ["a", "b"]) {
    handOut(id);
    // Lets a turn of the event loop pass, far less than the 200 ms that beginnings by delegation
    // wait, so no save has happened yet.
    await nextTurn();
  }
  expect([ledger.findByTrigger("b")?.id, save.mock.calls.length]).toEqual(["b", 0]);
  // A user message is written at once, and takes "a" and "b" along in the same save.
  begin("c", "first");
  expect([save.mock.calls.length, events()]).toEqual([1, ["a queued", "b queued", "c queued"]]);
  // With an end unsaved the wait drops from 200 ms to 0. Both ends fall in the same moment and
  // share the second save.
  for (const id of ["a", "b"]) ledger.finish(id, { status: "stopped" });
  await nextTurn();
  expect([save.mock.calls.length, events().slice(3)]).toEqual([2, ["a stopped", "b stopped"]]);
});

test("what the disk has refused does not take the place of what a Core has written since", async () => {
  const { ledger, store, begin, events, folder, path } = openLedger();
  const ownership = createRootOwnership(folder);
  ownership.take();
  vi.spyOn(console, "error").mockImplementation(() => {});
  mkdirSync(`${path}.tmp`);
  ledger.begin({ id: "a", trigger: trigger("a", "delegation"), executorRef: "test", runtime: "pi" });
  await nextTurn();
  rmSync(`${path}.tmp`, { recursive: true });
  ownership.giveUp();
  const theirs = mkdtempSync(join(tmpdir(), "riziro-ledger-"));
  onTestFinished(() => rmSync(theirs, { recursive: true }));
  // The other ledger writes in a folder of its own, and its file is then copied over the first
  // one's.
  const core = createRunLedger(createRunLedgerStore(join(theirs, "agent-runs.json")));
  core.begin({ id: "core", trigger: trigger("theirs"), executorRef: "test", runtime: "pi" });
  copyFileSync(join(theirs, "agent-runs.json"), path);
  ownership.take();
  // `load` compares the store's `handovers()` with the number noted when "a" was set aside. As
  // they differ, "a" is dropped and "b" is added to the copied file.
  begin("b", "first");
  expect([events(), store.load().runs.length]).toEqual([["core queued", "b queued"], 2]);
});

test("what agents have handed out outlives a disk that refuses it for a moment, and a step that is refused leaves nothing", async () => {
  const { ledger, store, begin, events } = openLedger();
  const handOut = (id: string) =>
    ledger.begin({ id, trigger: trigger(id, "delegation"), executorRef: "test", runtime: "pi" });
  // The code matters: for an error without one, `writeSoon` gives up what is unwritten and "a"
  // would be lost.
  const full = Object.assign(new Error("full"), { code: "ENOSPC" });
  const save = vi.spyOn(store, "save").mockImplementation(() => {
    throw full;
  });
  vi.spyOn(console, "error").mockImplementation(() => {});
  handOut("a");
  await nextTurn();
  handOut("b");
  // "c" has to be written at once, so its caller sees the failure. It was added to a copy, which
  // leaves "a" and "b" waiting without it.
  expect(() => begin("c", "first")).toThrow("full");
  expect([events(), ledger.findByTrigger("first")]).toEqual([[], undefined]);
  save.mockRestore();
  // No further step is taken here, so the write must come from the ledger's own retry; polling
  // allows for its delay.
  await expect.poll(events, { timeout: 5000 }).toEqual(["a queued", "b queued"]);
});
