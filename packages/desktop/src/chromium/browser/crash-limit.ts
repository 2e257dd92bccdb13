const mostCrashes = 3;
const forgetCrashMs = 10 * 60_000;

/** Counts a crash, and tells whether what crashed may begin again: not when it crashes time after time. */
type CrashLimit = () => boolean;

export function createCrashLimit(): CrashLimit {
  let crashes: number[] = [];
  return () => {
    crashes = [...crashes, performance.now()].filter((time) => time > performance.now() - forgetCrashMs);
    return crashes.length <= mostCrashes;
  };
}
