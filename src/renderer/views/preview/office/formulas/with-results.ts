import { strFromU8, unzipSync } from "fflate";
import { isCalculated } from "@riziro/shared/workbooks";
import { askWorker } from "../../../../lib/ask-worker";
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
export async function withResults(workbook: ArrayBuffer): Promise<ArrayBuffer> {
  if (workbook.byteLength > largest) return workbook;
  const worker = new Worker(new URL("./results-worker.ts", import.meta.url), { type: "module" });
  try {
    return (await askWorker<ArrayBuffer>(worker, workbook, { longestMs, tooLong: "公式太费时" })) ?? workbook;
  } catch (error) {
    console.warn("[OfficePreview] 公式没有计算:", error);
    return workbook;
  }
}
