import type { DesktopRuntime } from "@riziro/desktop";
import { startWatch } from "@riziro/shared";

const LOOK_MS = 60_000;
/** After a failure the work goes on by itself within this time, and a goal has rests. */
const REST_MS = 20 * 60_000;
/** It waits for an answer, or for a command in the background that may never end. */
const LONGEST_WAIT_MS = 2 * 3_600_000;

interface StayAwakePorts {
  presence: Pick<DesktopRuntime["presence"], "keepAwake">;
  isRunning(sessionId: string): boolean;
}

/** Whoever prepares work and leaves finds it done: computers fall asleep when nobody touches them, and agents with them. */
export function createStayingAwake({ presence, isRunning }: StayAwakePorts) {
  /** By session, how long ago its agent has last said or done something. */
  const sinceLastSigns = new Map<string, () => number>();
  let letSleep: (() => void) | undefined;

  function look(): void {
    for (const [sessionId, elapsed] of sinceLastSigns) {
      if (elapsed() > (isRunning(sessionId) ? LONGEST_WAIT_MS : REST_MS)) sinceLastSigns.delete(sessionId);
    }
    if (sinceLastSigns.size > 0) return;
    letSleep?.();
    letSleep = undefined;
  }
  const timer = setInterval(look, LOOK_MS).unref();

  return {
    hear(sessionId: string): void {
      sinceLastSigns.set(sessionId, startWatch());
      // An automation may begin when the computer is about to fall asleep.
      letSleep ??= presence.keepAwake();
    },
    end(): void {
      clearInterval(timer);
      letSleep?.();
    },
  };
}
