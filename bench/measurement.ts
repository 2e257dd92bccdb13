/** One thing that must stay fast. `npm run bench` compares it with the bare thing under it, because machines differ. */
export interface Measurement {
  title: string;
  /** What the same work costs without us. */
  bare: string;
  /** Times in milliseconds, several of each, taken in turn where one could disturb the other. */
  run(): Promise<{ ours: number[]; bare: number[] }>;
  aim: { atMostTimesBare: number } | { atMostMs: number };
}

export function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}
