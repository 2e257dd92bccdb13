/** Every page and the host have it. */
declare const performance: { now(): number };

/**
 * Starts a watch, which tells the milliseconds since. Clocks are set back, and it goes on all the same; while a machine
 * sleeps only its clock goes on.
 */
export function startWatch(): () => number {
  const [time, steady] = [Date.now(), performance.now()];
  return () => Math.max(Date.now() - time, performance.now() - steady);
}
