/*
 * Races a task against a time budget and turns each ending into a resolved record with the
 * milliseconds it took. Whichever comes first, timer, success or failure, settles the promise, and
 * later calls to resolve have no effect.
 */
import { messageOf } from "@riziro/shared";
export type TimedOutcome =
  { outcome: "completed" | "timeout"; elapsedMs: number } | { outcome: "failed"; elapsedMs: number; error: string };

/** Never fails and never keeps the process alive; what the task does after the budget is ignored. */
export function raceWithTimeout(task: Promise<unknown>, budgetMs: number): Promise<TimedOutcome> {
  const startedAt = performance.now();
  const elapsedMs = () => Math.round(performance.now() - startedAt);
  return new Promise((resolve) => {
    // Running out of time does not stop the task itself. Its late rejection still meets the
    // handler below, so it does not surface as unhandled.
    const timer = setTimeout(() => resolve({ outcome: "timeout", elapsedMs: elapsedMs() }), budgetMs);
    timer.unref();
    task.then(
      () => {
        clearTimeout(timer);
        resolve({ outcome: "completed", elapsedMs: elapsedMs() });
      },
      (error: unknown) => {
        clearTimeout(timer);
        const message = messageOf(error);
        resolve({ outcome: "failed", elapsedMs: elapsedMs(), error: message });
      },
    );
  });
}
