import { strFromU8, unzipSync } from "fflate";
import { isCalculated } from "@riziro/shared/workbooks";
import { hasOtherFormats } from "./drawn-formats";

/** Nobody waits longer for results, nor for those of a larger workbook. */
const longestMs = 10_000;
const largest = 32 * 1024 * 1024;

const STYLES = "xl/styles.xml";
const small = ["xl/workbook.xml", "docProps/app.xml", STYLES];

/** Whether a program has calculated all of it, and the library draws it as it is. Only small parts are unpacked for this. */
export function isReady(workbook: ArrayBuffer): boolean {
  const texts = new Map<string, string>();
  const filter = ({ name, originalSize }: { name: string; originalSize: number }) => {
    texts.set(name, "there");
    return small.includes(name) && originalSize < 4 * 1024 * 1024;
  };
  try {
    const parts = unzipSync(new Uint8Array(workbook), { filter });
    for (const [name, bytes] of Object.entries(parts)) texts.set(name, strFromU8(bytes));
  } catch {
    return true; // Whoever shows it says what is wrong.
  }
  return isCalculated((name) => texts.get(name) ?? "") && !hasOtherFormats(texts.get(STYLES) ?? "");
}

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
