/** Of what comes from outside, where a field can hold anything: blank when it is no text. */
export const asText = (value: unknown): string => (typeof value === "string" ? value : "");
