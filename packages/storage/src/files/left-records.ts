import { readFileSync } from "node:fs";
import { isRecord } from "@riziro/shared";

/**
 * What the files of a list still hold whole when the list itself cannot be read: cut off in the middle, overwritten in a
 * part, or with one record that is none. By id; of two versions of one record, that of the later path.
 */
export function leftRecords<Listed extends { id: string }>(
  paths: readonly string[],
  isOne: (value: object) => value is Listed,
): Map<string, Listed> {
  const records = new Map<string, Listed>();
  for (const path of paths) {
    for (const record of recordsIn(textAt(path), isOne)) records.set(record.id, record);
  }
  return records;
}

function textAt(path: string): string {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return "";
  }
}

/** The outermost objects that are such records. */
function recordsIn<Listed extends object>(text: string, isOne: (value: object) => value is Listed): Listed[] {
  const found: { start: number; record: Listed }[] = [];
  const begun: number[] = [];
  // No text in JSON reaches over the end of a line: whatever is torn ends there.
  for (const { 0: sign, index } of text.matchAll(/"(?:[^"\\\n]|\\.)*"|[{}]/g)) {
    if (sign === "{") begun.push(index);
    if (sign !== "}") continue;
    const start = begun.pop();
    const record = start === undefined ? undefined : parsed(text.slice(start, index + 1));
    if (start === undefined || !isRecord(record) || !isOne(record)) continue;
    while (found.length > 0 && found.at(-1)!.start > start) found.pop();
    found.push({ start, record });
  }
  return found.map(({ record }) => record);
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
