/** Passes on the newest of the values that came, at most once in `intervalMs`. */
export function createLatestValueThrottle<Value>(deliver: (value: Value) => void, intervalMs: number) {
  let waiting: { value: Value; timer: NodeJS.Timeout } | undefined;
  let deliveredAt = -Infinity;

  function drop(): void {
    clearTimeout(waiting?.timer);
    waiting = undefined;
  }

  function fire(): void {
    const { value } = waiting!;
    waiting = undefined;
    deliveredAt = performance.now();
    deliver(value);
  }

  return {
    schedule(value: Value): void {
      const timer = waiting?.timer ?? setTimeout(fire, Math.max(0, deliveredAt + intervalMs - performance.now()));
      waiting = { value, timer };
    },
    /** Forgets the value that waits. */
    drop,
  };
}

/** One run at a time, and never an old answer: all who ask while one is under way share the next. */
export function shareNextRun<Result>(work: () => Promise<Result>): () => Promise<Result> {
  let last: Promise<unknown> = Promise.resolve();
  let next: Promise<Result> | undefined;
  return () => {
    next ??= last.then(() => {
      next = undefined;
      return work();
    });
    last = next.catch(() => {});
    return next;
  };
}
