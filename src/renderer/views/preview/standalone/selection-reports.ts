import { selectionReportAddress } from "@riziro/shared/preview";

export const SELECTION_REPORT_DEBOUNCE_MS = 180;

/**
 * Tells whoever holds this page what the reader has selected, so that it can be quoted. The page has no line to the
 * host; it opens an address that says it, and the browser around it keeps that from becoming a window.
 */
export function reportSelections(toolbar: HTMLElement): () => void {
  let reported = "";
  let timer: ReturnType<typeof setTimeout> | undefined;

  function report(): void {
    const selection = getSelection();
    const text = selection?.toString().trim() ?? "";
    const isOfToolbar = [selection?.anchorNode, selection?.focusNode].every((node) => toolbar.contains(node ?? null));
    if (text === reported || (text && isOfToolbar)) return;
    reported = text;
    open(selectionReportAddress(text), "_blank");
  }
  function wait(): void {
    clearTimeout(timer);
    timer = setTimeout(report, SELECTION_REPORT_DEBOUNCE_MS);
  }

  const end = new AbortController();
  document.addEventListener("selectionchange", wait, { signal: end.signal });
  const stop = () => {
    end.abort();
    clearTimeout(timer);
  };
  addEventListener("pagehide", stop, { once: true, signal: end.signal });
  return stop;
}
