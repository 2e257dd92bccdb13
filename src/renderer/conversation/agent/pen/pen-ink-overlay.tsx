/*
 * Turns pen strokes made over the parent element into text. A pointerdown there opens a candidate
 * stroke, movement beyond `tapReach` makes it ink, and lifting the pen starts a pause. If no
 * further stroke begins before the pause ends, all strokes go to recognition as one picture and
 * the text goes to `onText`. The canvas only displays ink: it takes no pointer events itself, so
 * the listeners stand on the parent and the window.
 */
import { useEffect, useEffectEvent, useRef } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { PRESSABLE } from "../../../lib/pressable";
import { toast } from "../../../lib/toast";
import { buildStrokeOutline, isInkPointer, strokesToPngDataUrl, type InkStroke } from "./ink-strokes";

/** A pen that moves less than this only points. */
const tapReach = 4;
/** Whoever lifts the pen for longer has written what they wanted. */
const pauseMs = 1_400;
const strokeSize = 3.2;
const controls = `${PRESSABLE}, textarea, [contenteditable=false]`;

/** On a system without recognition a pen points like a mouse. The host tells so without having anything to read. */
let isUnsupported = false;
/**
 * Shared by every mount, so the host is asked once. A failed question is logged and not repeated,
 * and `isUnsupported` then stays false.
 */
let asked: Promise<unknown> | undefined;
const askForSupport = () =>
  desktopAPI.recognizeHandwriting("").then(({ error }) => (isUnsupported = error === "unsupported-platform"));

/** Lies over the surface in which it stands. What is written there with a pen becomes text. */
export function PenInkOverlay({ onText }: { onText(text: string): void }) {
  const canvas = useRef<HTMLCanvasElement>(null);
  // Lets the effect below run once and still call the `onText` of the latest render.
  const take = useEffectEvent(onText);

  useEffect(() => {
    asked ??= askForSupport().catch(console.error);
    const ink = canvas.current!;
    const surface = ink.parentElement!;
    const end = new AbortController();
    // Capturing shows the surface an event before the elements inside it get it, and the one
    // signal removes all the listeners together.
    const options = { capture: true, signal: end.signal };
    let strokes: InkStroke[] = [];
    /** With what was selected before: to the browser a stroke is a selection. */
    let drawn: { pointer: number; stroke: InkStroke; isInk: boolean; selected: Range | undefined } | undefined;
    let pause: number | undefined;

    function pointOf({ clientX, clientY, pressure }: PointerEvent) {
      const { left, top } = ink.getBoundingClientRect();
      return { x: clientX - left, y: clientY - top, pressure };
    }
    function draw(): void {
      const { clientWidth: width, clientHeight: height } = ink;
      const scale = window.devicePixelRatio;
      // Setting the size also clears the canvas and resets its transform, so each drawing starts
      // blank and the scale does not add up. At a ratio of 2, a canvas 300 wide gets 600 pixels.
      ink.width = width * scale;
      ink.height = height * scale;
      const context = ink.getContext("2d");
      if (!context) return;
      context.scale(scale, scale);
      context.fillStyle = getComputedStyle(ink).color;
      for (const { points, size } of drawn?.isInk ? [...strokes, drawn.stroke] : strokes) {
        context.fill(buildStrokeOutline(points, size));
      }
    }
    // Undoes the selecting that the browser does while the pen moves. If nothing was selected
    // before, nothing is afterwards.
    function keepSelection(): void {
      const selection = getSelection();
      selection?.removeAllRanges();
      if (drawn?.selected) selection?.addRange(drawn.selected);
    }
    async function recognize(written: readonly InkStroke[]): Promise<void> {
      const { text, error } = await desktopAPI.recognizeHandwriting(strokesToPngDataUrl(written) ?? "");
      // The recognized ink leaves the canvas here, while strokes begun during the wait are painted
      // again.
      draw();
      if (text) take(text);
      else if (error) {
        const retry = () => void recognize(written).catch(console.error);
        toast.error("手写没能识别", { action: { label: "重试", onClick: retry } });
      } else toast.error("没有认出文字，请写得大一些");
    }

    function finish(): void {
      void recognize(strokes).catch(console.error);
      // A new array instead of an emptied one: `recognize` and its retry button still hold the old
      // one.
      strokes = [];
    }

    surface.addEventListener(
      "pointerdown",
      (event) => {
        // A second pointer is ignored while a stroke is open. `closest` also looks at ancestors,
        // so an icon within a button counts as the button.
        if (isUnsupported || drawn || !isInkPointer(event) || (event.target as Element).closest(controls)) return;
        clearTimeout(pause);
        // While earlier strokes wait, the pen is already writing, so the next one is ink from its
        // first touch and even a dot counts. Only the first stroke has to prove itself by moving.
        drawn = {
          pointer: event.pointerId,
          stroke: { points: [pointOf(event)], size: strokeSize },
          isInk: strokes.length > 0,
          selected: getSelection()?.rangeCount ? getSelection()!.getRangeAt(0).cloneRange() : undefined,
        };
        if (drawn.isInk) event.preventDefault();
      },
      options,
    );
    window.addEventListener(
      "pointermove",
      (event) => {
        // Also returns when no stroke is open, because no pointer id equals undefined.
        if (event.pointerId !== drawn?.pointer) return;
        const { points } = drawn.stroke;
        // A browser may bundle several pen positions into one move; reading them all keeps quick
        // curves round.
        for (const point of (event.getCoalescedEvents?.() ?? [event]).map(pointOf)) {
          const before = points.at(-1)!;
          // A pen also tells that it is pressed harder. Without a direction the stroke would have no round end there.
          if (point.x !== before.x || point.y !== before.y) points.push(point);
        }
        const [first, last] = [points[0]!, points.at(-1)!];
        // From (10, 10) to (13, 12) is about 3.6, still a tap; to (13, 14) it is 5, which is ink.
        // Once true it stays true, even if the pen returns to its start.
        drawn.isInk ||= Math.hypot(last.x - first.x, last.y - first.y) > tapReach;
        if (!drawn.isInk) return;
        keepSelection();
        event.preventDefault();
        draw();
      },
      options,
    );
    for (const name of ["pointerup", "pointercancel"] as const) {
      window.addEventListener(
        name,
        (event) => {
          if (event.pointerId !== drawn?.pointer) return;
          if (drawn.isInk) {
            strokes.push(drawn.stroke);
            keepSelection();
          }
          // Has to come after `keepSelection`, which reads the range from `drawn`.
          drawn = undefined;
          if (strokes.length > 0) pause = window.setTimeout(finish, pauseMs);
        },
        options,
      );
    }
    // Strokes still waiting for the pause are dropped with its timer and never recognized.
    return () => {
      end.abort();
      clearTimeout(pause);
    };
  }, []);

  return (
    <canvas ref={canvas} aria-hidden className="pointer-events-none absolute inset-0 z-10 size-full text-foreground" />
  );
}
