import { withWholeLetters } from "@riziro/shared/text-search";
import type { PDFDocumentProxy, PDFPageProxy } from "pdfjs-dist";

/** Pages of the document say what they show: many hold signs that only look like the letters that were written. */
export function giveWholeLetters(pdf: PDFDocumentProxy): void {
  const getPage = pdf.getPage.bind(pdf);
  const mended = new WeakSet<PDFPageProxy>();
  pdf.getPage = async (number) => {
    const page = await getPage(number);
    if (mended.has(page)) return page;
    mended.add(page);
    const stream = page.streamTextContent.bind(page);
    // What is drawn to be selected comes from here, and so does what is searched.
    page.streamTextContent = (options) => stream(options).pipeThrough(new TransformStream({ transform: mendPart }));
    return page;
  };
}

function mendPart(part: { items: object[] }, controller: TransformStreamDefaultController): void {
  for (const item of part.items) if ("str" in item) item.str = withWholeLetters(String(item.str));
  controller.enqueue(part);
}
