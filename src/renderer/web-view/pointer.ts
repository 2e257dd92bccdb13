import type { ViewPointer, ViewWheel } from "@riziro/shared/web-view";
import { isMotionReduced } from "../lib/reduced-motion";
import type { Send } from "./connection";
import { modifiersOf } from "./view-key";

interface PointerPorts {
  signal: AbortSignal;
  /** Brings the keyboard to the page. */
  focus(): void;
  send: Send;
  zoom(step: 1 | -1): void;
}

const lineHeight = 40;
/** A notch of the wheel is a step; fingers on a pad need a longer way. */
const zoomNotch = 50;

/** A mouse turns in notches, and fingers on a pad hardly ever. */
const isNotch = ({ wheelDeltaX, wheelDeltaY }: WheelEvent & { wheelDeltaX?: number; wheelDeltaY?: number }) =>
  (wheelDeltaX || wheelDeltaY) !== 0 && (wheelDeltaX ?? 1) % 120 === 0 && (wheelDeltaY ?? 1) % 120 === 0;

type Place = Pick<ViewWheel, "x" | "y" | "modifiers">;

/**
 * Pages scroll by what they are told at once. So a notch is told in parts, as a browser glides over it, unless the page does
 * something of its own at each turn.
 */
function createScrolling(send: Send, signal: AbortSignal) {
  let place: Place = { x: 0, y: 0, modifiers: 0 };
  let left = { x: 0, y: 0 };
  let frame = 0;

  const partOf = (way: number) => Math.sign(way) * Math.ceil(Math.abs(way) / 3);
  function glide(): void {
    const [deltaX, deltaY] = [partOf(left.x), partOf(left.y)];
    left = { x: left.x - deltaX, y: left.y - deltaY };
    send({ kind: "wheel", ...place, deltaX, deltaY });
    frame = left.x || left.y ? requestAnimationFrame(glide) : 0;
  }
  signal.addEventListener("abort", () => cancelAnimationFrame(frame));

  let glides = true;
  const scroll = (at: Place, deltaX: number, deltaY: number, isNotch: boolean) => {
    if (!isNotch || !glides || isMotionReduced()) return send({ kind: "wheel", ...at, deltaX, deltaY });
    place = at;
    left = { x: left.x + Math.round(deltaX), y: left.y + Math.round(deltaY) };
    if (!frame) glide();
  };
  return {
    scroll,
    glides(now: boolean): void {
      glides = now;
      if (now || !frame) return;
      cancelAnimationFrame(frame);
      frame = 0;
      send({ kind: "wheel", ...place, deltaX: left.x, deltaY: left.y });
      left = { x: 0, y: 0 };
    },
  };
}

export function followPointer(canvas: HTMLCanvasElement, { signal, focus, send, zoom }: PointerPorts) {
  const pointIn = (event: MouseEvent) => ({ x: event.offsetX, y: event.offsetY, modifiers: modifiersOf(event) });

  const tell = (event: ViewPointer["event"], happened: MouseEvent) => {
    const { button, buttons, detail } = happened;
    const clicks = event === "moved" ? 0 : Math.max(detail, 1);
    send({ kind: "pointer", event, ...pointIn(happened), button, buttons, clicks });
  };

  const { scroll, glides } = createScrolling(send, signal);
  let way = 0;
  let turnedAt = 0;
  function turn(delta: number, at: number): void {
    way = (at - turnedAt > 300 || way * delta < 0 ? 0 : way) + delta;
    turnedAt = at;
    if (Math.abs(way) < zoomNotch) return;
    zoom(way < 0 ? 1 : -1);
    way = 0;
  }

  canvas.addEventListener("pointermove", (event) => tell("moved", event), { signal });
  // What a page selects or drags goes on outside of its edges.
  canvas.addEventListener("pointerdown", (event) => canvas.setPointerCapture(event.pointerId), { signal });
  // Only mouse events count how many times in a row the button was pressed.
  canvas.addEventListener(
    "mousedown",
    (event) => {
      event.preventDefault();
      focus();
      tell("pressed", event);
    },
    { signal },
  );
  canvas.addEventListener("mouseup", (event) => tell("released", event), { signal });
  canvas.addEventListener("contextmenu", (event) => event.preventDefault(), { signal });
  canvas.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      const unit = [1, lineHeight, canvas.clientHeight][event.deltaMode]!;
      if (event.ctrlKey) return turn(event.deltaY * unit, event.timeStamp);
      scroll(pointIn(event), event.deltaX * unit, event.deltaY * unit, isNotch(event));
    },
    { signal, passive: false },
  );
  return { glides };
}
