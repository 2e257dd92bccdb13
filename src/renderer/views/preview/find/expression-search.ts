import type { FindOptions, TextPlace } from "@riziro/shared/text-search";

export interface ExpressionSearch {
  query: string;
  options: FindOptions;
  texts: readonly string[];
}

const LONGEST_MS = 5_000;

/**
 * Some expressions need years for a single line, and only a thread can be ended then. Answers the places in each text, or
 * undefined when the search was called off.
 */
export function findExpression(
  search: ExpressionSearch,
  signal: AbortSignal,
  longestMs = LONGEST_MS,
): Promise<readonly TextPlace[][] | undefined> {
  if (signal.aborted) return Promise.resolve(undefined);
  const worker = new Worker(new URL("./expression-worker.ts", import.meta.url), { type: "module" });
  let limit = 0;
  const answer = new Promise<readonly TextPlace[][] | undefined>((resolve, reject) => {
    limit = window.setTimeout(() => reject(new Error("表达式太费时")), longestMs);
    signal.addEventListener("abort", () => resolve(undefined));
    worker.onmessage = ({ data }: MessageEvent<readonly TextPlace[][]>) => resolve(data);
    worker.onerror = ({ message }) => reject(new Error(message || "查找失败"));
    worker.postMessage(search);
  });
  return answer.finally(() => {
    clearTimeout(limit);
    worker.terminate();
  });
}
