/*
 * Checks the package through its index: choosing the next task, the planning prompt, the marks in
 * task text, folding a log into a graph, and turning tool calls and delegations into events.
 * Graphs come either from graphOf, which writes them down in one short string, or from folding
 * real events. The last tests share taskNodes, a graph with a single completed task.
 */
import type { TaskGraph, TaskGraphNode, TaskStatus } from "@riziro/shared/messages";
import { describe, expect, it } from "vitest";
import {
  annotateTaskDescription,
  buildTaskGraphPrompt,
  delegationTaskEvents,
  eventsOfTaskCall,
  foldTaskGraphEvents,
  getBlockedTasks,
  getTaskVerificationContract,
  historyCutEvent,
  historyRestoredEvent,
  parseTaskText,
  parseTaskUsageLine,
  selectNextTask,
  standingTaskEvents,
  summarizeTaskGraph,
} from ".";

/** A task a word: "b:pending<a" waits for a. Later ones are younger. */
function graphOf(tasks: string): Pick<TaskGraph, "nodes"> {
  // The position in the string becomes createdAt, so "a:pending b:pending" makes a the older one.
  // An empty string splits into one empty word, which does not match and is dropped, leaving a
  // graph without nodes.
  const nodes = tasks.split(" ").flatMap((word, createdAt): [string, TaskGraphNode][] => {
    // The id may hold colons and the status may not, so "delegation:a:in_progress" splits into
    // "delegation:a" and "in_progress".
    const [, id, status, dependency] = /^([\w:]+):(\w+)(?:<(\w+))?$/.exec(word) ?? [];
    if (!id) return [];
    const dependsOn = dependency ? [dependency] : [];
    const common = { description: "", dependedBy: [], artifact: [], reviewStatus: "none", updatedAt: createdAt };
    return [[id, { id, subject: id, status: status as TaskStatus, dependsOn, createdAt, ...common }]];
  });
  return { nodes: Object.fromEntries(nodes) };
}

describe("selectNextTask", () => {
  // Each row gives the tasks, the previous focus, and the expected kind, task id and reason. A
  // task in progress wins over the focus, and a focus that is completed or blocked is passed over.
  // The dependency "constructor" is there because a plain lookup on an object would find the
  // inherited member and take the missing task for a known one.
  it.each([
    ["", undefined, "graphless", undefined, "当前会话尚无任务图"],
    ["a:pending b:in_progress", "a", "in_progress", "b", "选择现有进行中的任务"],
    ["a:pending b:pending", "b", "previous_focus", "b", "沿用仍可执行的上次焦点任务"],
    ["a:pending b:completed", "b", "ready", "a", "选择创建时间最早的就绪任务"],
    ["a:completed b:pending<a c:pending", undefined, "ready", "b", "选择创建时间最早的就绪任务"],
    ["a:failed b:pending<a", "b", "blocked", undefined, expect.stringContaining("均被依赖阻塞")],
    ["a:pending<constructor", undefined, "blocked", undefined, expect.stringContaining("均被依赖阻塞")],
    ["a:completed b:cancelled", undefined, "blocked", undefined, "图中的任务均已结束，没有待处理任务"],
    ["delegation:a:in_progress", undefined, "blocked", undefined, "图中剩下的任务都已委派给其他会话"],
  ])("%s after %s: %s %s", (tasks, focus, kind, id, reason) => {
    // Rows without an id leave the task unchecked, since toMatchObject compares only the keys it
    // is given.
    expect(selectNextTask(graphOf(tasks), focus)).toMatchObject({ kind, reason, ...(id && { task: { id } }) });
  });

  it("names what a task waits for", () => {
    // A failed dependency blocks as much as one that is not in the graph, which is reported as
    // "missing". Task d waits for nothing and must not be listed.
    const blocked = getBlockedTasks(graphOf("a:failed b:pending<a c:pending<gone d:pending"));
    expect(blocked.map(({ task, unmetDependencies }) => [task.id, ...unmetDependencies])).toEqual([
      ["b", { id: "a", status: "failed" }],
      ["c", { id: "gone", status: "missing" }],
    ]);
  });
});

