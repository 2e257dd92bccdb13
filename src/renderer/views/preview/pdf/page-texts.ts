/**
 * The text of a PDF: of each page, and of each note on it. The library's own pages mark what is found in them as they are
 * drawn; they ask for that what they take for the library's own search.
 */
import { notedTypes, notesOf, type PdfAnnotation, type PdfNote } from "@riziro/shared/pdf-notes";
import type { PDFDocumentProxy } from "pdfjs-dist";
import type { EventBus, PDFFindController, PDFLinkService } from "pdfjs-dist/web/pdf_viewer.mjs";
import { firstOf } from "../../../lib/first-of";
import type { ViewText } from "../find/view-text";
import { createNoteMarks, type FoundNote } from "./note-marks";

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

const withoutText: PageText = { text: "", stretches: [] };

function countedPlace({ stretches }: PageText, place: number): number {
  const next = firstOf(stretches.length, (index) => stretches[index]!.start > place);
  const { start, length, counted } = stretches[next - 1]!;
  return counted + Math.min(place - start, length);
}

async function readAnnotations(pdf: PDFDocumentProxy): Promise<Map<number, PdfAnnotation[]>> {
  const annotations = (await pdf.getAnnotationsByType(new Set(notedTypes), new Set())) as PdfAnnotation[] | null;
  return Map.groupBy(annotations ?? [], ({ pageIndex }) => pageIndex);
}

export function createPageTexts(container: HTMLElement, eventBus: EventBus, links: PDFLinkService) {
  let pdf: PDFDocumentProxy | undefined;
  let pages: Promise<PageText>[] = [];
  let annotations: Promise<Map<number, PdfAnnotation[]>> | undefined;
  /** In the order in which they are searched. */
  let known: { page: number; text: PageText | PdfNote }[] = [];
  const noteMarks = createNoteMarks(container, eventBus);
  const watchers = new Set<() => void>();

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

  let written: string | undefined;
  async function readWhole(): Promise<string> {
    const document = pdf;
    const parts = [];
    for await (const part of text.read() ?? []) parts.push(part.trimEnd());
    const whole = parts.join("\n");
    if (document && document === pdf) written = whole;
    return whole;
  }

  const text: ViewText = {
    read() {
      const document = pdf;
      if (!document) return undefined;
      // Another document can take its place meanwhile.
      const [its, parts] = [pages, known];
      const notesOfPages = (annotations ??= readAnnotations(document).catch(() => new Map<number, PdfAnnotation[]>()));
      return (async function* () {
        let count = 0;
        for (let page = 0; page < document.numPages; page++) {
          // A damaged page shows nothing, and what the others hold is found.
          const text = await (its[page] ??= readPage(document, page + 1).catch(() => withoutText));
          const notes = notesOf((await notesOfPages).get(page) ?? [], text.text).filter(
            ({ kind }) => kind !== "choice",
          );
          for (const part of [text, ...notes]) {
            parts[count++] = { page, text: part };
            yield part.text;
          }
        }
      })();
    },
    whole: () => written ?? readWhole(),
    mark(places, active, isLed) {
      marks.pageMatches = pages.map(() => []);
      marks.pageMatchesLength = pages.map(() => []);
      marks.selected = { pageIdx: -1, matchIdx: -1 };
      const notes: FoundNote[] = [];
      for (const [index, { part, from, to }] of places.entries()) {
        // The document may have become another one.
        const { page, text } = known[part] ?? {};
        if (page === undefined || !text) continue;
        if ("id" in text) {
          notes.push({ ...text, isActive: index === active });
          continue;
        }
        const start = countedPlace(text, from);
        if (index === active) marks.selected = { pageIdx: page, matchIdx: marks.pageMatches[page]!.length };
        marks.pageMatches[page]!.push(start);
        marks.pageMatchesLength[page]!.push(countedPlace(text, to - 1) + 1 - start);
      }
      marks.highlightMatches = places.length > 0;
      isLeading = isLed;
      noteMarks.show(notes, isLed);
      const page = known[places[active]?.part ?? -1]?.page;
      if (isLed && page !== undefined && links.page !== page + 1) links.page = page + 1;
      eventBus.dispatch("updatetextlayermatches", { source: marks, pageIndex: -1 });
    },
    nearest: (places) =>
      Math.max(
        places.findIndex(({ part }) => (known[part]?.page ?? 0) >= links.page - 1),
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
      annotations = undefined;
      written = undefined;
      known = [];
      for (const changed of watchers) changed();
    },
  };
}
