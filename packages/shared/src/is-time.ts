/** Beyond lie other units, such as microseconds, and no calendar shows them. */
const YEAR_10000 = Date.UTC(10_000, 0);

/** A moment in milliseconds that can be planned for. */
export const isTime = (value: unknown): value is number =>
  Number.isFinite(value) && (value as number) > 0 && (value as number) < YEAR_10000;
