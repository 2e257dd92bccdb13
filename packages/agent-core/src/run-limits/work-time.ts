/** Whoever looks after longer than this has slept in between, with the computer, and so has the work. */
const LONGEST_LOOK_MS = 120_000;

/** The time of work that nobody watches. All who take part in it look at the same one. */
export interface WorkTime {
  readonly limitMs: number;
  /** Why it is over, once it is. To be asked every minute or more often. */
  whyOver(waitsForPerson: boolean): string | undefined;
}

/**
 * A person may take a night to answer what the work asks: that is counted by itself, and may last for longer than the limit
 * as long as `mayWait` says so.
 */
export function createWorkTime(limitMs: number, mayWait = () => false): WorkTime {
  let [lastLookAt, workedMs, waitedMs] = [performance.now(), 0, 0];
  return {
    limitMs,
    whyOver(waitsForPerson) {
      const now = performance.now();
      const passedMs = Math.min(now - lastLookAt, LONGEST_LOOK_MS);
      lastLookAt = now;
      if (waitsForPerson) waitedMs += passedMs;
      else workedMs += passedMs;
      if (workedMs >= limitMs) return `执行超时（超过 ${limitMs / 3_600_000} 小时）`;
      return waitedMs >= limitMs && !mayWait() ? "提出的问题一直没有人回答" : undefined;
    },
  };
}
