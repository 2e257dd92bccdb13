import { useAtomValue } from "jotai";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { createLatestValueQueue, type LatestValueQueue } from "../../lib/latest-value-queue";
import { connectionAtom } from "../../state/core-target/core-target-atoms";

interface SelfSavingForm<Value> {
  value: Value;
  /** The value is another one than what is stored, and can be stored. */
  isReady: boolean;
  delayMs: number;
  /** Says itself why it has failed. */
  save(value: Value): Promise<void>;
}

const LONGEST_WAIT_MS = 2000;

/**
 * Saves a form soon after each change: one save at a time, and the newest value last, also when the form has gone by then.
 * `commit` does it now, and answers whether that has worked.
 */
export function useSelfSaving<Value>({ value, isReady, delayMs, save }: SelfSavingForm<Value>) {
  const connection = useAtomValue(connectionAtom);
  const [isSaving, setIsSaving] = useState(false);
  /** What could not be saved, and over which connection: the next one is worth another try. */
  const [failed, setFailed] = useState<string | null>(null);
  const attempt = `${connection}:${JSON.stringify(value)}`;
  if (!isReady && failed !== null) setFailed(null);

  async function run(newest: Value): Promise<void> {
    setIsSaving(true);
    try {
      await save(newest);
      setFailed(null);
    } catch (error) {
      setFailed(attempt);
      throw error;
    } finally {
      setIsSaving(false);
    }
  }
  const latestRun = useRef(run);
  useEffect(() => void (latestRun.current = run));
  const queue = useRef<LatestValueQueue<Value>>(null);
  const waitsSince = useRef<number>(null);
  function commit(): Promise<boolean> {
    waitsSince.current = null;
    const saves = (queue.current ??= createLatestValueQueue((next) => latestRun.current(next)));
    saves.replace(value);
    return saves.flush().then(
      () => true,
      () => false,
    );
  }

  const canSave = isReady && !isSaving && connection !== null && attempt !== failed;
  const saveSoon = useEffectEvent(commit);
  useEffect(() => {
    if (!canSave) return void (waitsSince.current = null);
    waitsSince.current ??= performance.now();
    // Who types without a pause is saved all the same.
    const longest = waitsSince.current + LONGEST_WAIT_MS - performance.now();
    const timer = setTimeout(() => void saveSoon(), Math.min(delayMs, longest));
    return () => clearTimeout(timer);
  }, [canSave, attempt, delayMs]);
  return { commit, isSaving, hasFailed: failed === attempt };
}
