/** Where the time of a start goes. One line in the log says it, so that a slow start needs no guesses. */

const SLOW_MS = 200;

interface Stretch {
  label: string;
  begunAt: number;
  /** Missing while it goes on. */
  tookMs?: number;
}

export interface StartTimes {
  /** Answers what the work answers, and notes how long that took. */
  during<Answer>(label: string, work: () => Answer): Answer;
  /** Logs what was slow, the slowest first. What goes on still may be what hangs. */
  tell(): void;
}

export function createStartTimes(now: () => number = () => performance.now()): StartTimes {
  const stretches: Stretch[] = [];
  return {
    during(label, work) {
      const stretch: Stretch = { label, begunAt: now() };
      stretches.push(stretch);
      const end = () => void (stretch.tookMs = now() - stretch.begunAt);
      let isWaitedFor = false;
      try {
        const answer = work();
        if (answer instanceof Promise) {
          isWaitedFor = true;
          answer.then(end, end);
        }
        return answer;
      } finally {
        if (!isWaitedFor) end();
      }
    },
    tell() {
      const slow = stretches
        .map(({ label, begunAt, tookMs }) => ({ label, ms: tookMs ?? now() - begunAt, goesOn: tookMs === undefined }))
        .filter(({ ms }) => ms >= SLOW_MS)
        .sort((one, other) => other.ms - one.ms);
      const parts = slow.map(({ label, ms, goesOn }) => `${label} ${Math.round(ms)}ms${goesOn ? "（仍在进行）" : ""}`);
      console.info(`[启动] 较慢的步骤: ${parts.join("、") || "无"}`);
    },
  };
}
