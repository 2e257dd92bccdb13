/** A function whose text runs elsewhere: in a page's frame, or as the program of another process. */
export type Standalone<Run> = Run & { readonly [isStandalone]: true };
declare const isStandalone: unique symbol;

/** The code rules see to it that what stands in here names nothing outside itself: it would not be there. */
export const standalone = <Run extends (...given: never[]) => unknown>(run: Run): Standalone<Run> =>
  run as Standalone<Run>;

export const textOf = (run: Standalone<unknown>): string => `(${String(run)})`;
