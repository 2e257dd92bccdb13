import { expect, test, vi } from "vitest";
import type { AskedCore } from "./asked-core";
import { shareWork } from "./shared-work";

test("what a phone sends while a Core's turn lets go of the session begins the next one", async () => {
  const idle = Promise.withResolvers<void>();
  let rest: ReturnType<AskedCore["restOf"]> = "stopping";
  const localCore = { restOf: () => rest, isRunning: () => rest !== undefined, untilIdle: () => idle.promise };
  const deliver = vi.fn(async () => {});
  const own = { sessions: {}, runs: { deliver, person: {} }, approvals: {}, chat: {}, goals: {} };
  const core = { localCore, hasData: () => true, either: (_: unknown, theirs: unknown) => theirs };
  const { runs } = shareWork(own as never, core as never);

  const { signal } = new AbortController();
  const sent = runs.deliver({ sessionId: "s", userMessage: "还有一件事", uuid: "1" }, { interrupt: false, signal });
  expect(deliver).not.toHaveBeenCalled();
  // After the wait deliver looks for an owner again. Finding none, it uses this desktop's own
  // runs, not the Core's queue.
  rest = undefined;
  idle.resolve();
  await sent;
  expect(deliver).toHaveBeenCalledOnce();
});
