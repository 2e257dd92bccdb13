/*
 * Gives a component a clock that draws it again each second, and that stands still while nobody
 * needs it.
 */
import { useEffect, useState } from "react";

/** The time, renewed every second while `isNeeded`. */
export function useNow(isNeeded = true): number {
  const [now, setNow] = useState(() => Date.now());
  useEffect(() => {
    if (!isNeeded) return;
    const renew = () => setNow(Date.now());
    // After a rest the kept time is old, and the first tick is a second away.
    renew();
    const timer = setInterval(renew, 1000);
    return () => clearInterval(timer);
  }, [isNeeded]);
  return now;
}
