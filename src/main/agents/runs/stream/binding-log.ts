/** Which window got which session's stream, and who asked for that: the trace of a turn that showed up nowhere. */
import { appendFile, mkdir, rename, stat } from "node:fs/promises";
import { dirname } from "node:path";

export type BindingEntry = { sessionId: string; to: string } & ({ kind: "bind" } | { kind: "rebind"; from: string });

const MAXIMUM_FAILURES = 3;

/** What it returns never fails, and resolves when the entry is written. */
export function createStreamBindingLog(path: string, maxBytes = 1_000_000): (entry: BindingEntry) => Promise<void> {
  let size: number | undefined;
  let failures = 0;
  let written = Promise.resolve();

  async function write(line: Buffer): Promise<void> {
    if (failures >= MAXIMUM_FAILURES || line.length > maxBytes) return;
    try {
      if (size === undefined) {
        await mkdir(dirname(path), { recursive: true });
        size = (await stat(path).catch(() => undefined))?.size ?? 0;
      }
      if (size + line.length > maxBytes) {
        await rename(path, `${path}.1`);
        size = 0;
      }
      await appendFile(path, line);
      size += line.length;
      failures = 0;
    } catch {
      size = undefined;
      failures++;
    }
  }

  return (entry) => {
    const stack = (new Error().stack ?? "").split("\n").slice(1, 8).join(" | ");
    const line = Buffer.from(`${JSON.stringify({ ...entry, at: Date.now(), stack })}\n`);
    return (written = written.then(() => write(line)));
  };
}
