/** The library draws, and its own viewer keeps only the pages near the reader drawn, with text that can be selected. */
import { GlobalWorkerOptions, getDocument, type PDFDocumentLoadingTask, type PDFDocumentProxy } from "pdfjs-dist";
import parserAddress from "pdfjs-dist/build/pdf.worker.min.mjs?url";
import { EventBus, PDFLinkService, PDFViewer, RenderingStates } from "pdfjs-dist/web/pdf_viewer.mjs";
import { whenWaited } from "../../../lib/when-waited";
import { finderIn } from "../find/view-text";
import { nextScale } from "../next-scale";
import { createPageTexts } from "./page-texts";
import "./pdf-reader.css";
import { giveWholeLetters } from "./whole-letters";

GlobalWorkerOptions.workerSrc = parserAddress;

export interface OutlineEntry {
  title: string;
  /** Where it leads, as the document says it. */
  target: string | unknown[] | null;
  address: string | null;
  entries: readonly OutlineEntry[];
}

export interface PdfState {
  page: number;
  pageCount: number;
  /** 1 is the size on paper. */
  scale: number;
  fitsWidth: boolean;
}

interface PdfReaderEvents {
  changed(state: PdfState): void;
  /** Asked again for as long as the password is wrong. */
  askPassword(isRetry: boolean, answer: (password: string) => void): void;
  openAddress(address: string): void;
  /** The document was there, and its pages are no longer drawn. */
  stopped(): void;
}

export type PdfReader = ReturnType<typeof createPdfReader>;

const FIT = "auto";
/** Nobody tells when the worker has died. No page takes this long. */
const longestDrawingMs = 30_000;
const widthOfFit = new Set<string>([FIT, "page-width"]);

/** Shows documents in `container`, which the page has placed absolutely and which holds one empty element. */
export function createPdfReader(container: HTMLDivElement, events: PdfReaderEvents) {
  const end = new AbortController();
  const eventBus = new EventBus();
  const links = new PDFLinkService({ eventBus });
  const texts = createPageTexts(container, eventBus, links);
  const viewer = new PDFViewer({
    container,
    eventBus,
    linkService: links,
    findController: texts.marks,
    // @ts-expect-error The library's types leave it out.
    abortSignal: end.signal,
    l10n: silentLanguage,
    removePageBorders: true,
    // Whatever is typed into a form would be lost.
    annotationMode: 1,
  });
  links.setViewer(viewer);

  let task: PDFDocumentLoadingTask | undefined;
  let pdf: PDFDocumentProxy | undefined;

  const tell = () =>
    events.changed({
      page: viewer.currentPageNumber,
      pageCount: viewer.pagesCount,
      scale: viewer.currentScale,
      fitsWidth: widthOfFit.has(viewer.currentScaleValue),
    });
  for (const change of ["pagesinit", "pagechanging", "scalechanging"]) eventBus.on(change, tell);

  let endWait = () => {};
  eventBus.on("pagerendered", () => endWait());
  eventBus.on("pagerender", () => {
    endWait();
    endWait = whenWaited(longestDrawingMs, () => {
      // Whoever has scrolled on meanwhile looks at other pages.
      const page = viewer.getPageView(viewer.currentPageNumber - 1) as { renderingState: number } | undefined;
      if (page?.renderingState === RenderingStates.RUNNING) events.stopped();
    });
  });

  const observer = new ResizeObserver(() => {
    if (!pdf || container.clientWidth === 0) return;
    const fit = viewer.currentScaleValue;
    if (widthOfFit.has(fit)) viewer.currentScaleValue = fit;
    viewer.update();
  });
  observer.observe(container);

  container.addEventListener(
    "click",
    (event) => {
      const link = (event.target as Element).closest("a");
      if (!link || !/^https?:/.test(link.href) || new URL(link.href).origin === location.origin) return;
      event.preventDefault();
      events.openAddress(link.href);
    },
    { signal: end.signal },
  );
  container.addEventListener(
    "wheel",
    (event) => {
      if (!event.ctrlKey) return;
      event.preventDefault();
      event.stopPropagation();
      viewer.updateScale({
        scaleFactor: Math.exp(-event.deltaY / 300),
        drawingDelay: 200,
        origin: [event.clientX, event.clientY],
      });
    },
    { signal: end.signal, passive: false, capture: true },
  );

  return {
    finder: finderIn(texts.text),
    /** The host offers the library's tables and fonts beside each file. A newer document takes the older one's place. */
    async open(address: string): Promise<void> {
      const previous = task;
      const library = new URL("library/", address).href;
      const opening = getDocument({
        url: address,
        cMapUrl: `${library}cmaps/`,
        standardFontDataUrl: `${library}standard_fonts/`,
        wasmUrl: `${library}wasm/`,
        iccUrl: `${library}iccs/`,
      });
      // The signs of notes are pictures.
      Object.assign(viewer, { imageResourcesPath: `${library}web/images/` });
      task = opening;
      opening.onPassword = (answer: (password: string) => void, reason: number) =>
        events.askPassword(reason === WRONG_PASSWORD, answer);
      const opened = await opening.promise;
      if (task !== opening || end.signal.aborted) return;

      const place = pdf && { scale: viewer.currentScaleValue, top: container.scrollTop, left: container.scrollLeft };
      const isReady = new Promise<void>((resolve) => eventBus.on("pagesinit", () => resolve(), { once: true }));
      pdf = opened;
      giveWholeLetters(opened);
      viewer.setDocument(opened);
      links.setDocument(opened);
      await isReady;
      texts.setDocument(opened);
      viewer.currentScaleValue = place?.scale ?? FIT;
      if (place) container.scrollTo(place.left, place.top);
      // A dead one never answers.
      previous?.destroy().catch(console.error);
    },

    async outline(): Promise<readonly OutlineEntry[]> {
      const entries = (await pdf?.getOutline()) ?? [];
      return entries.map(toEntry);
    },
    follow({ target, address }: OutlineEntry): void {
      if (address) events.openAddress(address);
      else if (target) void links.goToDestination(target);
    },
    goTo(page: number): void {
      viewer.currentPageNumber = Math.min(Math.max(page, 1), viewer.pagesCount);
    },
    zoom(direction: "in" | "out"): void {
      viewer.currentScale = nextScale(viewer.currentScale, direction);
    },
    fitWidth(): void {
      viewer.currentScaleValue = "page-width";
    },

    async end(): Promise<void> {
      end.abort();
      endWait();
      observer.disconnect();
      viewer.setDocument(null as never);
      links.setDocument(null);
      await task?.destroy();
    },
  };
}

const WRONG_PASSWORD = 2;

/** The library's texts for screen readers are English, and those that matter stand in our own controls. */
const silentLanguage = {
  getLanguage: () => "zh-cn",
  getDirection: () => "ltr",
  get: async (_ids: unknown, _values: unknown, fallback?: string) => fallback ?? "",
  translate: async () => {},
  translateOnce: async () => {},
  destroy: async () => {},
  pause() {},
  resume() {},
} as never;

type LibraryOutline = Awaited<ReturnType<PDFDocumentProxy["getOutline"]>>[number];

const toEntry = ({ title, dest, url, items }: LibraryOutline): OutlineEntry => ({
  title,
  target: dest,
  address: url,
  entries: items.map(toEntry),
});
