/**
 * What is known of a long log's lines, kept for the next start, so that even the first page costs only what it shows.
 * It is a shortcut and never the truth: one that is missing, damaged or about another file is done without.
 */
import { readFile } from "node:fs/promises";
import { deserialize, serialize } from "node:v8";
import { atomicWriteFile } from "./durable-write";
import { createLineIndex, type LineIndex, type LineIndexState } from "./line-index";

interface KeptLineIndex {
  /** The index may lag behind the log. */
  load(identity: string): Promise<LineIndex | undefined>;
  /** Does nothing while catching up would cost next to nothing. */
  keep(identity: string, index: LineIndex): Promise<void>;
}

const WORTH_KEEPING_BYTES = 1024 * 1024;

export function openKeptLineIndex(path: string): KeptLineIndex {
  const keptSizes = new WeakMap<LineIndex, number>();
  return {
    async load(identity) {
      try {
        const kept = deserialize(await readFile(path)) as { identity: string; state: LineIndexState };
        if (kept.identity !== identity) return undefined;
        const index = createLineIndex(kept.state);
        keptSizes.set(index, index.size);
        return index;
      } catch {
        return undefined;
      }
    },
    async keep(identity, index) {
      if (index.size - (keptSizes.get(index) ?? 0) < WORTH_KEEPING_BYTES) return;
      keptSizes.set(index, index.size);
      await atomicWriteFile(path, serialize({ identity, state: index.state() })).catch(() => {});
    },
  };
}
