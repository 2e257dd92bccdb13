/** The agent has answered, and its work goes on in the background. No runtime runs meanwhile; the turn does. */
import type { TurnProcesses } from "../../processes";
import type { RunRequest } from "../request/run-request";
import type { QueuedInput, TakenInput } from "./queued-input";

export interface BackgroundWait {
  input: Pick<QueuedInput, "pause" | "whenHeld" | "firstHeld" | "takeHeld">;
  processes: Pick<TurnProcesses, "isAwaiting" | "nextChange">;
  /** The turn was stopped, or has made way for another. */
  isOver(): boolean;
  /** Whoever says this gets a turn of their own. */
  makesWayFor(request: RunRequest): boolean;
  makeWay(): void;
  /** Called once, and only when there is something to wait for. */
  onWaiting(): void;
}

/** Answers the end of a task that the agent hears of next; nothing when the turn is over. */
export async function waitInBackground(wait: BackgroundWait): Promise<TakenInput | undefined> {
  const { input, processes, isOver } = wait;
  input.pause();
  for (let isFirst = true; ; isFirst = false) {
    const held = input.firstHeld();
    if (held && wait.makesWayFor(held)) return void wait.makeWay();
    if (held) return input.takeHeld();
    if (isOver() || !processes.isAwaiting()) return undefined;
    if (isFirst) wait.onWaiting();
    await Promise.race([input.whenHeld(), processes.nextChange()]);
  }
}
