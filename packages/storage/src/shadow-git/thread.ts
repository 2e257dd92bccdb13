/** A repository walks, reads and hashes without letting go, so the host has each in a thread of its own. */
import { Worker } from "node:worker_threads";
import type { ShadowGitRepository, ShadowRepositoryOptions } from "./repository";

type Operation = keyof ShadowGitRepository;
export type ThreadOrder = { id: number; operation: Operation; args: unknown[] };
/** The first answer, to no order, says that the repository is open. */
export type ThreadReport = { id: number; value: unknown } | { id: number; error: string } | { warning: string };
export type ThreadSetup = ShadowRepositoryOptions & { gitPath: string | undefined };

export interface ShadowThread {
  /** Calls are answered one at a time, but for looks at a file that is named: these are answered in between. */
  call<Name extends Operation>(
    operation: Name,
    ...args: Parameters<ShadowGitRepository[Name]>
  ): Promise<Awaited<ReturnType<ShadowGitRepository[Name]>>>;
  readonly hasEnded: boolean;
  end(): Promise<void>;
}

/** `program` is "thread-program.ts", built. Rejects when the repository cannot be opened. */
export async function startShadowThread(program: string, setup: ThreadSetup): Promise<ShadowThread> {
  const worker = new Worker(program, { workerData: setup, execArgv: [] });
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let orderCount = 0;
  let ended: Error | undefined;

  function answerTo(id: number): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>();
    waiting.set(id, answer);
    return answer.promise.finally(() => waiting.delete(id));
  }
  const fail = (error: Error) => {
    ended ??= error;
    for (const { reject } of waiting.values()) reject(ended);
  };
  worker.on("error", fail);
  worker.on("exit", () => fail(new Error("采集线程已结束")));
  worker.on("message", (report: ThreadReport) => {
    if ("warning" in report) console.warn(report.warning);
    else if ("error" in report) waiting.get(report.id)?.reject(new Error(report.error));
    else waiting.get(report.id)?.resolve(report.value);
  });
  await answerTo(0);

  return {
    call(operation, ...args) {
      if (ended) return Promise.reject(ended);
      const id = ++orderCount;
      worker.postMessage({ id, operation, args } satisfies ThreadOrder);
      return answerTo(id) as never;
    },
    get hasEnded() {
      return ended !== undefined;
    },
    end: async () => void (await worker.terminate()),
  };
}
