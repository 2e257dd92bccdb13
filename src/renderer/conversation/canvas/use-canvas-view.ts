import { useAtom } from "jotai";
import { useEffect, useEffectEvent, useRef, useState, type PointerEvent, type RefObject } from "react";
import { remembered } from "../../lib/remembered";
import { centredOn, isCanvasView, keptInSight, zoomed, type CanvasView, type Point, type Size } from "./canvas-view";

const SAVE_DELAY_MS = 200;
/** A hand that clicks is never quite still. */
const DRAG_DISTANCE = 4;

interface CanvasViewOptions {
  /** Under this name the view is remembered. */
  savedAs: string;
  canvas: RefObject<HTMLElement | null>;
  drawing: Size;
  room: Size;
  /** Stands in the middle when there is no view to go back to. */
  start: Point;
  /** How the drawing is shown first. */
  placed?: (start: Point, drawing: Size, room: Size) => CanvasView;
  /** The user has asked for `start`, wherever they looked last time. */
  isStartWanted: boolean;
}

/** Dragging and the wheel move the drawing, the wheel with Ctrl zooms. */
export function useCanvasView({
  savedAs,
  canvas,
  drawing,
  room,
  start,
  isStartWanted,
  placed = centredOn,
}: CanvasViewOptions) {
  const [savedAtom] = useState(() => remembered<CanvasView | null>(savedAs, null, isCanvasView));
  const [saved, save] = useAtom(savedAtom);
  const [first] = useState({ start, saved: isStartWanted ? null : saved });
  const [chosen, setChosen] = useState<CanvasView>();
  const view = keptInSight(chosen ?? first.saved ?? placed(first.start, drawing, room), drawing, room);
  const change = (next: (view: CanvasView) => CanvasView) =>
    setChosen((before) => next(before ? keptInSight(before, drawing, room) : view));
  const pan = (right: number, down: number) => change(({ scale, x, y }) => ({ scale, x: x + right, y: y + down }));

  useEffect(() => {
    if (!chosen) return;
    const wait = setTimeout(() => save(chosen), SAVE_DELAY_MS);
    return () => clearTimeout(wait);
  }, [chosen, save]);

  const onWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    const { deltaX, deltaY, clientX, clientY } = event;
    if (!event.ctrlKey && !event.metaKey) return event.shiftKey ? pan(-deltaX - deltaY, 0) : pan(-deltaX, -deltaY);
    const { left, top } = canvas.current!.getBoundingClientRect();
    change((before) => zoomed(before, 2 ** (-deltaY / 400), { x: clientX - left, y: clientY - top }));
  });
  useEffect(() => {
    const end = new AbortController();
    // React listens passively, and the browser would zoom the whole window.
    canvas.current?.addEventListener("wheel", (event) => onWheel(event), { passive: false, signal: end.signal });
    return () => end.abort();
  }, [canvas]);

  const grip = useRef<{ x: number; y: number }>(null);
  const dragHandlers = {
    onPointerDown({ button, clientX, clientY }: PointerEvent) {
      grip.current = button === 0 ? { x: clientX, y: clientY } : null;
    },
    onPointerMove({ currentTarget, pointerId, buttons, clientX, clientY }: PointerEvent) {
      if (!grip.current || buttons !== 1) return;
      const [right, down] = [clientX - grip.current.x, clientY - grip.current.y];
      if (!currentTarget.hasPointerCapture(pointerId) && Math.hypot(right, down) < DRAG_DISTANCE) return;
      // With the pointer held here, the click at the end of the drag reaches nothing.
      currentTarget.setPointerCapture(pointerId);
      grip.current = { x: clientX, y: clientY };
      pan(right, down);
    },
    onPointerUp: () => void (grip.current = null),
  };
  const zoom = (factor: number) =>
    change((before) => zoomed(before, factor, { x: room.width / 2, y: room.height / 2 }));
  return { view, change, pan, zoom, dragHandlers };
}
