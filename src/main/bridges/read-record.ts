/** What platforms send, read without trust. */
import { asText, isRecord, parseJson } from "@riziro/shared";

/** What came as text, when it is a record. */
export function readRecord(text: unknown): Record<string, unknown> | undefined {
  const value = typeof text === "string" ? parseJson(text) : text;
  return isRecord(value) ? value : undefined;
}

/** The text of a field of what may be no record. Blank when something else stands there. */
export const textIn = (record: unknown, name: string): string => (isRecord(record) ? asText(record[name]) : "");
