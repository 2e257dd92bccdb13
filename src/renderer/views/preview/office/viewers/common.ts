import type { FindMatch, HyperlinkTarget } from "@silurus/ooxml/docx";
import { desktopAPI } from "../../../../lib/desktop-api";
import type { OfficeViewer, OfficeViewerEvents } from "../office-viewer";

/** Draws the bytes of a document in an element. Fails when they are none of its kind. */
export type OpenViewer = (
  container: HTMLElement,
  bytes: ArrayBuffer,
  events: OfficeViewerEvents,
) => Promise<OfficeViewer>;

const megabyte = 1024 * 1024;

/**
 * A worker of its own parses and draws each document, so that a large one leaves the window free. It unpacks no more
 * than this, whatever an archive says of itself, and fetches nothing.
 */
export const loading = {
  mode: "worker",
  cjkFallback: "sc",
  workerTimeoutMs: 60_000,
  resourceLimits: {
    maxArchiveEntryBytes: 256 * megabyte,
    maxTotalInflatedBytes: 512 * megabyte,
    maxArchiveEntries: 10_000,
  },
} as const;

/** Paper stays white in the dark; what lies around it is the page's own. */
export const sheetsOfPaper = {
  enableTextSelection: true,
  gap: 16,
  zoomMin: 0.1,
  zoomMax: 8,
} as const;

interface Finder {
  findText(query: string): Promise<FindMatch[]>;
  findNext(): Promise<FindMatch | null>;
  findPrev(): Promise<FindMatch | null>;
  clearFind(): void;
}

export function finding(viewer: Finder): Pick<OfficeViewer, "find" | "showMatch" | "clearMatches"> {
  return {
    find: async (query) => (await viewer.findText(query)).length,
    showMatch: async (direction) => (await (direction === "next" ? viewer.findNext() : viewer.findPrev()))?.matchIndex,
    clearMatches: () => viewer.clearFind(),
  };
}

/** Links to the web open in the person's browser; where one inside the document leads only its kind knows. */
export function followLink(showInside: (target: Extract<HyperlinkTarget, { kind: "internal" }>) => void) {
  return (target: HyperlinkTarget): void => {
    if (target.kind === "internal") showInside(target);
    else if (/^(https?|mailto):/i.test(target.url)) void desktopAPI.openExternal(target.url);
  };
}
