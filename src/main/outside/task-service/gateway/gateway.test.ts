/*
 * Drives the gateway with a real store and event log in a temporary folder, while the executor is
 * a stub that only keeps each task's reporter. A submitted task therefore stays as the dispatch
 * left it until a test speaks through that reporter, and the states are then read back from the
 * store. Nothing starts before the node is registered, so each test registers it itself, at the
 * moment that suits it. Opening a second gateway on the same folder plays a restart.
 */
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { CAPABILITIES, type Caller } from "../protocol/capabilities";
import type { Task } from "../protocol/task";
import { openTaskEventLog } from "../store/event-log";
import { openTaskStore } from "../store/task-store";
import type { TaskReporter } from "./dispatch";
import { createTaskGateway } from "./gateway";
import { createTaskNodes, type TaskNode } from "./nodes";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-tasks-"));
  // Keeps warnings and errors out of the test output; restoreAllMocks gives the console back after
  // each test.
  for (const level of ["warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(async () => {
  vi.restoreAllMocks();
  await removeFolder(folder);
});

const ann: Caller = { agentId: "ann", pairingId: "1", trust: "paired-local-agent", grants: CAPABILITIES };
/**
 * Differs from ann in name alone. With the same pairing and grants, whatever is refused to bob is
 * refused because of who he is.
 */
const bob: Caller = { ...ann, agentId: "bob" };
const result = {
  status: "completed" as const,
  summary: "好",
  artifacts: [],
  evidence: [],
  changedFiles: [],
  testResults: [],
  blockers: [],
  nextActions: [],
};
/**
 * Reading and writing policies are told apart by these fields. Spread together they contradict
 * each other, which one of the refusals uses.
 */
const reading = { workspaceMode: "read-shared" };
const writing = { writeIntent: { paths: ["a"] } };

/** A gateway with one node, whose tasks end when the test says so. */
async function open({ maxConcurrency = 1 } = {}) {
  // Reads whatever an earlier gateway left in the folder, so the store before it has to be closed
  // first.
  const store = await openTaskStore(folder);
  const nodes = createTaskNodes();
  const reporters = new Map<string, TaskReporter>();
  const cancel = vi.fn();
  const gateway = createTaskGateway({
    nodes,
    store,
    // Every name has pairing "1", also the orchestrator "boss", which is why a caller with that
    // name and pairing may see the tasks.
    pairingOf: () => "1",
    events: await openTaskEventLog(join(folder, "events")),
    // The same executor for any node. Its start returns at once and ends nothing, so a started
    // task holds its place.
    resolveExecutor: () => ({
      cancel,
      start: ({ task, reporter }) => void reporters.set(task.request.taskId, reporter),
    }),
  });
  const register = () =>
    gateway.registerNode({
      agentId: "node",
      instanceId: "1",
      status: "online",
      capabilities: CAPABILITIES,
      maxConcurrency,
    } as unknown as TaskNode);

  // The requestId comes from the taskId, so submitting one id twice repeats the same request. What
  // is in `more` is spread last and replaces fields of the payload, while the requestId stays:
  // with taskId "../x" it is still request-a.
  const submit = (
    taskId: string,
    policy: object = reading,
    { by = ann, byNow = () => by, ...more }: { by?: Caller; byNow?: () => Caller } & object = {},
  ) =>
    gateway.submitTask(
      {
        protocolVersion: "1.0",
        requestId: `request-${taskId}`,
        actor: { agentId: by.agentId },
        payload: {
          taskId,
          objective: "数一数",
          workspaceId: "w",
          targetAgentId: "node",
          orchestratorAgentId: "boss",
          policy,
          ...more,
        },
      },
      byNow,
    );
  const states = () => Object.fromEntries(store.list().map(({ request, status }) => [request.taskId, status]));
  return { gateway, store, reporters, cancel, register, submit, states };
}

/**
 * Each message need only be a part of the error's text. In the last row maxTokens passes although
 * it speaks of tokens, whereas a key deep inside an array is found and named by its path,
 * server.0.apiKey.
 */
