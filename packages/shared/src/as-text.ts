/** Of what comes from outside, where a field can hold anything: blank when it is no text. */
export const asText = (value: unknown): string => (typeof value === "string" ? value : "");

/** Where some send an id, a code or an amount as a number, and others as a text. */
export const asTextOrNumber = (value: unknown): string => (typeof value === "number" ? String(value) : asText(value));
