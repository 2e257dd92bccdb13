import type { FindOptions, TextPlace } from "@riziro/shared/text-search";
import { askWorker } from "../../../lib/ask-worker";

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
export async function findExpression(
  search: ExpressionSearch,
  signal: AbortSignal,
  longestMs = LONGEST_MS,
): Promise<readonly TextPlace[][] | undefined> {
  if (signal.aborted) return undefined;
  const worker = new Worker(new URL("./expression-worker.ts", import.meta.url), { type: "module" });
  return askWorker(worker, search, { longestMs, tooLong: "表达式太费时", signal });
}
