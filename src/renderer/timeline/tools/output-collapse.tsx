import { useMemo, useState, type ReactNode } from "react";
import { Button } from "../../ui/button";
import { computeCollapsedOutput } from "./collapse-output";

interface OutputCollapseProps {
  content: string;
  /** In characters. */
  threshold?: number;
  previewLines?: number;
  foldByLines?: boolean;
  /** So many more lines can be asked for at a time. */
  revealStep?: number;
  /** The end is what matters, so the controls stand above it. */
  showsEnd?: boolean;
  renderContent(text: string): ReactNode;
}

/** Output of a program or tool: its beginning or its end, and more when the reader asks. */
export function OutputCollapse(props: OutputCollapseProps) {
  const { content, threshold = 3_000, previewLines = 15, foldByLines = true, revealStep = 0, showsEnd } = props;
  const [revealedLines, setRevealedLines] = useState(previewLines);
  const { text, collapsed, truncated, count } = useMemo(
    () => computeCollapsedOutput(content, { maxChars: threshold, previewLines, foldByLines, revealedLines, showsEnd }),
    [content, threshold, previewLines, foldByLines, revealedLines, showsEnd],
  );
  const { shown, total, unit } = count;
  const canStep = revealStep > 0 && unit === "行" && total - shown > revealStep;
  const fold = () => setRevealedLines(previewLines);

  return (
    <div className={`flex ${showsEnd ? "flex-col-reverse" : "flex-col"}`}>
      {props.renderContent(text)}
      {collapsed && (
        <div className="-mx-2 my-1 flex flex-wrap items-center gap-x-1 text-caption text-muted-foreground tabular-nums">
          {canStep && (
            <Button size="small" kind="quiet" onClick={() => setRevealedLines(revealedLines + revealStep)}>
              再显示 {revealStep} 行
            </Button>
          )}
          {/* One button for both, so that the focus stays on it. */}
          <Button size="small" kind="quiet" onClick={truncated ? () => setRevealedLines(Infinity) : fold}>
            {truncated ? `全部展开 (还剩 ${(total - shown).toLocaleString()} ${unit})` : "收起"}
          </Button>
          {truncated && revealedLines > previewLines && (
            <Button size="small" kind="quiet" onClick={fold}>
              收起
            </Button>
          )}
          {truncated && (
            <span className="ml-auto px-2">
              已显示 {shown.toLocaleString()} / {total.toLocaleString()} {unit}
            </span>
          )}
        </div>
      )}
    </div>
  );
}
