import { OperationAbortedError } from "../page/limits";
import type { LivePage } from "../page/live-page";
import { kindOfTarget } from "./click";
import { readElements } from "./observe";
import type { ElementRef } from "./references";

/**
 * Many pages draw themselves anew while an agent thinks, and what it has seen is then replaced by something that looks
 * the same. That is found again when there is only one, but for what cannot be undone: its name may stand for another
 * thing by now.
 */
export async function presentElement(seen: ElementRef, page: LivePage, signal: AbortSignal): Promise<ElementRef> {
  const { frame, backendNodeId, role, name, label } = seen;
  const isThere = page
    .visitElement(frame, signal)(backendNodeId, "isThere")
    .catch((error: unknown) => {
      if (error instanceof OperationAbortedError) throw error;
      return false;
    });
  if (await isThere) return seen;
  const isSafe = seen.editable || kindOfTarget(seen) !== "non-retryable";
  const alike = (isSafe ? await readElements(page, signal) : []).filter(
    (one) => one.role === role && one.name === name && one.frame.frameId === frame.frameId,
  );
  if (alike.length === 1) return { ...seen, ...alike[0] };
  throw new Error(`页面已重新绘制，找不到原来的${label}。请重新调用 BrowserObserve。`);
}
