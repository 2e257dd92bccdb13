import { open } from "node:fs/promises";
import { BATCH_BYTES, linesIn } from "./line-batches";
import { readBytes } from "./read-bytes";

const FIRST_BYTES = BATCH_BYTES / 4;

/** The lines of a file from its end, the newest first: who looks for something recent need not read what lies before it. */
export async function* readLatestLines(path: string): AsyncGenerator<string> {
  const file = await open(path);
  try {
    let end = (await file.stat()).size;
    for (let wanted = FIRST_BYTES; end > 0; wanted *= 2) {
      const from = Math.max(0, end - wanted);
      const bytes = await readBytes(file, from, end);
      // The first line may have begun before.
      const begin = from === 0 ? 0 : bytes.indexOf("\n") + 1;
      if (from > 0 && (begin === 0 || begin === bytes.length)) continue;
      for (const line of linesIn(bytes.subarray(begin), from + begin).toReversed()) yield line.bytes.toString("utf8");
      end = from + begin;
      wanted = Math.min(wanted, BATCH_BYTES);
    }
  } finally {
    await file.close();
  }
}
