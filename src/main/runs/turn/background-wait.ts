/** The agent has answered, and its work goes on in the background. No runtime runs meanwhile; the turn does. */
import type { TurnProcesses } from "../../processes";
import type { QueuedInput, TakenInput } from "./queued-input";

export interface BackgroundWait {
  input: Pick<QueuedInput, "pause" | "whenHeld" | "takeHeld">;
  processes: Pick<TurnProcesses, "isAwaiting" | "nextChange">;
  stop: AbortSignal;
  /** Called once, and only when there is something to wait for. */
  onWaiting(): void;
}

/** Answers what the agent hears next, the end of a task or a message; nothing when the turn is over. */
export async function waitInBackground({ input, processes, stop, onWaiting }: BackgroundWait) {
  input.pause();
  let taken: TakenInput | undefined;
  for (let isFirst = true; !(taken = input.takeHeld()) && !stop.aborted && processes.isAwaiting(); isFirst = false) {
    if (isFirst) onWaiting();
    await Promise.race([input.whenHeld(), processes.nextChange()]);
  }
  return taken;
}
