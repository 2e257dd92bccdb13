import { whenWaited } from "./when-waited";

/** The program says this when it has its question: until then only the machine was slow. */
export const BEGUN = "begun";
const LONGEST_START_MS = 30_000;

interface WorkerLimits {
  longestMs: number;
  /** What is said of work that takes longer. */
  tooLong: string;
  signal?: AbortSignal;
}

/** Asks a thread its only question, and ends it. Answers undefined when the question was called off. */
export async function askWorker<Answer>(
  worker: Worker,
  question: unknown,
  { longestMs, tooLong, signal }: WorkerLimits,
): Promise<Answer | undefined> {
  let endWait = () => {};
  try {
    return await new Promise((resolve, reject) => {
      const fail = (reason: string) => reject(new Error(reason));
      endWait = whenWaited(LONGEST_START_MS, () => fail("没有响应"));
      worker.onmessage = ({ data }: MessageEvent<Answer | typeof BEGUN>) => {
        if (data !== BEGUN) return resolve(data);
        endWait();
        endWait = whenWaited(longestMs, () => fail(tooLong));
      };
      worker.onerror = ({ message }) => fail(message || "没有响应");
      signal?.addEventListener("abort", () => resolve(undefined));
      worker.postMessage(question);
    });
  } finally {
    endWait();
    worker.terminate();
  }
}
