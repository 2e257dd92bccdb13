/*
 * Plays a series of selections against fake timers and collects what each opened address says.
 * `window.open` is replaced, so no window appears and the address can be read back into its text.
 */
import { selectionOfReport } from "@riziro/shared/preview";
import { afterEach, expect, test, vi } from "vitest";
import { reportSelections, SELECTION_REPORT_DEBOUNCE_MS } from "./selection-reports";

afterEach(() => vi.useRealTimers());

test("each new selection is reported once, its end too, and none of the toolbar's", () => {
  vi.useFakeTimers();
  document.body.innerHTML = "<header>第 3 页</header><p> 甲 & 乙 </p>";
  const [toolbar, text] = [document.querySelector("header")!, document.querySelector("p")!];
  const reports: (string | undefined)[] = [];
  vi.spyOn(window, "open").mockImplementation((address) => {
    reports.push(selectionOfReport(String(address)));
    return null;
  });
  const stop = reportSelections(toolbar);
  function select(part: Node | null): void {
    getSelection()!.removeAllRanges();
    if (part) getSelection()!.selectAllChildren(part);
    document.dispatchEvent(new Event("selectionchange"));
    // At 179 ms the first wait has not run out, and the second event starts it anew. Both events
    // together can therefore give only one report.
    vi.advanceTimersByTime(SELECTION_REPORT_DEBOUNCE_MS - 1);
    document.dispatchEvent(new Event("selectionchange"));
    vi.advanceTimersByTime(SELECTION_REPORT_DEBOUNCE_MS);
  }
  // The first `text` is reported, its repeat and the toolbar are not. The first `null` reports the
  // empty text, the second adds nothing, and the last `text` counts as new again.
  for (const part of [text, text, toolbar, null, null, text]) select(part);
  expect(reports).toEqual(["甲 & 乙", "", "甲 & 乙"]);
  stop();
  // This would report an end of the selection, had `stop` not removed the listener.
  select(null);
  expect(reports).toHaveLength(3);
});
