import type { PreviewFinder } from "../preview-view";

export type OfficeKind = "docx" | "xlsx" | "pptx";

/** With macros, or as a template or a show, a file holds the same. */
const kindOfExtension: Record<string, OfficeKind> = Object.fromEntries(
  Object.entries({
    docx: "docx docm dotx dotm",
    xlsx: "xlsx xlsm xltx xltm",
    pptx: "pptx pptm potx potm ppsx ppsm",
  }).flatMap(([kind, extensions]) => extensions.split(" ").map((extension) => [extension, kind as OfficeKind])),
);

/** Undefined for whatever is no Office document of today. */
export function officeKindOf(fileName: string): OfficeKind | undefined {
  return kindOfExtension[/\.([^.]+)$/.exec(fileName)?.[1]?.toLowerCase() ?? ""];
}

export interface ScrollWay {
  behavior?: "auto" | "smooth";
}

export interface SheetName {
  name: string;
  /** As the workbook marks it. */
  color: string | null;
}

/** Where a reader is, in a form that fits the next version of the document too. */
interface ReaderPlace {
  sheet?: string;
  left: number;
  top: number;
}

/** A document on a page. Which members it has beyond those that all share depends on its kind. Indexes begin at 0. */
export interface OfficeViewer {
  readonly slideCount?: number;
  readonly pageCount?: number;
  readonly sheetCount?: number;
  /** Those that are not hidden. */
  readonly sheets?: readonly SheetName[];
  scrollToSlide?(index: number, way?: ScrollWay): void;
  scrollToPage?(index: number, way?: ScrollWay): void;
  goToSheet?(index: number): Promise<void>;

  /** The slide or page in sight, or the sheet. */
  getPart(): number;
  /** 1 is the size on paper. */
  getScale(): number;
  setScale(scale: number): void;
  zoom(direction: "in" | "out"): void;
  fitWidth(): void;
  fitPage(): void;

  /** To those beside the page, which a narrow view has no room for, and back. */
  turnToComments?(): void;

  getPlace(): ReaderPlace;
  returnTo(place: ReaderPlace): Promise<void>;
  /** A long text is shown before all of it is laid out, and has its pages only then. */
  whenLaidOut?(): Promise<void>;
  /** Resolves when all that is in sight has been drawn, which happens outside the page. */
  whenDrawn(): Promise<void>;
  readonly finder: PreviewFinder;

  /** One slide as a PNG in Base64, whatever of the deck is in sight. */
  captureSlide?(index: number): Promise<string>;
  destroy(): void;
}

/** What a viewer tells while it shows a document. */
export interface OfficeViewerEvents {
  onScaleChange(scale: number): void;
  /** What fails after the document was shown, a later page for example. */
  onError(error: Error): void;
  /** The slide or page in sight, or the chosen sheet; the count grows while a long text is laid out. */
  onVisiblePartChange(index: number, count: number): void;
}
