/** Asks for the work. Of several who give it different times, the most impatient one decides. */
interface Soon {
  (afterMs?: number): void;
  /** Does at once what was asked for. */
  now(): void;
}

const FIRST_RETRY_MS = 500;
const LONGEST_RETRY_MS = 600_000;

const waiting = new Set<() => void>();

/** Does at once all that anybody has asked for: the program ends, or what it writes to will be somebody else's. */
export function finishSoon(): void {
  for (const run of [...waiting]) run();
}

/**
 * For what many changes share: once asked for, it is done when all that goes on at this moment is, before the program waits
 * for anything again, or so much later. When it throws, a disk may be full or a virus scanner at work: it is tried again
 * until it succeeds. The program does not end without it. `name` is for the log.
 */
export function createSoon(name: string, work: () => void, afterMs = 0): Soon {
  let planned: "asked" | "again" | undefined;
  let failures = 0;
  let dueAt = 0;
  let immediate: NodeJS.Immediate | undefined;
  let timer: NodeJS.Timeout | undefined;

  function plan(as: typeof planned, ms: number): void {
    forget();
    planned = as;
    dueAt = performance.now() + ms;
    if (ms === 0) immediate = setImmediate(run);
    else timer = setTimeout(run, ms).unref();
    if (waiting.size === 0) process.once("exit", finishSoon);
    waiting.add(run);
  }

  function forget(): void {
    planned = undefined;
    clearImmediate(immediate);
    clearTimeout(timer);
    waiting.delete(run);
    if (waiting.size === 0) process.off("exit", finishSoon);
  }

  function run(): void {
    if (!planned) return;
    forget();
    try {
      work();
    } catch (error) {
      console.error(`${name}失败，稍后重试:`, error);
      plan("again", Math.min(FIRST_RETRY_MS * 2 ** failures++, LONGEST_RETRY_MS));
    }
  }

  function ask(ms = afterMs): void {
    if (planned === "asked" && dueAt <= performance.now() + ms) return;
    // A new change does not wait for the next try, and many that fail within one second do not put that off.
    failures = 0;
    plan("asked", ms);
  }

  return Object.assign(ask, { now: run });
}
