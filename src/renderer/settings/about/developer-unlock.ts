const CLICKS = 7;
const LONGEST_PAUSE_MS = 1_000;

export interface ClickCount {
  count: number;
  at: number;
  isEnough: boolean;
}

/** Clicks count as long as they follow each other quickly. */
export function countClick(before: ClickCount | undefined, at: number): ClickCount {
  const count = before && !before.isEnough && at - before.at <= LONGEST_PAUSE_MS ? before.count + 1 : 1;
  return { count, at, isEnough: count >= CLICKS };
}
