export type OfficeKind = "docx" | "xlsx" | "pptx";

/** Undefined for whatever is no Office document of today. */
export function officeKindOf(fileName: string): OfficeKind | undefined {
  return /\.(docx|xlsx|pptx)$/i.exec(fileName)?.[1]?.toLowerCase() as OfficeKind | undefined;
}

export interface ScrollWay {
  behavior?: "auto" | "smooth";
}

/** A document on a page. Which members it has beyond those that all share depends on its kind. Indexes begin at 0. */
export interface OfficeViewer {
  readonly slideCount?: number;
  readonly pageCount?: number;
  readonly sheetCount?: number;
  scrollToSlide?(index: number, way?: ScrollWay): void;
  scrollToPage?(index: number, way?: ScrollWay): void;
  goToSheet?(index: number): Promise<void>;

  /** 1 is the size on paper. */
  getScale(): number;
  setScale(scale: number): void;
  fitWidth(): void;
  fitPage(): void;

  /** Marks every place where the text stands, in the whole document, and answers how many there are. */
  find(query: string): Promise<number>;
  /** Shows the next place or the one before, and answers its index. */
  showMatch(direction: "next" | "previous"): Promise<number | undefined>;
  clearMatches(): void;

  /** One slide as a PNG in Base64, whatever of the deck is in view. */
  captureSlide?(index: number): Promise<string>;
  destroy(): void;
}

/** What a viewer tells while it shows a document. */
export interface OfficeViewerEvents {
  onScaleChange(scale: number): void;
  /** What fails after the document was shown, a later page for example. */
  onError(error: Error): void;
  /** The uppermost slide or page in view, or the chosen sheet. */
  onVisiblePartChange(index: number): void;
}
