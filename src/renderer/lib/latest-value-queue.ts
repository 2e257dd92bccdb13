export interface LatestValueQueue<Value> {
  /** Takes the place of a value that no save has begun with. */
  replace(value: Value): void;
  /** Saves what waits. Everybody who calls during one run gets that run; it fails with the save that ended it. */
  flush(): Promise<void>;
  /** Forgets what waits. A save under way runs to its end, but a failure does not bring its value back. */
  cancel(): void;
  /** Waits for the run under way, whatever comes of it. */
  settle(): Promise<void>;
  hasPending(): boolean;
}

/** For forms that save while the user edits: one save at a time, and always the newest value last. */
export function createLatestValueQueue<Value>(save: (value: Value) => Promise<unknown>): LatestValueQueue<Value> {
  let pending: { value: Value } | null = null;
  let run: Promise<void> | null = null;
  let cancellations = 0;

  async function saveAll(): Promise<void> {
    try {
      while (pending) {
        const taken: { value: Value } = pending;
        const before = cancellations;
        pending = null;
        try {
          await begin(taken.value);
        } catch (error) {
          if (cancellations === before) pending ??= taken;
          throw error;
        }
      }
    } finally {
      run = null;
    }
  }
  /** Asynchronous even when the save fails at once: the run must stand in `run` before it ends. */
  const begin = async (value: Value) => save(value);

  return {
    replace: (value) => void (pending = { value }),
    flush: () => {
      if (run || !pending) return run ?? Promise.resolve();
      return (run = saveAll());
    },
    cancel() {
      cancellations++;
      pending = null;
    },
    settle: async () => void (await run?.catch(() => {})),
    hasPending: () => pending !== null || run !== null,
  };
}
