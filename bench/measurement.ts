/** One thing that must stay fast. `npm run bench` compares it with the bare thing under it, because machines differ. */
export interface Measurement {
  title: string;
  /** What the same work costs without us. */
  bare: string;
  /** Times in milliseconds, several of each, taken in turn where one could disturb the other. */
  run(): Promise<Times>;
  /** Where the figures are no times. */
  unit?: "MB";
  aim: { atMostTimesBare: number } | { atMostMs: number };
}

export interface Times {
  ours: number[];
  bare: number[];
}

/** Of each side the time that this share of its times does not exceed. */
export function slowest(share: number, { ours, bare }: Times): Times {
  const limitOf = (times: number[]) => times.toSorted((a, b) => a - b)[Math.ceil(times.length * share) - 1]!;
  return { ours: [limitOf(ours)], bare: [limitOf(bare)] };
}

/** For a recording from which several measurements are read. */
export function once<Recording>(record: () => Promise<Recording>): () => Promise<Recording> {
  let recorded: Promise<Recording> | undefined;
  return () => (recorded ??= record());
}

export function median(values: readonly number[]): number {
  const sorted = [...values].sort((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}
