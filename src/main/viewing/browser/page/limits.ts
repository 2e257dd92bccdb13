/** Every step in a page has a limit, and ends at once when its agent is stopped. */
export class BrowserTimeoutError extends Error {
  constructor(readonly step: string) {
    super("网页没有在限定时间内回应。请稍后重试，或重新加载页面。");
    this.name = "BrowserTimeoutError";
  }
}

/** A command that was already sent may still have an effect. */
export class OperationAbortedError extends Error {
  constructor(message = "浏览器操作已停止。") {
    super(message);
    this.name = "OperationAbortedError";
  }
}

interface Limit {
  /** Named in the error. */
  step: string;
  ms: number;
  signal?: AbortSignal | undefined;
}

export async function within<Result>(work: Promise<Result>, { step, ms, signal }: Limit): Promise<Result> {
  const end = Promise.withResolvers<never>();
  const stop = () => end.reject(abortionOf(signal));
  if (signal?.aborted) stop();
  signal?.addEventListener("abort", stop);
  const timer = setTimeout(() => end.reject(new BrowserTimeoutError(step)), ms);
  try {
    return await Promise.race([end.promise, work]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", stop);
  }
}

export const pause = (ms: number, signal?: AbortSignal): Promise<void> =>
  within(new Promise((resolve) => setTimeout(resolve, ms)), { step: "pause", ms: ms + 1000, signal });

/** Whether that was so before the time was up. */
export async function until(holds: () => boolean, ms: number, signal?: AbortSignal): Promise<boolean> {
  for (const begun = performance.now(); !holds(); await pause(10, signal))
    if (performance.now() - begun > ms) return false;
  return true;
}

export function assertGoesOn(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortionOf(signal);
}

/** Whoever ends a step may say why. */
export const abortionOf = (signal: AbortSignal | undefined): OperationAbortedError =>
  signal?.reason instanceof OperationAbortedError ? signal.reason : new OperationAbortedError();
