/*
 * Counts the connections that createCoresElsewhere holds for goals, as goals are heard one by one
 * and then restored as a whole list.
 */
import type { AgentGoal } from "@riziro/shared/goals";
import { expect, test } from "vitest";
import { createCoresElsewhere } from "./elsewhere";

test("who has set a goal on a Core stays connected until it rests, also when its end was missed", () => {
  let held = 0;
  const elsewhere = createCoresElsewhere({
    targets: {
      hold() {
        held += 1;
        return { connected: Promise.resolve(), release: () => void (held -= 1) };
      },
    },
    runsOf: () => ({ isAskedHere: (sessionId: string) => sessionId !== "theirs" }),
  } as never);
  const goal = (sessionId: string, status: AgentGoal["status"]) => ({ sessionId, status }) as AgentGoal;
  const heldAfter = (...told: AgentGoal[]) => {
    for (const each of told) elsewhere.hearGoal("t", each);
    return held;
  };
  // The second word on "a" adds no hold and "theirs" was not asked here, which leaves two.
  expect(heldAfter(goal("a", "active"), goal("a", "active"), goal("b", "active"), goal("theirs", "active"))).toBe(2);
  expect(heldAfter(goal("a", "blocked"))).toBe(1);
  // Restoring drops the holds on "a" and "b" and takes only "a" again.
  elsewhere.restoreGoals("t", [goal("a", "active"), goal("b", "completed")]);
  expect(held).toBe(1);
  elsewhere.restoreGoals("t", []);
  expect(held).toBe(0);
});
