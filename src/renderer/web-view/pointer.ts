import type { ViewPointer } from "@riziro/shared/web-view";
import type { Send } from "./connection";
import { modifiersOf } from "./view-key";

interface PointerPorts {
  signal: AbortSignal;
  /** Brings the keyboard to the page. */
  focus(): void;
  send: Send;
}

const lineHeight = 40;

export function followPointer(canvas: HTMLCanvasElement, { signal, focus, send }: PointerPorts): void {
  const placeOf = (event: MouseEvent) => ({ x: event.offsetX, y: event.offsetY, modifiers: modifiersOf(event) });

  const tell = (event: ViewPointer["event"], happened: MouseEvent) => {
    const { button, buttons, detail } = happened;
    const clicks = event === "moved" ? 0 : Math.max(detail, 1);
    send({ kind: "pointer", event, ...placeOf(happened), button, buttons, clicks });
  };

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
      send({ kind: "wheel", ...placeOf(event), deltaX: event.deltaX * unit, deltaY: event.deltaY * unit });
    },
    { signal, passive: false },
  );
}
