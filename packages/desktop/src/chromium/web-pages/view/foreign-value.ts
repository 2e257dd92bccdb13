/** What a page says can be anything. */
export const readNumber = (value: unknown): number => (typeof value === "number" && isFinite(value) ? value : 0);

export const readText = (value: unknown, longest: number): string =>
  typeof value === "string" ? value.slice(0, longest) : "";
