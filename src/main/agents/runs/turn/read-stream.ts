/** Reads a runtime's stream so that a stop never depends on the runtime's good will. */
import type { SDKMessage } from "@riziro/shared/agent-messages";

/** After a stop a runtime has so long for its last words: the cut-off reply, the result of the tool that it ended. */
const LAST_WORDS_MS = 200;

export interface StreamReading {
  /** Resolves at the stream's end, or soon after the stop. Rejects with what the stream throws. */
  heard: Promise<void>;
  /** The stream has really ended, and with it the runtime's processes. */
  drained: Promise<void>;
}

export function consumeRuntimeStream(
  stream: AsyncIterable<SDKMessage>,
  stop: AbortSignal,
  onMessage: (message: SDKMessage) => void,
): StreamReading {
  const givenUp = Promise.withResolvers<void>();
  let isListening = true;
  let timer: NodeJS.Timeout | undefined;
  const giveUpSoon = () => (timer = setTimeout(givenUp.resolve, LAST_WORDS_MS));
  stop.addEventListener("abort", giveUpSoon, { once: true });

  async function read(): Promise<void> {
    for await (const message of stream) if (isListening) onMessage(message);
  }
  const reading = read();
  return {
    heard: Promise.race([reading, givenUp.promise]).finally(() => {
      isListening = false;
      clearTimeout(timer);
      stop.removeEventListener("abort", giveUpSoon);
    }),
    drained: reading.catch(() => {}),
  };
}
