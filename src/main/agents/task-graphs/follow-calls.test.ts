/*
 * Plays one turn through a follower whose store is a plain array and whose session waits for
 * others while a flag is set. A completed TaskUpdate must stay out of the array at the turn's end
 * and enter it when the next turn begins with the flag down.
 */
import { foldTaskGraphEvents } from "@riziro/project-core";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { expect, test } from "vitest";
import type { AccompaniedTurn } from "../runs";
import { createCallFollower } from "./follow-calls";

test("a step that is ticked off while others work for the agent is done when they are", async () => {
  const written: string[] = [];
  let isWaiting = true;
  const follower = createCallFollower(
    {
      load: () => Promise.resolve(foldTaskGraphEvents([])),
      append: (_, ...events) => void written.push(...events.map(({ type, taskId }) => `${type} ${taskId}`)),
    },
    () => isWaiting,
  );
  const turn = { session: { id: "s" } } as AccompaniedTurn;
  const hooks = await follower.begin(turn);
  const call = { type: "tool_use", id: "c", name: "TaskUpdate", input: { taskId: "1", status: "completed" } };
  // String keys keep their insertion order, so the call is heard before the result that refers to
  // it by the id "c".
  for (const [type, block] of Object.entries({ assistant: call, user: { type: "tool_result", tool_use_id: "c" } })) {
    hooks!.hear!({ type, message: { content: [block] } } as SDKMessage);
  }
  // Waits for the queued record, so the empty array shows an event held back and not one still to
  // come.
  await hooks!.end!({} as never);
  expect(written).toEqual([]);
  isWaiting = false;
  await follower.begin(turn);
  expect(written).toEqual(["task_status_changed 1"]);
});
