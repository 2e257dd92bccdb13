/**
 * Stack traces name our sources, not the bundle. Node.js can do that itself, but reads the map of a file as soon as that
 * loads, and every start would wait for it.
 */
import { readFileSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { fileURLToPath } from "node:url";

interface Places {
  sources: readonly string[];
  mappings: string;
  /** What is known where each line begins. */
  lines: readonly Reading[];
}

/** How far the mappings have been read. Each of their numbers counts on from the one before. */
interface Reading {
  at: number;
  source: number;
  line: number;
  column: number;
}

/** By file; undefined for one that has none. */
const maps = new Map<string, Places | undefined>();
/** By place in the bundle. Its lines are long, and each is read from its beginning. */
const found = new Map<string, string>();

export function nameSourcesInStacks(): void {
  Error.prepareStackTrace = (error, frames) =>
    [headOf(error), ...frames.map((frame) => `    at ${withSourcePlace(frame)}`)].join("\n");
}

function headOf(error: Error): string {
  try {
    return Error.prototype.toString.call(error);
  } catch {
    return "Error";
  }
}

function withSourcePlace(frame: NodeJS.CallSite): string {
  const told = String(frame);
  const address = frame.getFileName();
  const [line, column] = [frame.getLineNumber(), frame.getColumnNumber()];
  if (!address?.startsWith("file:") || !line || !column) return told;
  const place = `${address}:${line}:${column}`;
  if (!found.has(place)) found.set(place, sourceOf(fileURLToPath(address), line, column) ?? place);
  return told.replace(place, found.get(place)!);
}

function sourceOf(file: string, line: number, column: number): string | undefined {
  if (!maps.has(file)) maps.set(file, readMap(file));
  const map = maps.get(file);
  const begin = map?.lines[line - 1];
  const mapping = begin && readLine(map.mappings, { ...begin }, column - 1);
  return mapping && `${resolve(dirname(file), map.sources[mapping.source]!)}:${mapping.line + 1}:${mapping.column + 1}`;
}

/** Node.js has a class for this, which unpacks all of a map. For that of the host it needs half a second. */
function readMap(file: string): Places | undefined {
  try {
    const { sources, mappings } = JSON.parse(readFileSync(`${file}.map`, "utf8")) as Omit<Places, "lines">;
    const lines: Reading[] = [];
    const reading = { at: 0, source: 0, line: 0, column: 0 };
    while (reading.at < mappings.length) {
      lines.push({ ...reading });
      readLine(mappings, reading);
    }
    return { sources, mappings, lines };
  } catch {
    return undefined;
  }
}

const alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
/** By character code. */
const digits: number[] = [];
for (const [value, character] of Array.from(alphabet).entries()) digits[character.charCodeAt(0)] = value;

/** Reads on to the next line. Returns what the last mapping up to the column has told. */
function readLine(mappings: string, reading: Reading, column = -1): Omit<Reading, "at"> | undefined {
  let found: Omit<Reading, "at"> | undefined;
  let generated = 0;
  let [field, value, shift] = [0, 0, 0];
  for (;;) {
    const character = mappings.charCodeAt(reading.at++);
    const digit = digits[character];
    if (digit === undefined) {
      if (field > 1 && generated <= column) found = { ...reading };
      if (character !== COMMA) return found;
      field = 0;
      continue;
    }
    value |= (digit & 31) << shift;
    shift += 5;
    if (digit & 32) continue;
    const step = value & 1 ? -(value >> 1) : value >> 1;
    if (field === 0) generated += step;
    else if (field === 1) reading.source += step;
    else if (field === 2) reading.line += step;
    else if (field === 3) reading.column += step;
    [field, value, shift] = [field + 1, 0, 0];
  }
}

const COMMA = ",".charCodeAt(0);