const refusals: [what: string, policy: object, more: object, message: string][] = [
  ["a task without an objective", reading, { objective: " " }, "任务 objective 不能为空"],
  ["an id that is a path", reading, { taskId: "../x" }, "taskId 只能由"],
  ["an id that is a device", reading, { taskId: "con.a" }, "taskId 只能由"],
  ["a field of another type", reading, { constraints: "快" }, "任务字段格式不正确：constraints"],
  ["a reader that writes", { ...reading, ...writing }, {}, "read-shared 模式禁止声明写意图"],
  ["a writer that does not say where", {}, {}, "写模式任务必须声明 writeIntent.paths（预期路径与冲突策略）"],
  ["no time", { ...reading, timeoutSeconds: 0 }, {}, "policy 边界非法"],
  ["children without delegation", { ...reading, maxChildren: 1 }, {}, "policy 自相矛盾"],
  ["no rights on it", { ...reading, allowedCapabilities: [] }, {}, "没有权限 task.submit"],
  ["an unknown node", reading, { targetAgentId: "x" }, "节点 x 不存在"],
  [
    "secrets in its context",
    reading,
    { context: { maxTokens: 3, server: [{ apiKey: "k" }], "access-token": "t" } },
    "任务上下文包含疑似敏感字段：context.access-token、context.server.0.apiKey。",
  ],
];
test.each(refusals)("refuses %s, and keeps nothing of it", async (_, policy, more, message) => {
  const { register, submit, store } = await open();
  register();
  await expect(submit("a", policy, more)).rejects.toThrow(message);
  await store.close();
  // Not even a folder for events may be there: a refusal comes before the first write.
  expect(readdirSync(folder)).toEqual([]);
});

test("a task whose client is shut out while it is being stored does not begin", async () => {
  const { register, submit, states, reporters } = await open();
  register();
  let isOut = false;
  const byNow = () => {
    if (isOut) throw new Error("revoked");
    return ann;
  };
  const submitted = submit("a", reading, { byNow });
  // The client must be shut out between two looks at it: after the one at the start of
  // acceptNewTask, and before the one that follows store.add. Were it sooner, the task would be
  // refused unstored and states() would be empty.
  await Promise.resolve();
  isOut = true;
  await expect(submitted).rejects.toThrow("revoked");
  // The stored task is cancelled instead of being taken, so the executor never hears of it.
  expect([states(), reporters.size]).toEqual([{ a: "cancelled" }, 0]);
});

test("writers of a workspace follow one another, and readers need only a free place", async () => {
  const { register, submit, states, reporters, gateway, cancel } = await open({ maxConcurrency: 2 });
  register();
  await submit("first", writing);
  await submit("second", writing);
  await submit("reader");
  // Submitting returns the task as it is after the dispatch had its turn, so this failure is
  // already in the answer.
  const { task } = await submit("hasty", { writeIntent: { paths: ["a"], conflictStrategy: "fail" } });
  expect(task.failureReason).toBe("工作区 w 的写租约被任务 first 持有");
  await submit("late");
  // Two places: "first" and "reader" hold them. "second" waits for the writer before it, "late"
  // only for a place.
  expect(states()).toEqual({ first: "running", second: "queued", reader: "running", hasty: "failed", late: "queued" });

  reporters.get("first")!.complete(result);
  // One place is free and two tasks want it. "second" was taken earlier and no writer is left, so
  // it goes first and "late" finds both places full again.
  expect(states()).toMatchObject({ first: "completed", second: "running", late: "queued" });
  // The cancelled task's place is free at once, and nothing that it still says counts.
  gateway.cancelTask(ann, "second");
  expect(cancel).toHaveBeenCalledWith("second");
  reporters.get("second")!.complete(result);
  expect(states()).toMatchObject({ second: "cancelled", late: "running" });
  expect(() => gateway.cancelTask(ann, "second")).toThrow("任务 second 已处于终态 cancelled");
});

test("a task that waits for the person leaves its place, but only so many do", async () => {
  const { register, submit, states, reporters } = await open();
  register();
  for (const taskId of ["1", "2", "3", "4", "5", "6"]) {
    await submit(taskId);
    // The sixth task has no reporter, as it was never started.
    reporters.get(taskId)?.waitsFor({ approvalId: "a" });
  }
  // Each waiting task frees the single place, so five get to start one after another; with five
  // waiting, the sixth is held back although no task is running. Keys that are whole numbers come
  // out in ascending order, so the values follow the ids.
  expect(Object.values(states())).toEqual([...Array<string>(5).fill("waiting_for_approval"), "queued"]);
  // An answer alone makes no room: "1" runs again and takes the one place. Only its end leaves
  // four waiting and none running, which lets "6" start.
  reporters.get("1")!.waitsFor(undefined);
  reporters.get("1")!.fail("不行");
  expect(states()).toMatchObject({ 1: "failed", 6: "running" });
});

