/** A copy in which every path into one folder leads into another. */
export function withPathsMoved<Value>(value: Value, from: string, to: string): Value {
  if (typeof value === "string") return value.replaceAll(from, () => to) as Value;
  if (Array.isArray(value)) return value.map((one: unknown) => withPathsMoved(one, from, to)) as Value;
  if (typeof value !== "object" || value === null) return value;
  // The provider has signed these words, and refuses them when they are changed.
  if ((value as { type?: unknown }).type === "thinking") return value;
  const entries = Object.entries(value).map(([key, one]) => [key, withPathsMoved(one, from, to) as unknown]);
  return Object.fromEntries(entries) as Value;
}
