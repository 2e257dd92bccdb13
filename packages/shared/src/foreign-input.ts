/** For what comes from outside, where a field can hold anything. */

/** An object with named fields, as JSON from outside may hold one: neither null nor a list. */
export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** Blank when it is no text. */
export const asText = (value: unknown): string => (typeof value === "string" ? value : "");

/** Where some send an id, a code or an amount as a number, and others as a text. */
export const asTextOrNumber = (value: unknown): string => (typeof value === "number" ? String(value) : asText(value));

/** Of zod's, or like them. */
interface Schema<Value> {
  safeParse(given: unknown): { success: true; data: Value } | { success: false };
}

/** What the schema makes of it. Throws the refusal for what it does not take. */
export function readThrough<Value>(schema: Schema<Value>, given: unknown, refusal: string): Value {
  const reading = schema.safeParse(given);
  if (!reading.success) throw new Error(refusal);
  return reading.data;
}

/** Undefined when the text is no JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Beyond lie other units, such as microseconds, and no calendar shows them. */
const YEAR_10000 = Date.UTC(10_000, 0);

/** A moment in milliseconds that can be planned for. */
export const isTime = (value: unknown): value is number =>
  Number.isFinite(value) && (value as number) > 0 && (value as number) < YEAR_10000;

const MOST_CHARACTERS = 60;

/** What a stranger calls themselves, on one short line. Marks of direction would turn around the words beside it. */
export function foreignName(given: unknown): string {
  if (typeof given !== "string") return "";
  return given.replace(/\s+/g, " ").replace(/\p{C}/gu, "").trim().slice(0, MOST_CHARACTERS);
}
