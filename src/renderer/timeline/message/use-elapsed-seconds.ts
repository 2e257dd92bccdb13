/*
 * Counts seconds on a one-second timer while active. Each tick measures from the start again, so
 * late ticks add no drift: 2,900 ms gives 2.
 */
import { useEffect, useState } from "react";

/** Whole seconds since `startedAt`, or since it became active. */
export function useElapsedSeconds(isActive: boolean, startedAt?: number): number {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    if (!isActive) return;
    const start = startedAt ?? Date.now();
    // A start that lies ahead of this clock gives 0, not a negative count.
    const count = () => setSeconds(Math.max(0, Math.floor((Date.now() - start) / 1000)));
    count();
    const timer = setInterval(count, 1000);
    return () => clearInterval(timer);
  }, [isActive, startedAt]);
  return isActive ? seconds : 0;
}
