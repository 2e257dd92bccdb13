/**
 * The same text for the same value: keys are sorted, absent members left out. What JSON would change or lose on the
 * way is refused, so that two records with equal texts are equal.
 */
export function canonicalJson(value: unknown): string {
  if (value === null || typeof value === "string" || typeof value === "boolean") return JSON.stringify(value);
  if (typeof value === "number" && Number.isFinite(value)) return JSON.stringify(value);
  // Not `map`, which passes over the gaps of a list.
  if (Array.isArray(value)) return `[${Array.from(value, canonicalJson).join(",")}]`;
  if (isPlainObject(value)) {
    const members = Object.keys(value)
      .filter((key) => value[key] !== undefined)
      .sort()
      .map((key) => `${JSON.stringify(allowedKey(key))}:${canonicalJson(value[key])}`);
    return `{${members.join(",")}}`;
  }
  throw new Error(refusal);
}

const refusal = "Chat规范字段无效";

function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

function allowedKey(key: string): string {
  if (["__proto__", "constructor", "prototype"].includes(key)) throw new Error(refusal);
  return key;
}
