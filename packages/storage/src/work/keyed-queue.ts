/** Work in order per key: what is asked for under one key runs one after another, different keys run side by side. */
export interface KeyedQueue {
  /** Settles as the work does. Work that fails does not keep the next from running. */
  run<Result>(key: string, work: () => Result | Promise<Result>): Promise<Result>;
  /** Resolves when everything that was asked for until now has ended. */
  settled(): Promise<void>;
}

export function createKeyedQueue(): KeyedQueue {
  const last = new Map<string, Promise<unknown>>();
  return {
    run(key, work) {
      const previous = last.get(key) ?? Promise.resolve();
      const result = previous.then(work, work);
      last.set(key, result);
      const forget = () => {
        if (last.get(key) === result) last.delete(key);
      };
      result.then(forget, forget);
      return result;
    },
    async settled() {
      await Promise.allSettled(last.values());
    },
  };
}
