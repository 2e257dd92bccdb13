/*
 * Shows output cut to a number of lines, with buttons for more, all or fewer. That number is the
 * only state; `collapseOutput` derives the text, the total and whether anything is cut from it on
 * each render.
 */
import { useState } from "react";
import { Button } from "../../ui/button";
import { collapseOutput, previewLines } from "./collapse-output";

/**
 * Of 100 lines, 15 show at first and 65 after one step. As 65 + 50 goes past 100, the step button
 * then disappears and only showing all or collapsing is left.
 */
const step = 50;

/** Output of a program or tool: its first lines, and more when the reader asks. */
export function OutputCollapse({ children, isError = false }: { children: string; isError?: boolean }) {
  // `Infinity` means all lines: `slice` then takes the whole array, and nothing counts as cut.
  const [shownLines, setShownLines] = useState(previewLines);
  const { text, isCut, total } = collapseOutput(children, shownLines);
  return (
    <>
      <pre
        className={`font-mono text-caption wrap-anywhere whitespace-pre-wrap select-text ${isError ? "text-danger" : ""}`}
      >
        {text}
      </pre>
      {(isCut || shownLines > previewLines) && (
        <div className="-mx-2 mt-1 flex flex-wrap gap-1 text-muted-foreground">
          {isCut && total > shownLines + step && (
            <Button size="small" kind="quiet" onClick={() => setShownLines(shownLines + step)}>
              再显示 {step} 行
            </Button>
          )}
          {isCut && (
            <Button size="small" kind="quiet" onClick={() => setShownLines(Infinity)}>
              全部展开
            </Button>
          )}
          {shownLines > previewLines && (
            <Button size="small" kind="quiet" onClick={() => setShownLines(previewLines)}>
              收起
            </Button>
          )}
        </div>
      )}
    </>
  );
}
