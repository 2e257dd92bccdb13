/**
 * What the host writes to its console stands in a file, where people look when something went wrong. The file is capped:
 * when it is full it becomes the previous one and a new one begins. The terminal shows the same to developers only.
 */
import { appendFileSync, mkdirSync, renameSync, statSync, truncateSync } from "node:fs";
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

  /** Windows renames nothing that somebody reads. The next line tries again, and only a file that long ends with its lines. */
  function makeRoom(): void {
    try {
      renameSync(path, join(directory, "riziro.previous.log"));
    } catch {
      if (size < 2 * maximumBytes) return;
      truncateSync(path);
    }
    size = 0;
  }

  function write(level: string, values: unknown[]): void {
    const line = `${new Date().toISOString()} ${level} ${redact(format(...values))}\n`;
    const bytes = Buffer.byteLength(line);
    try {
      if (size + bytes > maximumBytes) makeRoom();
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
