import type { FileAccess } from "@riziro/shared/messages";
import type { FindOptions } from "@riziro/shared/text-search";
import { createContext, use, useEffect, type ReactNode } from "react";
import { createPortal } from "react-dom";

/** Where the text that is meant stands, counted from 1. Each time it is asked for it is another object. */
export interface MeantLine {
  number: number;
}

/** What every view of a file gets. */
export interface PreviewViewProps {
  /** As the host can find it with this access. */
  filePath: string;
  access: FileAccess;
  /** Another one whenever the file has changed: the view reads it again, and the reader keeps their place. */
  revision: string;
  size: number;
  isReadOnly: boolean;
  line?: MeantLine | undefined;
  /** A long document may show its table of contents beside it. */
  hasContents?: boolean;
  /** An agent waits until this very content is shown. */
  requested?: { requestId: string; revision: string } | undefined;
}

/** Where the header of the tab or window holds the controls of the view below it. */
export const PreviewToolsPlace = createContext<HTMLElement | null>(null);

/** A view's own controls (zoom, pages, modes), drawn in the header above it. */
export function PreviewTools({ children }: { children: ReactNode }): ReactNode {
  const place = use(PreviewToolsPlace);
  return place && createPortal(children, place);
}

/** Searches a whole document of which a view may draw only the part in sight. */
export interface PreviewFinder {
  /**
   * Marks every place, and answers how many there are, or undefined while nobody can know that. The first step leads to
   * where the reader is. What it throws is a sentence.
   */
  find(query: string, options: FindOptions): Promise<number | undefined>;
  /** Goes to the next place or back to the one before, and answers its index. */
  step(direction: "next" | "previous"): Promise<number | undefined>;
  clear(): void;
  /** The text that is searched, as it is pasted elsewhere. Without it the view has drawn everything. */
  whole?(): string | Promise<string>;
  /** For a view that has a selection of its own. */
  selectAll?(): void;
  /** Calls back when the content has changed, and so what was found. Returns the end of it. */
  watch?(changed: () => void): () => void;
}

/** Who holds the search bar learns here whether the view below searches for itself. Otherwise the drawn text is searched. */
export const PreviewFinderPlace = createContext<(finder: PreviewFinder | null) => void>(() => undefined);

/** Offers a view's own search while the view is there. */
export function usePreviewFinder(finder: PreviewFinder | null): void {
  const offer = use(PreviewFinderPlace);
  useEffect(() => {
    offer(finder);
    return () => offer(null);
  }, [offer, finder]);
}
