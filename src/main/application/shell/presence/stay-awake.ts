import type { DesktopRuntime } from "@riziro/desktop";
import { startWatch } from "@riziro/shared";

const LOOK_MS = 60_000;
/** After a failure the work goes on by itself within this time, and a goal has rests. */
const REST_MS = 20 * 60_000;
/** The agent waits for an answer, or for a command in the background that may never end. */
const LONGEST_WAIT_MS = 2 * 3_600_000;

interface StayAwakePorts {
  presence: Pick<DesktopRuntime["presence"], "keepAwake">;
  isRunning(sessionId: string): boolean;
  /** When it begins again by itself what has failed or rests. What has a time of its own each day is no reason. */
  goesOnAt(sessionId: string): Promise<number | undefined>;
}

/** Whoever prepares work and leaves finds it done: computers fall asleep when nobody touches them, and agents with them. */
export function createStayingAwake({ presence, isRunning, goesOnAt }: StayAwakePorts) {
  /** By session, how long ago its agent has last said or done something. */
  const sinceLastSigns = new Map<string, () => number>();
  let letSleep: (() => void) | undefined;

  async function isAtWork(sessionId: string, silentMs: number): Promise<boolean> {
    // One turn may follow another at once.
    if (silentMs < LOOK_MS) return true;
    if (isRunning(sessionId)) return silentMs <= LONGEST_WAIT_MS;
    if (silentMs > REST_MS) return false;
    const nextAt = await goesOnAt(sessionId).catch(() => undefined);
    return nextAt !== undefined && silentMs + nextAt - Date.now() <= REST_MS;
  }

  async function look(): Promise<void> {
    for (const [sessionId, elapsed] of sinceLastSigns) {
      const isOver = !(await isAtWork(sessionId, elapsed()));
      // Meanwhile it may have begun again.
      if (isOver && sinceLastSigns.get(sessionId) === elapsed) sinceLastSigns.delete(sessionId);
    }
    if (sinceLastSigns.size > 0) return;
    letSleep?.();
    letSleep = undefined;
  }
  const timer = setInterval(() => void look(), LOOK_MS).unref();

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
