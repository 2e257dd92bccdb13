import type { CommandWatch } from "@riziro/agent-core/contract";
import { createOutputTail } from "@riziro/agent-core/shell";
import { createLatestValueThrottle } from "@riziro/agent-core/throttle";

const MOST_CHARACTERS = 4_000;
const INTERVAL_MS = 250;

/** Tells the end of what a command has printed, a few times a second for as long as its shell runs. */
export function showOutput(tell: (output: string) => void, other: CommandWatch | undefined): CommandWatch {
  const tail = createOutputTail(MOST_CHARACTERS);
  const throttle = createLatestValueThrottle(() => tell(tail.read().output), INTERVAL_MS);
  return {
    onOutput(piece, stream) {
      tail.append(piece, stream);
      throttle.schedule(undefined);
      other?.onOutput(piece, stream);
    },
    onExit(exitCode) {
      // The call's result follows at once.
      throttle.drop();
      other?.onExit(exitCode);
    },
  };
}
