import { startThread } from "../work";
import type { ArchivedFile, PackedBatch } from "./small-files";

export interface PackingThreads {
  pack(files: readonly ArchivedFile[]): Promise<PackedBatch>;
  end(): void;
}

/** `program` is "packing-program.ts", built. A thread that fails lets each of its batches fail. */
export function startPackingThreads(program: string, count: number): PackingThreads {
  const threads = Array.from({ length: count }, () => startThread<readonly ArchivedFile[], PackedBatch>(program));
  let turn = 0;
  return {
    pack: (files) => threads[turn++ % count]!.ask(files),
    end: () => threads.forEach((thread) => thread.end()),
  };
}
