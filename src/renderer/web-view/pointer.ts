import type { ViewPointer } from "@riziro/shared/web-view";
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

export function followPointer(canvas: HTMLCanvasElement, { signal, focus, send, zoom }: PointerPorts): void {
  const placeOf = (event: MouseEvent) => ({ x: event.offsetX, y: event.offsetY, modifiers: modifiersOf(event) });

  const tell = (event: ViewPointer["event"], happened: MouseEvent) => {
    const { button, buttons, detail } = happened;
    const clicks = event === "moved" ? 0 : Math.max(detail, 1);
    send({ kind: "pointer", event, ...placeOf(happened), button, buttons, clicks });
  };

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
  // Only these count how many times in a row it was pressed.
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
      send({ kind: "wheel", ...placeOf(event), deltaX: event.deltaX * unit, deltaY: event.deltaY * unit });
    },
    { signal, passive: false },
  );
}
