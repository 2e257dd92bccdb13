/** Where an agent waits for the page on which the person sees a deck. */
import type {
  FilePreviewInspectionRequest,
  FilePreviewInspectionResult,
  FormalPreviewReceipt,
  PreviewEvent,
  PreviewRequest,
} from "@riziro/shared/messages";

/**
 * What ties an answer to its question. The request id finds the wait; the other three must then
 * equal what was asked.
 */
type Identity = Pick<PreviewRequest, "requestId" | "sessionId" | "filePath" | "revision">;
type Inspected = Extract<FilePreviewInspectionResult, { images: unknown }>;

/**
 * A receipt that has passed its check: both numbers are whole, and 1 <= currentSlide <=
 * slideCount.
 */
interface ReadyReceipt extends FormalPreviewReceipt {
  slideCount: number;
  currentSlide: number;
}

export type ViewerPort = ReturnType<typeof createViewerPort>;

const LIMIT_MS = 20_000;

/**
 * Openings and inspections wait in separate tables, so a report of one kind cannot settle a wait
 * of the other. `emit` only carries the question; the answer has to come back through the matching
 * report function, or the wait ends at its limit.
 */
export function createViewerPort(emit: (sessionId: string, event: PreviewEvent) => void, limitMs = LIMIT_MS) {
  const openings = createWaits<FormalPreviewReceipt, ReadyReceipt>("正式 PPTX 预览加载超时", checkedReceipt, limitMs);
  const inspections = createWaits<FilePreviewInspectionResult, Inspected>(
    "正式 PPTX 预览观察超时",
    checkedInspection,
    limitMs,
  );

  return {
    /** Resolves when the page shows this very revision. */
    open: (request: PreviewRequest) => openings.wait(request, () => emit(request.sessionId, request)),
    // An inspection is wrapped in an event, while an opening request already is one.
    inspect: (request: FilePreviewInspectionRequest) =>
      inspections.wait(request, () => emit(request.sessionId, { type: "preview_inspection_requested", request })),
    // Each report answers false when nobody waits for it any more.
    reportReady: openings.report,
    reportInspection: inspections.report,
    // Rejects what is waiting at this moment. Nothing is marked as closed, so a later request
    // waits as usual.
    dispose() {
      openings.dispose();
      inspections.dispose();
    },
  };
}

interface Waiting<Result> {
  request: Identity;
  timer: NodeJS.Timeout;
  resolve(result: Result): void;
  reject(error: Error): void;
}

/**
 * Makes a promise out of a question and an answer that arrive by different calls. A wait ends by a
 * report, its limit, a failed `ask` or `dispose`; all of these go through `take`, so the first one
 * wins and the others find nothing. Each wait needs its own request id, as the map has one place
 * for each.
 */
function createWaits<Answer extends Identity, Result>(
  lateMessage: string,
  /** Throws what the agent is to be told of a useless answer. */
  checked: (answer: Answer) => Result,
  limitMs: number,
) {
  const waiting = new Map<string, Waiting<Result>>();

  // Hands a wait over to whoever will settle it, and stops its timer. An unknown id changes
  // nothing and gives undefined.
  function take(requestId: string): Waiting<Result> | undefined {
    const one = waiting.get(requestId);
    clearTimeout(one?.timer);
    waiting.delete(requestId);
    return one;
  }

  return {
    wait: (request: Identity, ask: () => void) =>
      new Promise<Result>((resolve, reject) => {
        const { requestId } = request;
        const timer = setTimeout(() => take(requestId)?.reject(new Error(lateMessage)), limitMs);
        // Stored before asking, because an answer may come while `ask` is still running, and the
        // catch below needs to find the entry as well.
        waiting.set(requestId, { request, timer, resolve, reject });
        try {
          ask();
        } catch (error) {
          // With the question unsent no answer can be expected, so the caller is told now and not
          // at the limit.
          take(requestId)?.reject(error instanceof Error ? error : new Error(String(error)));
        }
      }),

    // True means that somebody was waiting, not that the answer was good: a useless one rejects
    // the waiter and still gives true.
    report(answer: Answer): boolean {
      const one = take(answer.requestId);
      if (!one) return false;
      try {
        // Identity comes before content, so an error reported for another file is told as a
        // mismatch and not as this file's error.
        checkIdentity(one.request, answer);
        one.resolve(checked(answer));
      } catch (error) {
        one.reject(error as Error);
      }
      return true;
    },

    dispose() {
      // The keys are copied first, as `take` deletes from the map while the loop runs.
      for (const requestId of [...waiting.keys()]) take(requestId)?.reject(new Error("正式 PPTX 预览会话已关闭"));
    },
  };
}

function checkIdentity(asked: Identity, answer: Identity): void {
  if (answer.sessionId !== asked.sessionId || answer.filePath !== asked.filePath) {
    throw new Error("正式 PPTX 预览回执与当前会话或文件不匹配");
  }
  if (answer.revision !== asked.revision) throw new Error("正式 PPTX 预览已过期：viewer revision 与磁盘文件不一致");
}

/**
 * `Number.isInteger` turns away undefined, strings, NaN and Infinity, so `most` can be Infinity
 * where there is no upper end.
 */
const isNumberIn = (value: unknown, most: number): value is number =>
  Number.isInteger(value) && (value as number) >= 1 && (value as number) <= most;

function checkedReceipt(receipt: FormalPreviewReceipt): ReadyReceipt {
  const { status, error, slideCount, currentSlide } = receipt;
  if (status === "error") throw new Error(error || "正式 PPTX 预览加载失败");
  if (!isNumberIn(slideCount, Infinity)) throw new Error("正式 PPTX viewer ready 回执缺少有效页数");
  // Checked after the count, which is its upper end: slide 4 of 3 is refused.
  if (!isNumberIn(currentSlide, slideCount)) throw new Error("正式 PPTX viewer ready 回执页码无效");
  return { ...receipt, slideCount, currentSlide };
}

function checkedInspection(result: FilePreviewInspectionResult): Inspected {
  // Even an empty error text counts as a failure here, unlike in a receipt, where the status
  // decides.
  if (result.error !== undefined) throw new Error(result.error);
  const { slideCount, images } = result;
  if (!isNumberIn(slideCount, Infinity) || !Array.isArray(images) || images.length === 0) {
    throw new Error("正式 PPTX 预览观察没有返回有效页图");
  }
  // One bad picture refuses the whole answer, so the agent never gets a part of it as if it were
  // complete.
  if (images.some(({ page, data }) => !isNumberIn(page, slideCount) || !data)) {
    throw new Error("正式 PPTX 预览观察返回了无效页码或空图像");
  }
  return result;
}
