import { Worker } from "node:worker_threads";
import type { ArchivedFile, PackedBatch } from "./small-files";

export interface PackingThreads {
  pack(files: readonly ArchivedFile[]): Promise<PackedBatch>;
  end(): void;
}

/** `program` is "packing-program.ts", built. A thread that fails lets each of its batches fail. */
export function startPackingThreads(program: string, count: number): PackingThreads {
  const threads = Array.from({ length: count }, () => {
    const worker = new Worker(program, { execArgv: [] });
    const waiting: PromiseWithResolvers<PackedBatch>[] = [];
    let ended: Error | undefined;
    const fail = (error: Error) => {
      ended ??= error;
      for (const { reject } of waiting.splice(0)) reject(ended);
    };
    worker.on("error", fail);
    worker.on("exit", () => fail(new Error("打包线程已结束")));
    // It answers in order.
    worker.on("message", (batch: PackedBatch) => waiting.shift()?.resolve(batch));
    return {
      worker,
      pack(files: readonly ArchivedFile[]): Promise<PackedBatch> {
        if (ended) return Promise.reject(ended);
        const answer = Promise.withResolvers<PackedBatch>();
        waiting.push(answer);
        worker.postMessage(files);
        return answer.promise;
      },
    };
  });
  let turn = 0;
  return {
    pack: (files) => threads[turn++ % count]!.pack(files),
    end: () => threads.forEach(({ worker }) => void worker.terminate()),
  };
}
