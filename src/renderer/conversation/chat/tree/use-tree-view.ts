import { useAtom } from "jotai";
import { useEffect, useEffectEvent, useRef, useState, type PointerEvent, type RefObject } from "react";
import { remembered } from "../../../lib/remembered";
import type { PlacedTurn, TreeLayout } from "./tree-layout";
import { centredOn, isTreeView, keptInSight, zoomed, type Size, type TreeView } from "./tree-view";

const SAVE_DELAY_MS = 200;
/** A hand that clicks is never quite still. */
const DRAG_DISTANCE = 4;

interface TreeViewOptions {
  conversationId: string;
  canvas: RefObject<HTMLElement | null>;
  layout: TreeLayout;
  room: Size;
  /** Stands in the middle when there is no view to go back to. */
  start: PlacedTurn;
  /** The user has asked for `start`, wherever they looked last time. */
  isStartWanted: boolean;
}

/** Dragging and the wheel move the tree, the wheel with Ctrl zooms. Each conversation remembers where it was left. */
export function useTreeView({ conversationId, canvas, layout, room, start, isStartWanted }: TreeViewOptions) {
  const [savedAtom] = useState(() =>
    remembered<TreeView | null>(`riziro-tree-view:${conversationId}`, null, isTreeView),
  );
  const [saved, save] = useAtom(savedAtom);
  const [first] = useState({ start, saved: isStartWanted ? null : saved });
  const [chosen, setChosen] = useState<TreeView>();
  const view = keptInSight(chosen ?? first.saved ?? centredOn(first.start, layout, room), layout, room);
  const change = (next: (view: TreeView) => TreeView) =>
    setChosen((before) => next(before ? keptInSight(before, layout, room) : view));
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
      // With the pointer held here, the click at the end of the drag reaches no turn.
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
