/*
 * Holds a caller until enough of the watched delegations have ended, one has an untold question,
 * the time is up or the signal aborts. The state is looked at once before anything is registered,
 * then again at each change of the records. The first outcome removes the timer and both
 * listeners.
 */
import { timerMs } from "@riziro/shared";
import { isOpen, isRunning, type BlockedEvent, type Delegation, type DelegationRecords } from "./records";

type WaitOutcome =
  | { status: "completed" | "timeout" | "interrupted"; blocked?: undefined }
  | { status: "blocked"; blocked: { delegation: Delegation; event: BlockedEvent } };

interface DelegationWait {
  /** So many of the watched delegations have to end. */
  count: number;
  timeoutMs: number;
  signal: AbortSignal;
}

/** Until enough have ended, or one of them needs an answer of which the parent has not heard. */
export function waitForDelegations(
  records: Pick<DelegationRecords, "onChange">,
  watched: readonly Delegation[],
  { count, timeoutMs, signal }: DelegationWait,
): Promise<WaitOutcome> {
  function look(): WaitOutcome | undefined {
    if (watched.filter((each) => !isRunning(each)).length >= count) return { status: "completed" };
    for (const delegation of watched) {
      const event = delegation.blockedEvents.find((each) => isOpen(each) && each.toldAt === undefined);
      if (!event) continue;
      // Once marked, the event is passed over by later waits and by wake-ups, which look for
      // events without this time.
      event.toldAt = Date.now();
      return { status: "blocked", blocked: { delegation, event } };
    }
    // Needed because a listener added later does not fire for an abort that has already happened.
    // Ended or blocked work still goes first.
    return signal.aborted ? { status: "interrupted" } : undefined;
  }

  return new Promise((resolve) => {
    const now = look();
    if (now) return resolve(now);
    const end = (outcome: WaitOutcome | undefined) => {
      if (!outcome) return;
      clearTimeout(timer);
      ignoreChanges();
      signal.removeEventListener("abort", abort);
      resolve(outcome);
    };
    const abort = () => end({ status: "interrupted" });
    const timer = setTimeout(end, timerMs(timeoutMs), { status: "timeout" } satisfies WaitOutcome);
    const ignoreChanges = records.onChange(() => end(look()));
    signal.addEventListener("abort", abort);
  });
}
