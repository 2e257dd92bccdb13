/*
 * Puts classes on the elements of found notes and of the active one, and opens an active remark by
 * sending it pointer events. A call of show replaces the whole list and draws at once. The same
 * drawing runs again when an annotation layer has been rendered, since notes on undrawn pages have
 * no element before that.
 */
import type { PdfNote } from "@riziro/shared/pdf-notes";
import type { EventBus } from "pdfjs-dist/web/pdf_viewer.mjs";

export interface FoundNote extends Pick<PdfNote, "id" | "kind"> {
  readonly isActive: boolean;
}

/** Marks notes in which something was found. The library draws them with their page. */
export function createNoteMarks(container: HTMLElement, eventBus: EventBus) {
  let found: readonly FoundNote[] = [];
  /** What its author has remarked is only seen where somebody points at it. */
  let opened: Element | undefined;
  // Outlasts a draw that finds no element for the active note, so a note on a page still to be
  // drawn is scrolled to later, and once only.
  let isLeading = false;
  const elementOf = ({ id }: FoundNote) => container.querySelector(`.annotationLayer [data-annotation-id="${id}"]`);

  function draw(): void {
    for (const marked of container.querySelectorAll(".found-note")) marked.classList.remove("found-note", "active");
    for (const note of found) elementOf(note)?.classList.add("found-note");
    const active = found.find(({ isActive }) => isActive);
    const element = (active && elementOf(active)) ?? undefined;
    element?.classList.add("active");
    const toOpen = active?.kind === "remark" ? element : undefined;
    if (opened !== toOpen) {
      opened?.dispatchEvent(new PointerEvent("pointerleave"));
      toOpen?.dispatchEvent(new PointerEvent("pointerenter"));
      opened = toOpen;
    }
    if (element && isLeading) {
      element.scrollIntoView({ block: "center", inline: "nearest" });
      isLeading = false;
    }
  }
  eventBus.on("annotationlayerrendered", () => found.length > 0 && draw());

  return {
    show(notes: readonly FoundNote[], isLed: boolean): void {
      found = notes;
      isLeading = isLed;
      draw();
    },
  };
}