describe("planning text", () => {
  const end = "\n\n请自然地继续推进这些任务，就像你一直记得这些进展一样。不需要提及任何底层的追踪机制。";

  it("says no more than there is to say", () => {
    // The task counts as pending but waits for b, which does not exist, so it is not offered as
    // something to go on with.
    expect(buildTaskGraphPrompt(summarizeTaskGraph(graphOf("a:pending<b")))).toBe(
      `你已经在这个项目中规划了 1 个任务。\n其中 0 个已完成，1 个待处理。${end}`,
    );
  });

  it("lists the oldest open and the newest finished tasks", () => {
    // Six tasks are ready and only the five oldest are named, so p6 shows up in the count of 6
    // alone. The total of 10 includes the failed and the cancelled one.
    const graph = graphOf(
      "a:completed b:in_progress c:failed x:cancelled p1:pending p2:pending p3:pending p4:pending p5:pending p6:pending",
    );
    graph.nodes.a!.artifact = ["a.md", "b.md"];
    expect(buildTaskGraphPrompt(summarizeTaskGraph(graph))).toBe(
      `你已经在这个项目中规划了 10 个任务。
其中 1 个已完成，1 个正在进行中，6 个待处理。
有 1 个任务遇到了问题，需要重新评估。

⚠️ 有 1 个任务已被用户手动取消（通常意味着方向变更）：
- x（已废弃，不要恢复）
如果用户表达了新方向，请创建新任务并用 @forkFrom 标记分叉来源。

最近完成的工作：
- a（产出：a.md, b.md）

接下来可以推进的任务：
- p1
- p2
- p3
- p4
- p5${end}`,
    );
  });
});

describe("task text", () => {
  // A value that is no number drops only its own field. When no field is left the result is
  // undefined, not an empty object.
  it.each([
    ["tokens=1200, tools=3, duration=45000", { totalTokens: 1200, toolUses: 3, durationMs: 45000 }],
    ["@usage: model=x, tokens = 5", { totalTokens: 5 }],
    ["（用量 tokens=abc, tools=2）", { toolUses: 2 }],
    ["tokens=abc", undefined],
    ["tokens=", undefined],
    ["用量未知", undefined],
  ])("usage in %s", (line, usage) => {
    expect(parseTaskUsageLine(line)).toEqual(usage);
  });

  it("reads the marks and leaves the text", () => {
    const source = `整理登录页
@dependsOn: t1，t2 t1 @forkFrom t0
@artifact: src/@app/login.tsx
@verify: npm test -w @riziro/shared
abandon: 改用单点登录`;
    expect(parseTaskText(source)).toEqual({
      text: "整理登录页\n@verify: npm test -w @riziro/shared",
      dependsOn: ["t1", "t2"],
      forkFrom: "t0",
      artifacts: ["src/@app/login.tsx"],
      criteria: ["npm test -w @riziro/shared"],
      abandonReason: "改用单点登录",
    });
  });

  it("reads what it has written, and writes nothing twice", () => {
    const once = annotateTaskDescription("写周报", ["t1"], "delegation:7");
    expect(parseTaskText(once)).toMatchObject({ text: "写周报", dependsOn: ["t1"], forkFrom: "delegation:7" });
    // Annotating again with the same marks must give the identical string, or descriptions would
    // grow with every update.
    expect(annotateTaskDescription(once, ["t1"], "delegation:7")).toBe(once);
  });
});

