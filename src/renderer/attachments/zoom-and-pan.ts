/*
 * Keeps the zoom of one picture in a closure and writes it straight to the element's transform.
 * Wheel, keys and double clicks compute a target that easeTo approaches frame by frame, while
 * dragging calls show directly. Each change also tells the caller the share of the picture's own
 * size.
 */
import { isMotionReduced } from "../lib/reduced-motion";
import { easedTowards, noZoom, wheelFactor, zoomedAt, type Zoom } from "./zoom";

const keyFactors: Record<string, number> = { "+": 1.25, "=": 1.25, "-": 0.8 };

/**
 * Lets wheel and keys zoom the picture and the pointer drag it, with no view drawn anew. A double click shows each of its
 * pixels as one, and the next one the whole again. Returns the end of it.
 */
export function zoomAndPan(picture: HTMLImageElement, tell: (share: number) => void): () => void {
  const listening = new AbortController();
  const { signal } = listening;
  const isStill = isMotionReduced();
  let shown = noZoom;
  let frame = 0;

  function show(zoom: Zoom): void {
    cancelAnimationFrame(frame);
    shown = zoom;
    picture.style.transform = `translate(${zoom.x}px, ${zoom.y}px) scale(${zoom.scale})`;
    tellShare();
  }
  /** What scale its own size would have. */
  const ownScale = () => picture.naturalWidth / picture.offsetWidth || 1;
  const tellShare = () => tell(shown.scale / ownScale());
  // Each frame goes 35% of what is left, so from 1 to 2 it passes 1.35. easedTowards finally
  // returns the target object itself, and that identity ends the loop. As show cancels the pending
  // frame, a new gesture replaces the one under way.
  function easeTo(target: Zoom): void {
    show(isStill ? target : easedTowards(shown, target));
    if (shown !== target) frame = requestAnimationFrame(() => easeTo(target));
  }

  function onWheel(event: WheelEvent): void {
    event.preventDefault();
    const { left, top } = picture.getBoundingClientRect();
    easeTo(zoomedAt(shown, wheelFactor(event), { x: event.clientX - left, y: event.clientY - top }));
  }
  function onDoubleClick({ clientX, clientY }: MouseEvent): void {
    if (shown.scale !== 1) return easeTo(noZoom);
    const { left, top } = picture.getBoundingClientRect();
    const own = ownScale();
    // A picture hardly larger than its layout goes to 2 instead, so that a double click always has
    // a visible effect.
    easeTo(zoomedAt(shown, own > 1.05 ? own : 2, { x: clientX - left, y: clientY - top }));
  }
  function onKeyDown({ key, ctrlKey, metaKey }: KeyboardEvent): void {
    if (ctrlKey || metaKey) return;
    const { width, height } = picture.getBoundingClientRect();
    const factor = keyFactors[key];
    if (factor) easeTo(zoomedAt(shown, factor, { x: width / 2, y: height / 2 }));
    else if (key === "0") easeTo(noZoom);
  }
  function onPointerDown(down: PointerEvent): void {
    if (down.button !== 0) return;
    down.preventDefault();
    picture.setPointerCapture(down.pointerId);
    // Movement is counted from the press, so the steps do not add up errors.
    const start = shown;
    const drag = ({ clientX, clientY }: PointerEvent) =>
      show({ ...shown, x: start.x + clientX - down.clientX, y: start.y + clientY - down.clientY });
    picture.addEventListener("pointermove", drag, { signal });
    const release = () => picture.removeEventListener("pointermove", drag);
    picture.addEventListener("lostpointercapture", release, { signal, once: true });
  }

  // Without passive set to false, preventDefault could not stop the page from scrolling.
  picture.addEventListener("wheel", onWheel, { signal, passive: false });
  picture.addEventListener("dblclick", onDoubleClick, { signal });
  picture.addEventListener("load", tellShare, { signal });
  // A picture that has already loaded fires no further load event.
  if (picture.complete) tellShare();
  picture.addEventListener("pointerdown", onPointerDown, { signal });
  addEventListener("keydown", onKeyDown, { signal });
  // The signal removes the listeners, those of a running drag too, but a requested frame has to be
  // cancelled separately.
  return () => {
    listening.abort();
    cancelAnimationFrame(frame);
  };
}
