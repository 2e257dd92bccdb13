const LONGEST_DELAY_MS = 30_000;

export interface DelayedWrite {
  /** Something is waiting to be written. */
  readonly isPending: boolean;
  /** Writes soon, once for everybody who asks until then. */
  request(): void;
  /** Writes what is pending now. Throws when that fails; then it is tried again later. */
  flush(): void;
}

/** While `write` fails it is repeated, each time after twice the delay. */
export function createDelayedWrite(write: () => void, delayMs: number): DelayedWrite {
  const firstDelay = Math.max(1, delayMs);
  let delay = firstDelay;
  let timer: NodeJS.Timeout | undefined;
  let isPending = false;

  function request(): void {
    isPending = true;
    timer ??= setTimeout(flushLater, delay).unref();
  }

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    if (!isPending) return;
    isPending = false;
    try {
      write();
      delay = firstDelay;
    } catch (error) {
      delay = Math.min(2 * delay, LONGEST_DELAY_MS);
      request();
      throw error;
    }
  }

  function flushLater(): void {
    try {
      flush();
    } catch (error) {
      console.error("[session-store] 合并写盘失败，稍后重试：", error);
    }
  }

  return {
    get isPending() {
      return isPending;
    },
    request,
    flush,
  };
}