describe("foldTaskGraphEvents", () => {
  const event = (timestamp: number, taskId: string, type: string, payload: object = {}) => ({
    type,
    taskId,
    timestamp,
    payload,
  });
  // The first seven events build a and b and remove c. The rest must change nothing: a status for
  // an unknown task, a status that does not exist, a broken string and a null.
  const log = [
    event(1, "a", "task_created", { subject: "调研", description: "看三个方案\n@verify: npm test", dependsOn: [] }),
    event(2, "b", "task_created", { subject: "实现", description: "", dependsOn: ["a"], forkFrom: "a" }),
    event(3, "a", "task_updated", { description: annotateTaskDescription("", ["z"]), dependsOn: ["z"] }),
    event(4, "a", "task_status_changed", { newStatus: "completed" }),
    event(5, "b", "task_abandon_annotated", { reason: "太慢", confidence: 0.8, evidenceTurns: [3] }),
    event(6, "c", "task_created", { subject: "错建" }),
    event(7, "c", "task_deleted"),
    event(8, "nobody", "task_status_changed", { newStatus: "completed" }),
    event(9, "a", "task_status_changed", { newStatus: "paused" }),
    "{",
    null,
  ];

  it("gives the graph that the log tells of", () => {
    const graph = foldTaskGraphEvents(log);
    // Dependency edges run from the waiting task to what it waits for, even to z, which has no
    // node; fork edges run from the source to the fork. The abandon annotation alone makes b
    // cancelled. For a, updatedAt stays 4, as the "paused" event at 9 is ignored.
    expect(graph).toMatchObject({
      nodes: {
        a: { subject: "调研", status: "completed", dependsOn: ["z"], dependedBy: ["b"], createdAt: 1, updatedAt: 4 },
        b: { status: "cancelled", abandonReason: "太慢", abandonConfidence: 0.8, abandonEvidence: [3] },
      },
      edges: [
        { from: "a", to: "z" },
        { from: "b", to: "a" },
      ],
      forkEdges: [{ from: "a", to: "b" }],
    });
    // The match above would let extra nodes through, so the keys are compared as well: neither c
    // nor "nobody" may remain.
    expect(Object.keys(graph.nodes)).toEqual(["a", "b"]);
    // The criterion comes from the first description; the later update held only marks and did not
    // wipe it.
    expect(getTaskVerificationContract(graph.nodes.a!)).toEqual({
      required: true,
      explicitCriteria: ["npm test"],
      artifacts: [],
    });
  });

  it("loses the tasks of a part that was cut off, and has them again with that part", () => {
    const created = (timestamp: number, taskId: string) => event(timestamp, taskId, "task_created");
    const done = (timestamp: number, taskId: string) =>
      event(timestamp, taskId, "task_status_changed", { newStatus: "completed" });
    const log = [created(1, "a"), created(1, "delegation:x"), created(5, "b"), done(6, "a"), done(6, "delegation:x")];
    const tasksAfter = (...events: object[]) => {
      const { nodes } = foldTaskGraphEvents(standingTaskEvents([...log, ...events]).events);
      return Object.values(nodes).map(({ id, status }) => `${id} ${status}`);
    };
    // Cuts what happened after 3, recorded at 7. Task b (5) and the completion of a (6) fall away,
    // so a is pending again, while the delegated task keeps its completion at 6 and c, created at
    // 8, stands.
    const cut = historyCutEvent(3, 7);
    expect(tasksAfter(cut, created(8, "c"))).toEqual(["a pending", "delegation:x completed", "c pending"]);
    // A restoration takes back only the latest cut: the one at 9 is undone and the one at 7 still
    // holds.
    expect(tasksAfter(cut, historyCutEvent(0, 9), historyRestoredEvent(10))).toEqual(tasksAfter(cut));
    expect(tasksAfter(cut, historyRestoredEvent(10))).toEqual(tasksAfter());
  });

  it("goes on from a graph that was read before", () => {
    // The split falls after a is completed, so the second part changes b, which only the first
    // part created.
    expect(foldTaskGraphEvents(log.slice(4), foldTaskGraphEvents(log.slice(0, 4)))).toEqual(foldTaskGraphEvents(log));
  });
});

const taskNodes = foldTaskGraphEvents([
  { type: "task_created", taskId: "done", timestamp: 1, payload: { subject: "做完的" } },
  { type: "task_status_changed", taskId: "done", timestamp: 2, payload: { newStatus: "completed" } },
]);

// Without dependencies of its own, a new task forks from the current one, or else depends on the
// completed "done"; given dependencies suppress both. Setting the status "deleted" becomes an
// event of its own kind, and an update without a taskId gives none.
it.each<[toolName: string, input: object, currentTaskId: string | undefined, told: string]>([
  [
    "TaskCreate",
    { subject: "新" },
    "now",
    'task_created {"subject":"新","description":"","dependsOn":[],"forkFrom":"now"}',
  ],
  ["TaskCreate", { subject: "新" }, undefined, 'task_created {"subject":"新","description":"","dependsOn":["done"]}'],
  [
    "TaskCreate",
    { dependsOn: ["x"] },
    "now",
    'task_created {"subject":"未命名任务","description":"","dependsOn":["x"]}',
  ],
  ["TaskUpdate", { taskId: "a", status: "deleted" }, undefined, 'task_deleted {"source":"agent"}'],
  ["TaskUpdate", { taskId: "a", status: "completed" }, undefined, 'task_status_changed {"newStatus":"completed"}'],
  [
    "TaskUpdate",
    { taskId: "a", description: "abandon: 太慢" },
    undefined,
    'task_updated {"description":"abandon: 太慢"}',
  ],
  ["TaskUpdate", { status: "completed" }, undefined, ""],
])("%s with %j, while %s is worked on", (toolName, input, currentTaskId, told) => {
  const call = { toolName, toolUseId: "use", input, result: { task: { id: "7" } } };
  const [event] = eventsOfTaskCall(call, taskNodes, { sessionId: "s", timestamp: 3, currentTaskId });
  // Compared as JSON text, so the order of the keys counts and a key with the value undefined does
  // not show.
  expect(event ? `${event.type} ${JSON.stringify(event.payload)}` : "").toBe(told);
});

it("what others do is shown in the graph, and is never the agent's own next task", () => {
  const work = { delegationId: "d", childSessionId: "c", title: "", task: "查一查", forkFrom: "done" };
  const graph = foldTaskGraphEvents(delegationTaskEvents(work, 3), taskNodes);
  expect(graph.nodes["delegation:d"]).toMatchObject({ subject: "委派子任务", status: "in_progress", forkFrom: "done" });
  // A task in progress would otherwise be chosen first, and the only other task is completed.
  expect(selectNextTask(graph).task).toBeUndefined();
});
