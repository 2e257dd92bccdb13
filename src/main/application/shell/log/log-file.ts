/**
 * What the host writes to its console stands in a file, where people look when something went wrong. The file is capped:
 * when it is full it becomes the previous one and a new one begins. The terminal shows the same to developers only.
 */
import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { join } from "node:path";
import { format } from "node:util";
import { redact } from "./redact";

const MAXIMUM_BYTES = 5 * 1024 * 1024;
const METHODS = ["debug", "log", "info", "warn", "error"] as const;

/** Returns the operation that ends the writing. */
export function startLogFile(
  directory: string,
  { showsInTerminal = true, maximumBytes = MAXIMUM_BYTES } = {},
): () => void {
  mkdirSync(directory, { recursive: true, mode: 0o700 });
  const path = join(directory, "riziro.log");
  let size = sizeOf(path);

  function write(level: string, values: unknown[]): void {
    const line = `${new Date().toISOString()} ${level} ${redact(format(...values))}\n`;
    const bytes = Buffer.byteLength(line);
    try {
      if (size + bytes > maximumBytes) {
        renameSync(path, join(directory, "riziro.previous.log"));
        size = 0;
      }
      appendFileSync(path, line, { mode: 0o600 });
      size += bytes;
    } catch {
      // A full disk must not end the program through its log.
    }
  }

  const originals = METHODS.map((method) => [method, console[method]] as const);
  for (const [method, original] of originals) {
    console[method] = (...values: unknown[]) => {
      if (showsInTerminal) original.apply(console, values);
      write(method, values);
    };
  }
  return () => {
    for (const [method, original] of originals) console[method] = original;
  };
}

/** The few words that are meant for the person who started Riziro in a terminal. */
export function tellTerminal(text: string): void {
  process.stdout.write(`${text}\n`);
}

function sizeOf(path: string): number {
  try {
    return statSync(path).size;
  } catch {
    return 0;
  }
}
