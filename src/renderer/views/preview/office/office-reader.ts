import { withChanges } from "../../../lib/with-changes";
import { loadOfficeViewer } from "./load-office-viewer";
import { officeFailure } from "./office-failure";
import { makeTextSelectable } from "./paper-text";
import type { OfficeKind, OfficeViewer } from "./office-viewer";

export interface OfficeState {
  /** The page, slide or sheet in sight. */
  part: number;
  partCount: number;
  scale: number;
  fitsWidth: boolean;
}

interface OfficeReaderEvents {
  changed(state: OfficeState): void;
  /** The document was there, and something in it cannot be shown. */
  failed(error: Error): void;
  /** The person has chosen a scale, or null for one that follows the width. */
  scaleChosen(scale: number | null): void;
}

const zoomTakesMs = 500;

export type OfficeReader = ReturnType<typeof createOfficeReader>;

/** Shows the versions of one document in `place`, one after the other: the reader keeps their place and scale. */
export function createOfficeReader(
  place: HTMLElement,
  kind: OfficeKind,
  firstScale: number | null,
  events: OfficeReaderEvents,
) {
  let shown: { viewer: OfficeViewer; layer: HTMLElement } | undefined;
  let chosen = firstScale;
  let state: OfficeState = { part: 0, partCount: 0, scale: 1, fitsWidth: chosen === null };
  let isFitting = false;
  /** When the person last turned the wheel or pressed a button to change the scale. */
  let zoomedAt = -Infinity;
  const noteZoom = () => (zoomedAt = performance.now());

  function change(changes: Partial<OfficeState>): void {
    state = withChanges(state, changes);
    events.changed(state);
  }

  function choose(scale: number | null): void {
    chosen = scale;
    change({ fitsWidth: scale === null });
    events.scaleChosen(scale);
  }

  function applyScale(viewer = shown?.viewer): void {
    if (!viewer || place.clientWidth === 0) return;
    isFitting = true;
    if (chosen === null) viewer.fitWidth();
    else viewer.setScale(chosen);
    isFitting = false;
    // A document that was loaded in a hidden tab finds its scale by itself, and does not tell.
    if (viewer === shown?.viewer) change({ scale: viewer.getScale() });
  }
  // The scale is found anew also when the place had no width so far, because its tab was hidden.
  const resizes = new ResizeObserver(() => applyScale());
  resizes.observe(place);
  const noteWheel = ({ ctrlKey, metaKey }: WheelEvent) => (ctrlKey || metaKey) && noteZoom();
  const over = new AbortController();
  place.addEventListener("wheel", noteWheel, { capture: true, passive: true, signal: over.signal });
  makeTextSelectable(place, over.signal);

  function remove(): void {
    shown?.viewer.destroy();
    shown?.layer.remove();
    shown = undefined;
  }

  return {
    /** Resolves when the document is drawn. Until then the one before stays in sight. */
    async open(source: string, signal: AbortSignal): Promise<OfficeViewer> {
      const layer = document.createElement("div");
      layer.className = "absolute inset-0";
      if (shown) layer.style.visibility = "hidden";
      place.append(layer);
      let viewer: OfficeViewer | undefined;
      const isShown = () => viewer !== undefined && shown?.viewer === viewer;
      try {
        viewer = await loadOfficeViewer(kind, layer, source, {
          onScaleChange(scale) {
            if (isFitting || !viewer) return;
            // Pages that are laid out later may be wider.
            if (!isShown()) return applyScale(viewer);
            change({ scale });
            // Otherwise the viewer has seen a page of another size, and has its own idea of what fits.
            if (performance.now() - zoomedAt < zoomTakesMs) choose(scale);
            else applyScale();
          },
          onVisiblePartChange: (part, partCount) => isShown() && change({ part, partCount }),
          onError(error) {
            if (!isShown()) return;
            remove();
            events.failed(officeFailure(error));
          },
        });
        signal.throwIfAborted();
        applyScale(viewer);
        if (shown) await viewer.returnTo(shown.viewer.getPlace());
        await viewer.whenDrawn();
        signal.throwIfAborted();
      } catch (error) {
        viewer?.destroy();
        layer.remove();
        throw signal.aborted ? error : officeFailure(error);
      }
      remove();
      shown = { viewer, layer };
      layer.style.visibility = "";
      const { slideCount, pageCount, sheetCount } = viewer;
      change({
        part: viewer.getPart(),
        partCount: slideCount ?? pageCount ?? sheetCount ?? 1,
        scale: viewer.getScale(),
      });
      return viewer;
    },

    isShowing: () => shown !== undefined,
    goTo(part: number): void {
      const viewer = shown?.viewer;
      viewer?.scrollToPage?.(part);
      viewer?.scrollToSlide?.(part);
      void viewer?.goToSheet?.(part).then(() => chosen === null && applyScale());
    },
    zoom(direction: "in" | "out"): void {
      noteZoom();
      shown?.viewer.zoom(direction);
    },
    fitWidth() {
      choose(null);
      applyScale();
    },
    remove,
    end() {
      resizes.disconnect();
      over.abort();
      remove();
    },
  };
}
