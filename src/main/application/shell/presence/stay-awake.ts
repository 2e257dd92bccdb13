import type { DesktopRuntime } from "@riziro/desktop";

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
  /** By session, when its agent has last said or done something. */
  const lastSigns = new Map<string, number>();
  let letSleep: (() => void) | undefined;

  function look(): void {
    for (const [sessionId, at] of lastSigns) {
      if (Date.now() - at > (isRunning(sessionId) ? LONGEST_WAIT_MS : REST_MS)) lastSigns.delete(sessionId);
    }
    if (lastSigns.size > 0) letSleep ??= presence.keepAwake();
    else {
      letSleep?.();
      letSleep = undefined;
    }
  }
  const timer = setInterval(look, LOOK_MS).unref();

  return {
    hear: (sessionId: string): void => void lastSigns.set(sessionId, Date.now()),
    end(): void {
      clearInterval(timer);
      letSleep?.();
    },
  };
}
