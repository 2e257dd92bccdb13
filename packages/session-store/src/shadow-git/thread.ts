/** A repository walks, reads and hashes without letting go, so the host has each in a thread of its own. */
import { Worker } from "node:worker_threads";
import type { ShadowGitRepository, ShadowRepositoryOptions } from "./repository";

export type Operation = keyof ShadowGitRepository;
export type ThreadOrder = { operation: Operation; args: unknown[] };
export type ThreadReport = { value: unknown } | { error: string } | { warning: string };
export type ThreadSetup = ShadowRepositoryOptions & { gitPath: string };

export interface ShadowThread {
  /** One at a time. */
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
  // The one call still without an answer. Reports carry no id, so a second call made before the
  // first is answered would take this place and receive the first one's result.
  let waiting: PromiseWithResolvers<unknown> | undefined;
  let ended: Error | undefined;

  const answer = () => (waiting = Promise.withResolvers()).promise;
  // The first cause stays: an "exit" that follows an "error" finds `ended` set and cannot replace
  // it. Rejecting a promise that is already settled does nothing.
  const fail = (error: Error) => waiting?.reject((ended ??= error));
  worker.on("error", fail);
  worker.on("exit", () => fail(new Error("采集线程已结束")));
  worker.on("message", (report: ThreadReport) => {
    if ("warning" in report) console.warn(report.warning);
    else if ("error" in report) waiting?.reject(new Error(report.error));
    else waiting?.resolve(report.value);
  });
  // This takes the thread's first report, which only says that the repository is open. If opening
  // fails, the thread's error rejects here.
  await answer();

  return {
    call(operation, ...args) {
      // A thread that has ended sends no more reports, so a call would otherwise wait for ever.
      if (ended) return Promise.reject(ended);
      worker.postMessage({ operation, args } satisfies ThreadOrder);
      return answer() as never;
    },
    get hasEnded() {
      return ended !== undefined;
    },
    end: async () => void (await worker.terminate()),
  };
}
