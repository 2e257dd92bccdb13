/**
 * Stack traces name our sources, not the bundle. Node.js can do that itself, but reads the map of a file as soon as that
 * loads, and every start would wait for it.
 */
import { readFileSync } from "node:fs";
import { SourceMap, type SourceMapPayload } from "node:module";
import { dirname, resolve } from "node:path";
import { fileURLToPath } from "node:url";

/** By file; undefined for one that has none. */
const maps = new Map<string, SourceMap | undefined>();

export function nameSourcesInStacks(): void {
  Error.prepareStackTrace = (error, frames) =>
    [headOf(error), ...frames.map((frame) => `    at ${placeOf(frame)}`)].join("\n");
}

function headOf(error: Error): string {
  try {
    return Error.prototype.toString.call(error);
  } catch {
    return "Error";
  }
}

function placeOf(frame: NodeJS.CallSite): string {
  const told = String(frame);
  const address = frame.getFileName();
  const [line, column] = [frame.getLineNumber(), frame.getColumnNumber()];
  if (!address?.startsWith("file:") || !line || !column) return told;
  const file = fileURLToPath(address);
  if (!maps.has(file)) maps.set(file, readMap(file));
  const found = maps.get(file)?.findEntry(line - 1, column - 1);
  if (!found || !("originalSource" in found)) return told;
  const source = resolve(dirname(file), found.originalSource);
  return told.replace(
    `${address}:${line}:${column}`,
    `${source}:${found.originalLine + 1}:${found.originalColumn + 1}`,
  );
}

function readMap(file: string): SourceMap | undefined {
  try {
    return new SourceMap(JSON.parse(readFileSync(`${file}.map`, "utf8")) as SourceMapPayload);
  } catch {
    return undefined;
  }
}
