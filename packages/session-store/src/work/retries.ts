const RETRY_MS = 5_000;

/** Runs a step at once, and when it fails again and again until it succeeds. A newer one of the same key replaces it. */
export type Retries = (key: string, step: () => unknown) => void;

/** Nothing waits any more when the host ends: who is restarted has to find out for themselves. */
export function createRetries(report: (error: unknown) => void): Retries {
  const timers = new Map<string, NodeJS.Timeout>();
  return function attempt(key, step) {
    clearTimeout(timers.get(key));
    timers.delete(key);
    try {
      step();
    } catch (error) {
      report(error);
      timers.set(key, setTimeout(attempt, RETRY_MS, key, step).unref());
    }
  };
}
