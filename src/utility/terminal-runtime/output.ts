/** How a shell's output leaves: in numbered batches, and no faster than somebody takes them. */

interface OutputPorts {
  post(batch: { sequence: number; data: string }): void;
  /** The shell stands still at its next write. */
  pause(): void;
  resume(): void;
}

export interface Output {
  add(data: string): void;
  /** What comes next answers a key, and does not wait for more. */
  answerNext(): void;
  /** Somebody has taken everything up to this batch. */
  taken(sequence: number): void;
  /** Nothing comes any more. */
  end(): void;
}

export const OUTPUT_FLUSH_DELAY_MS = 16;
/** Characters on their way. Enough for the way to be full all the time, and gone in a blink after Ctrl+C. */
export const MOST_ON_THE_WAY = 1_000_000;

export function createOutput({ post, pause, resume }: OutputPorts): Output {
  let nextSequence = 1;
  let pending: string[] = [];
  let timer: NodeJS.Timeout | undefined;
  let isAnswer = false;
  let isPaused = false;
  let hasEnded = false;
  /** Characters that have been read and not been taken. */
  let waiting = 0;
  const posted: { sequence: number; length: number }[] = [];

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    if (pending.length === 0) return;
    const data = pending.join("");
    pending = [];
    posted.push({ sequence: nextSequence, length: data.length });
    post({ sequence: nextSequence++, data });
  }

  return {
    add(data) {
      if (hasEnded || data === "") return;
      pending.push(data);
      waiting += data.length;
      if (waiting >= MOST_ON_THE_WAY && !isPaused) {
        isPaused = true;
        pause();
      }
      if (isAnswer) {
        isAnswer = false;
        flush();
      } else timer ??= setTimeout(flush, OUTPUT_FLUSH_DELAY_MS);
    },
    answerNext() {
      isAnswer = true;
    },
    taken(sequence) {
      while (posted[0] && posted[0].sequence <= sequence) waiting -= posted.shift()!.length;
      if (!isPaused || waiting > MOST_ON_THE_WAY / 2) return;
      isPaused = false;
      resume();
    },
    end() {
      flush();
      hasEnded = true;
    },
  };
}
