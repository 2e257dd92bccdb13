/** Nobody waits longer for results, nor for those of a larger workbook. */
const longestMs = 10_000;
const largest = 32 * 1024 * 1024;

/** The workbook with the results of its formulas, as far as they can be had. */
export function withResults(workbook: ArrayBuffer): Promise<ArrayBuffer> {
  if (workbook.byteLength > largest) return Promise.resolve(workbook);
  return new Promise((resolve) => {
    const worker = new Worker(new URL("./results-worker.ts", import.meta.url), { type: "module" });
    const end = (filled?: ArrayBuffer) => {
      clearTimeout(limit);
      worker.terminate();
      resolve(filled ?? workbook);
    };
    const limit = setTimeout(end, longestMs);
    worker.onmessage = ({ data }: MessageEvent<ArrayBuffer | undefined>) => end(data);
    worker.onerror = ({ message }) => {
      console.warn("[OfficePreview] 公式没有计算:", message);
      end();
    };
    worker.postMessage(workbook);
  });
}
