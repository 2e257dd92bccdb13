/**
 * The text of a PDF, page by page. The library's own pages mark what is found in them as they are drawn; they ask for
 * that what they take for the library's own search.
 */
import type { PDFDocumentProxy } from "pdfjs-dist";
import type { EventBus, PDFFindController, PDFLinkService } from "pdfjs-dist/web/pdf_viewer.mjs";
import { firstOf } from "../../../lib/first-of";
import type { ViewText } from "../find/view-text";

/** A stretch of a page's text, and where the library counts it: it knows no ends of lines. */
interface Stretch {
  readonly start: number;
  readonly length: number;
  readonly counted: number;
}

interface PageText {
  readonly text: string;
  readonly stretches: readonly Stretch[];
}

async function readPage(pdf: PDFDocumentProxy, number: number): Promise<PageText> {
  const page = await pdf.getPage(number);
  const { items } = await page.getTextContent({ disableNormalization: true });
  const stretches: Stretch[] = [];
  let text = "";
  let counted = 0;
  for (const item of items) {
    if (!("str" in item)) continue;
    // A word that is broken at the end of a line is still one word.
    const isBroken = item.hasEOL && /\p{Ll}-$/u.test(item.str);
    const shown = isBroken ? item.str.slice(0, -1) : item.str;
    stretches.push({ start: text.length, length: shown.length, counted });
    text += shown + (item.hasEOL && !isBroken ? "\n" : "");
    counted += item.str.length;
  }
  return { text, stretches };
}

function countedPlace({ stretches }: PageText, place: number): number {
  const next = firstOf(stretches.length, (index) => stretches[index]!.start > place);
  const { start, length, counted } = stretches[next - 1]!;
  return counted + Math.min(place - start, length);
}

export function createPageTexts(eventBus: EventBus, links: PDFLinkService) {
  let pdf: PDFDocumentProxy | undefined;
  let pages: Promise<PageText>[] = [];
  const watchers = new Set<() => void>();
  const known: PageText[] = [];

  const marks = {
    highlightMatches: false,
    pageMatches: [] as number[][],
    pageMatchesLength: [] as number[][],
    selected: { pageIdx: -1, matchIdx: -1 },
    state: { highlightAll: true },
    onIsPageVisible: null,
    setDocument: () => {},
    /** The page with the active place has been drawn. */
    scrollMatchIntoView({ element }: { element?: HTMLElement | null }): void {
      if (isLeading) element?.scrollIntoView({ block: "center", inline: "nearest" });
      if (element) isLeading = false;
    },
  };
  let isLeading = false;

  const text: ViewText = {
    read() {
      const document = pdf;
      if (!document) return undefined;
      return (async function* () {
        for (let index = 0; index < document.numPages; index++) {
          const page = await (pages[index] ??= readPage(document, index + 1));
          known[index] = page;
          yield page.text;
        }
      })();
    },
    async whole() {
      const parts = [];
      for await (const part of text.read() ?? []) parts.push(part.trimEnd());
      return parts.join("\n");
    },
    mark(places, active, isLed) {
      marks.pageMatches = known.map(() => []);
      marks.pageMatchesLength = known.map(() => []);
      marks.selected = { pageIdx: -1, matchIdx: -1 };
      for (const [index, { part, from, to }] of places.entries()) {
        const start = countedPlace(known[part]!, from);
        if (index === active) marks.selected = { pageIdx: part, matchIdx: marks.pageMatches[part]!.length };
        marks.pageMatches[part]!.push(start);
        marks.pageMatchesLength[part]!.push(countedPlace(known[part]!, to - 1) + 1 - start);
      }
      marks.highlightMatches = places.length > 0;
      isLeading = isLed;
      const { pageIdx } = marks.selected;
      if (isLed && pageIdx >= 0 && links.page !== pageIdx + 1) links.page = pageIdx + 1;
      eventBus.dispatch("updatetextlayermatches", { source: marks, pageIndex: -1 });
    },
    nearest: (places) =>
      Math.max(
        places.findIndex(({ part }) => part >= links.page - 1),
        0,
      ),
    watch(changed) {
      watchers.add(changed);
      return () => void watchers.delete(changed);
    },
  };

  return {
    text,
    /** For the library's viewer. */
    marks: marks as unknown as PDFFindController,
    setDocument(next: PDFDocumentProxy): void {
      pdf = next;
      pages = [];
      known.length = 0;
      for (const changed of watchers) changed();
    },
  };
}
