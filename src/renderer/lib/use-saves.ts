import { useEffect, useRef } from "react";
import { createLatestValueQueue, type LatestValueQueue } from "./latest-value-queue";

/**
 * For a form that saves itself: one save at a time, and the newest value last, also when the form has gone by then. The
 * function saves a value and answers whether that has worked; `save` says why not.
 */
export function useSaves<Value>(save: (value: Value) => Promise<void>): (value: Value) => Promise<boolean> {
  const newest = useRef(save);
  useEffect(() => void (newest.current = save));
  const queue = useRef<LatestValueQueue<Value>>(null);
  return (value) => {
    const saves = (queue.current ??= createLatestValueQueue((next) => newest.current(next)));
    saves.replace(value);
    return saves.flush().then(
      () => true,
      () => false,
    );
  };
}
