import { isRecord } from "@riziro/shared";

/** What came from a platform as text, when it is a record. */
export function readRecord(text: unknown): Record<string, unknown> | undefined {
  try {
    const value: unknown = typeof text === "string" ? JSON.parse(text) : text;
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Blank when something else stands there. */
export const asText = (value: unknown): string => (typeof value === "string" ? value : "");
