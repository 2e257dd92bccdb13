/*
 * Runs short series of calls through `buildTaskList` and compares the outcome as one string of id,
 * subject and status. A `step` counts as answered and successful unless its outcome says
 * otherwise.
 */
import { expect, test } from "vitest";
import type { ToolCall } from "../../tools/tool-call";
import { buildTaskList } from "./task-list";
import type { TurnStep } from "./turn-steps";

const step = (toolName: string, input: object, outcome: Partial<ToolCall> = {}): TurnStep => ({
  type: "tool",
  identity: "",
  messageId: "",
  steps: [],
  call: { id: "call", toolName, input, isDone: true, isError: false, ...outcome },
});
/**
 * The first result names its task in words, the second in JSON, so both ways of finding a stored
 * id are used.
 */
const begun = [
  step("TaskCreate", { subject: "甲" }, { result: "Task #12 created successfully" }),
  step("TaskCreate", { title: "乙" }, { result: '{"task":{"id":13,"subject":"乙"}}' }),
  step("TaskUpdate", { taskId: "12", status: "in_progress" }),
];
const todos = (...names: string[]) => step("TodoWrite", { todos: names.map((content) => ({ content })) });

test.each([
  ["while it runs", begun, "running", "12甲in_progress 13乙pending"],
  ["when it has ended", begun, "ended", "12甲pending 13乙pending"],
  ["after a stop", begun, "stopped", "12甲cancelled 13乙pending"],
  ["with one deleted", [...begun, step("TaskUpdate", { taskId: 12, status: "deleted" })], "running", "13乙pending"],
  [
    "with a refused change",
    [begun[0]!, step("TaskUpdate", { taskId: "12", status: "completed" }, { isError: true })],
    "ended",
    "12甲pending",
  ],
  [
    "of an earlier turn",
    ["1", "2"].map((taskId) => step("TaskUpdate", { taskId, status: "completed" })),
    "ended",
    "1旧completed",
  ],
  ["written whole", [todos("子", "丑"), begun[0]!, todos("寅")], "ended", "12甲pending todo-2寅pending"],
] as const)("the list %s", (_, steps, state, shown) => {
  // Only task 1 has an earlier subject, so an update of the unknown task 2 adds nothing.
  const tasks = buildTaskList(steps, state, new Map([["1", "旧"]]));
  expect(tasks.map(({ id, subject, status }) => id + subject + status).join(" ")).toBe(shown);
});
