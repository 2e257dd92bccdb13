interface CollapseRule {
  maxChars: number;
  previewLines: number;
  /** Otherwise only the length of the text counts. */
  foldByLines: boolean;
  revealedLines: number;
  /** What is folded away is the beginning. */
  showsEnd?: boolean;
}

interface CollapsedOutput {
  text: string;
  /** It is long enough to be folded, whether it is folded now or not. */
  collapsed: boolean;
  truncated: boolean;
  hasMoreLines: boolean;
  /** How much is shown of how much: in lines, unless a line had to be cut. */
  count: { shown: number; total: number; unit: "行" | "字符" };
}

export function computeCollapsedOutput(content: string, rule: CollapseRule): CollapsedOutput {
  const { maxChars, previewLines, foldByLines, revealedLines, showsEnd = false } = rule;
  const lines = content.split(/\r?\n/);
  const collapsed = content.length > maxChars || (foldByLines && lines.length > previewLines);
  const isInitial = revealedLines <= previewLines;
  const shown = collapsed && foldByLines ? Math.min(Math.max(revealedLines, previewLines), lines.length) : lines.length;
  const hasMoreLines = shown < lines.length;
  const text = hasMoreLines ? (showsEnd ? lines.slice(-shown) : lines.slice(0, shown)).join("\n") : content;
  if (!isInitial || text.length <= maxChars) {
    return {
      text,
      collapsed,
      truncated: hasMoreLines,
      hasMoreLines,
      count: { shown, total: lines.length, unit: "行" },
    };
  }
  // Not between the two halves of one character.
  const cut = showsEnd
    ? text.slice(-maxChars).replace(/^[\uDC00-\uDFFF]/, "")
    : text.slice(0, maxChars).replace(/[\uD800-\uDBFF]$/, "");
  const count = { shown: cut.length, total: content.length, unit: "字符" as const };
  return { text: showsEnd ? `…${cut}` : `${cut}…`, collapsed, truncated: true, hasMoreLines, count };
}
