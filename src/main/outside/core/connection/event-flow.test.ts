/*
 * Checks which events an event flow delivers, in what order, and where its cursor ends, using ids
 * made of a run name and a number.
 */
import type { NumberedEvent } from "@riziro/shared/core";
import { expect, test } from "vitest";
import { createEventFlow } from "./event-flow";

function startFlow() {
  const heard: string[] = [];
  const flow = createEventFlow(({ eventId }) => heard.push(eventId));
  const take = (...ids: string[]) =>
    ids.forEach((eventId) => flow.take({ kind: "workspace_event", eventId } as NumberedEvent));
  return { heard, flow, take };
}

test("missed events come first, each once and in their order", () => {
  const { heard, flow, take } = startFlow();
  take("a:1", "a:2");
  flow.hold();
  take("a:5", "a:3", "a:6", "a:2");
  expect(heard).toEqual(["a:1", "a:2"]);
  flow.release();
  take("a:4", "a:7");
  // On release the held events are sorted by number: 2 is dropped as already heard, then 3, 5 and
  // 6 pass. The cursor now stands at 6, so the 4 that comes later is dropped.
  expect(heard).toEqual(["a:1", "a:2", "a:3", "a:5", "a:6", "a:7"]);
});

test("an event that nobody understands keeps none of the others back", () => {
  const heard: string[] = [];
  const flow = createEventFlow(({ eventId, kind }) => {
    if (kind === "planning_event") throw new Error("未知的计划");
    heard.push(eventId);
  });
  flow.hold();
  flow.take({ kind: "planning_event", eventId: "a:1" } as NumberedEvent);
  flow.take({ kind: "workspace_event", eventId: "a:2" });
  flow.release();
  expect([heard, flow.cursor]).toEqual([["a:2"], "a:2"]);
});

test("a snapshot stands for all events before it, and a Core that counts anew is heard", () => {
  const { heard, flow, take } = startFlow();
  take("a:900");
  flow.hold();
  take("b:1", "b:3");
  // The given cursor replaces `a:900`, so `b:1` is dropped as covered and `b:3` passes. Later
  // `c:1` passes despite its low number, because its run differs.
  flow.release("b:2");
  expect(heard).toEqual(["a:900", "b:3"]);
  take("c:1");
  expect(heard.at(-1)).toBe("c:1");
});
