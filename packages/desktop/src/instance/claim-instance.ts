import { systemFunctions } from "../processes/windows/library";
import type { Release } from "../runtime";
import { handOver } from "./hand-over";
import { createReception, type StartListener } from "./reception";
import { pipeSeats, socketSeats } from "./seats";
import type { StartMessage } from "./start-message";

export type InstanceClaim =
  /** This process is the host for the root, until it ends or releases the claim. */
  | { kind: "first"; onSecondStart(listener: StartListener): Release; release(): Promise<void> }
  /** The running host has this start's message; this process ends now. */
  | { kind: "handed-over" }
  /** A host holds the root and does not answer. */
  | { kind: "unanswered" };

const pauseMs = 50;

const { AllowSetForegroundWindow } = systemFunctions("user32.dll", {
  AllowSetForegroundWindow: "int AllowSetForegroundWindow(uint32_t)",
});

/** The person has just started this process. Only it may say that the windows of the running host come to the front. */
function letOthersComeForward(): void {
  const anybody = 0xffffffff;
  AllowSetForegroundWindow(anybody);
}

/**
 * Makes this process the only host for a configuration root, or hands its start message to the host that already is.
 * The root itself is neither needed nor touched. A host that begins to quit ends its listener: starts that come from
 * then on wait until it is gone and take its place.
 */
export async function claimInstance(options: {
  root: string;
  message: StartMessage;
  limitMs?: number;
}): Promise<InstanceClaim> {
  const { root, message, limitMs = 5_000 } = options;
  const seats = process.platform === "win32" ? pipeSeats(root) : await socketSeats(root);
  const deadline = performance.now() + limitMs;

  for (;;) {
    const seat = await seats.current();
    if (process.platform === "win32") letOthersComeForward();
    const outcome = seat ? await handOver(seat.address, message, Math.max(0, deadline - performance.now())) : "nobody";
    if (outcome === "accepted") return { kind: "handed-over" };
    if (outcome === "nobody") {
      const reception = createReception();
      const leaveSeat = await seats.take(seat, reception);
      if (leaveSeat) {
        return {
          kind: "first",
          onSecondStart: reception.onMessage,
          async release() {
            leaveSeat();
            await reception.close();
          },
        };
      }
      await reception.close();
    }
    if (performance.now() >= deadline) return { kind: "unanswered" };
    if (outcome === "broken") await new Promise((resolve) => setTimeout(resolve, pauseMs));
  }
}
