/**
 * So long a test waits for what has to happen. On a busy machine an agent needs a minute for what takes it seconds. A wait
 * ends when its condition holds, so patience costs only a test that fails.
 */
export const patienceMs = 120_000;
