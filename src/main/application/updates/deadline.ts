/** The work was given up, since its time was over. */
export class DeadlineError extends Error {}

/** Ends the work when its time is over, or when `signal` says so. `again` gives it the whole time anew. */
export async function withDeadline<Result>(
  { label, ms, signal }: { label: string; ms: number; signal?: AbortSignal },
  work: (signal: AbortSignal, again: () => void) => Promise<Result>,
): Promise<Result> {
  const end = new AbortController();
  const timer = setTimeout(
    () => end.abort(new DeadlineError(`${label}超时（${Math.round(ms / 1000)} 秒）`)),
    ms,
  ).unref();
  const both = signal ? AbortSignal.any([signal, end.signal]) : end.signal;
  try {
    return await work(both, () => void timer.refresh());
  } finally {
    clearTimeout(timer);
  }
}
