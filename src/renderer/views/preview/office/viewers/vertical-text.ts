import type { DocxDocument, DocxTextRunInfo } from "@silurus/ooxml/docx";

const column = "--column";

/**
 * The library moves a mark to the right by as much as the text before it takes, and turns it only then. So vertical text
 * tells where its column is, in a property beside its turn.
 */
export function tellColumns(document: DocxDocument): void {
  const tell = (run: DocxTextRunInfo, width = 0): DocxTextRunInfo =>
    run.transform && width ? { ...run, transform: `${run.transform}; ${column}: ${(run.x / width) * 100}` } : run;
  const collect = document.collectPageRuns.bind(document);
  const draw = document.renderPageToBitmap.bind(document);
  document.collectPageRuns = async (page, options) =>
    (await collect(page, options)).map((run) => tell(run, options?.width));
  document.renderPageToBitmap = (page, options) => {
    const { onTextRun, width } = options ?? {};
    return draw(page, onTextRun ? { ...options, onTextRun: (run) => onTextRun(tell(run, width)) } : options);
  };
}

/** Puts the marks of what was found in vertical text where it stands. */
export function placeVerticalMarks(container: HTMLElement): MutationObserver {
  const observer = new MutationObserver((changes) => {
    for (const mark of changes.flatMap(({ addedNodes }) => [...addedNodes])) {
      if (!(mark instanceof HTMLElement) || mark.parentElement?.dataset.overlay !== "highlight") continue;
      const left = mark.style.getPropertyValue(column);
      if (!left) continue;
      const { clientWidth, clientHeight } = mark.parentElement;
      const down = ((parseFloat(mark.style.left) - Number(left)) * clientWidth) / clientHeight;
      Object.assign(mark.style, { left: `${left}%`, top: `${parseFloat(mark.style.top) + down}%` });
    }
  });
  observer.observe(container, { childList: true, subtree: true });
  return observer;
}
