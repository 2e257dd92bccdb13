/**
 * Over drawn pages lies their text, each run at its place and invisible. A browser takes these for unrelated pieces:
 * between two lines a selection would jump to the start of the page, and a copy would be one endless line.
 */
const runs = "[data-ooxml-selection-run]";

export function makeTextSelectable(place: HTMLElement, signal: AbortSignal): void {
  /** Lies below the runs, beside the last one that was selected, so that the gaps around it belong there. */
  const gaps = document.createElement("div");
  gaps.style.cssText = "position: absolute; inset: -9999px; z-index: -1; pointer-events: auto; user-select: none";
  let isSelecting = false;

  function follow(): void {
    const selection = getSelection();
    const run = selection?.focusNode?.parentElement;
    if (!isSelecting || !selection || !run?.matches(runs) || !place.contains(run)) return;
    const range = selection.getRangeAt(0);
    const isBackward = range.startContainer === selection.focusNode && range.startOffset === selection.focusOffset;
    run[isBackward ? "before" : "after"](gaps);
  }
  function end(): void {
    isSelecting = false;
    gaps.remove();
  }

  place.addEventListener("pointerdown", () => (isSelecting = true), { signal });
  document.addEventListener("selectionchange", follow, { signal });
  for (const over of ["pointerup", "pointercancel"]) window.addEventListener(over, end, { signal });
  place.addEventListener(
    "copy",
    (event) => {
      const text = selectedText(place);
      if (!text) return;
      event.clipboardData?.setData("text/plain", text);
      event.preventDefault();
    },
    { signal },
  );
}

function selectedText(place: HTMLElement): string {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return "";
  const selected = selection.getRangeAt(0);
  let text = "";
  let line: string | undefined;
  for (const run of place.querySelectorAll<HTMLElement>(runs)) {
    if (!selected.intersectsNode(run)) continue;
    const piece = document.createRange();
    piece.selectNodeContents(run);
    if (run.contains(selected.startContainer)) piece.setStart(selected.startContainer, selected.startOffset);
    if (run.contains(selected.endContainer)) piece.setEnd(selected.endContainer, selected.endOffset);
    // Word names the paragraph of a run. On slides a line is what stands at one height of a shape.
    const { sourceStory, sourcePath, shapeId } = run.dataset;
    const its = sourcePath ? `${sourceStory} ${sourcePath}` : `${shapeId} ${run.style.top}`;
    if (line !== undefined && line !== its) text += "\n";
    line = its;
    text += piece.toString();
  }
  return text;
}
