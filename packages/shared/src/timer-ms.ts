/** A timer that is set to more ends at once. */
const LONGEST_MS = 2 ** 31 - 1;

/** For a timer whose length somebody else has chosen. */
export const timerMs = (ms: number): number => Math.min(ms, LONGEST_MS);
