/*
 * Writes a tool call as its name and its inputs that are not empty, each value on one line and cut
 * when long.
 */
import { cutText } from "../shortened";

const MAX_VALUE_LENGTH = 80;

/** A tool call in one line: "Read file_path=a.txt". */
export function summarizeToolUse(name: string, input: unknown): string {
  if (typeof input !== "object" || input === null) return name;
  const pairs = Object.entries(input).flatMap(([key, value]) => (isEmpty(value) ? [] : [`${key}=${inOneLine(value)}`]));
  return [name, ...pairs].join(" ");
}

function isEmpty(value: unknown): boolean {
  if (value === null || value === undefined || value === "") return true;
  return typeof value === "object" && Object.keys(value).length === 0;
}

function inOneLine(value: unknown): string {
  const text = (typeof value === "string" ? value : JSON.stringify(value)).replace(/\s+/g, " ");
  // The dots count towards the limit: 100 letters become 77 and three dots, 80 in all.
  return text.length > MAX_VALUE_LENGTH ? `${cutText(text, MAX_VALUE_LENGTH - 3)}...` : text;
}
