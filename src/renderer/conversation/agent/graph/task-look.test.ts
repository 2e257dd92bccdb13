/*
 * Checks the notes that describeTaskHarnessState gives for proposed and for paused tasks.
 */
import type { HarnessTaskView } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { describeTaskHarnessState } from "./task-look";

test("a task that was proposed is called so only until it has begun", () => {
  const shadowCandidate = { action: "ready_task", reason: "已就绪", blockedReason: "shadow_mode" } as const;
  const view: HarnessTaskView = { sessionId: "s", tasks: { t: { taskId: "t", shadowCandidate } } };
  const notesOf = (status: "pending" | "completed") => describeTaskHarnessState({ id: "t", status }, view).notes;
  // The same view is read with two statuses, so the difference comes from the status alone: the
  // ready_task candidate is noted while pending and dropped once completed.
  expect([notesOf("pending"), notesOf("completed")]).toEqual([["后续任务候选（shadow，未执行）：已就绪"], []]);
});

test.each([
  ["user_stop", "由你停止"],
  ["new_reason", "任务链已暂停"],
])("a task that rests with %s says “%s”", (pauseReason, expected) => {
  // The second case uses a reason missing from the table of pause reasons, which must fall back to
  // the general wording instead of giving no note.
  const goal = { state: "paused", activeTaskId: "t", pauseReason } as const;
  const view: HarnessTaskView = { sessionId: "s", goal, tasks: { t: { taskId: "t" } } };
  expect(describeTaskHarnessState({ id: "t", status: "pending" }, view).notes).toEqual([expected]);
});