test("the same request is one task, and a task is there for its client and its orchestrator alone", async () => {
  const { register, submit, gateway } = await open();
  register();
  // Both are sent before either is stored, so the second meets the first in flight and is told
  // that it may try again.
  const both = await Promise.allSettled([submit("a"), submit("a")]);
  expect(both).toMatchObject([{ value: { deduplicated: false } }, { reason: { retryable: true } }]);
  expect(await submit("a")).toMatchObject({ deduplicated: true });
  await expect(submit("a", reading, { by: bob })).rejects.toThrow("requestId 已属于其他认证调用方");
  // Another request, but an id that differs only in case counts as taken.
  await expect(submit("A")).rejects.toThrow("taskId 已被使用");
  expect(() => gateway.getTask(bob, "a")).toThrow("任务 a 不存在");
  expect(gateway.getTask({ ...bob, agentId: "boss" }, "a").status).toBe("running");
  // With "a" these make 100 unfinished tasks. Queued ones count as much as the one that runs.
  for (let index = 1; index < 100; index++) await submit(`a${index}`);
  await expect(submit("b")).rejects.toThrow("还有 100 个任务没有结束");
  // The limit is counted for each client, and the refused request left nothing behind, so bob can
  // use the same requestId.
  await submit("b", reading, { by: bob });
});

test("after a restart only what had not begun and may be repeated goes on, and a torn event takes no other along", async () => {
  const before = await open();
  before.register();
  // With a single place this one runs and the next two stay queued. Only "waits" is both queued
  // and safe to repeat.
  await before.submit("begun", { ...reading, retryClass: "safe_to_retry" });
  await before.submit("waits", { ...reading, retryClass: "safe_to_retry" });
  await before.submit("lost");
  await before.store.close();
  // No line break at the end, as after a write that was broken off.
  appendFileSync(join(folder, "events/waits.jsonl"), '{"eventId":"torn');
  const lost = readFileSync(join(folder, "tasks/lost.json"), "utf8");
  writeFileSync(
    join(folder, "tasks/damaged.json"),
    lost.replace(/"origin":.*?\}\}/, '"origin":{}').replace("lost", "damaged"),
  );
  writeFileSync(join(folder, "tasks/moved.json"), lost.replace('"taskId":"lost"', '"taskId":"../../outside"'));
  writeFileSync(join(folder, "artifacts.json"), '{"a":null}');
  mkdirSync(join(folder, "results"), { recursive: true });
  writeFileSync(join(folder, "results/lost.json"), '{"status":"comp');
  // The index was not written any more.
  writeFileSync(join(folder, "request-index.json"), '{"request-lost":"waits"}');

  const after = await open();
  // Comes before the node is registered, so nothing can start meanwhile. "begun" expires because
  // it had started, "lost" because its policy does not allow a repeat.
  expect(after.gateway.expireOrphanedTasks("node", "重启")).toBe(2);
  after.register();
  // The whole list: neither the damaged record nor the one whose id leads out of the folder has
  // become a task.
  expect(after.states()).toEqual({ begun: "expired", waits: "running", lost: "expired" });
  // The index on disk named "waits" for this request, yet the answer is "lost" itself, expired as
  // it is, and no new task.
  expect(await after.submit("lost")).toMatchObject({ deduplicated: true, task: { request: { taskId: "lost" } } });
  // A record that cannot be read still holds its id.
  await expect(after.submit("damaged")).rejects.toThrow("taskId 已被使用");
  expect(after.gateway.listArtifacts(ann, "lost")).toEqual([]);
  expect(after.gateway.getTaskResult(ann, "lost")).toBeUndefined();
  const types = (taskId: string) => after.gateway.resumeEvents(taskId, 0).map(({ type }) => type);
  expect(types("lost")).toEqual(["task.created", "task.expired"]);
  const lines = readFileSync(join(folder, "events/waits.jsonl"), "utf8").trim().split("\n");
  // The torn line stays as a line of its own, without a type. Had the next event been written
  // straight behind it, both would share a line and only three entries would be found.
  expect(lines.map((line) => line.match(/"type":"([^"]+)/)?.[1])).toEqual([
    "task.created",
    undefined,
    "task.accepted",
    "task.started",
  ]);
  // Two events exist, so a reader cannot have seen a third.
  expect(() => after.gateway.resumeEvents("lost", 3)).toThrow("恢复游标越界：taskId=lost lastEventSequence=3");
  await after.store.close();
  const stored = JSON.parse(readFileSync(join(folder, "tasks/waits.json"), "utf8")) as Task;
  expect(stored.status).toBe("running");
});
