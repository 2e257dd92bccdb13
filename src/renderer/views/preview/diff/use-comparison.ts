import type { FileDiffMetadata } from "@pierre/diffs";
import { useEffect, useState } from "react";
import type { Comparison } from "./compare-worker";

interface Result {
  fileDiff: FileDiffMetadata;
  /** Counts the results, as the view wants to be told of a change. */
  version: number;
}

/** Undefined until the texts have been compared. The former result stays while newer texts are. */
export function useComparison(name: string, oldContent: string, newContent: string) {
  const [result, setResult] = useState<Result>();
  const [failure, setFailure] = useState<string>();
  useEffect(() => {
    const worker = new Worker(new URL("./compare-worker.ts", import.meta.url), { type: "module" });
    worker.onmessage = ({ data: fileDiff }: MessageEvent<FileDiffMetadata>) => {
      setFailure(undefined);
      setResult((before) => ({ fileDiff, version: (before?.version ?? 0) + 1 }));
      worker.terminate();
    };
    worker.onerror = ({ message }) => setFailure(message || "没能比较这个文件");
    worker.postMessage({ name, oldContent, newContent } satisfies Comparison);
    return () => worker.terminate();
  }, [name, oldContent, newContent]);
  return { result, failure };
}
