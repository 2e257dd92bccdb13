/** A press that moves no farther is a click. */
const TOLERANCE = 5;

interface Drag {
  /** The pointer has left the spot, and each time that it moves on. */
  move(event: PointerEvent): void;
  drop(event: PointerEvent): void;
  /** The person has changed their mind, or nobody can tell where they let go. */
  cancel(): void;
}

let endLast = () => {};

/**
 * Follows a press until it is over. The click that ends a drag is nobody's. `place` must stay in the page while the drag
 * goes on: it has the pointer, or a frame in the page would keep what happens over it to itself.
 */
export function followDrag(press: PointerEvent, place: HTMLElement, { move, drop, cancel }: Drag): void {
  endLast();
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  let isDragging = false;

  function giveUp(): void {
    end.abort();
    endLast = () => {};
    if (isDragging) cancel();
  }
  function follow(event: PointerEvent): void {
    const { buttons, clientX, clientY } = event;
    if (buttons === 0) return giveUp();
    if (!isDragging) {
      if (Math.max(Math.abs(clientX - press.clientX), Math.abs(clientY - press.clientY)) <= TOLERANCE) return;
      isDragging = true;
      place.setPointerCapture(press.pointerId);
    }
    move(event);
  }
  function letGo(event: PointerEvent): void {
    end.abort();
    endLast = () => {};
    if (!isDragging) return;
    const swallow = (click: Event) => click.stopPropagation();
    window.addEventListener("click", swallow, true);
    setTimeout(() => window.removeEventListener("click", swallow, true));
    drop(event);
  }

  endLast = giveUp;
  window.addEventListener("pointermove", follow, options);
  window.addEventListener("pointerup", letGo, options);
  window.addEventListener("pointercancel", giveUp, options);
  window.addEventListener("blur", ({ target }) => target === window && giveUp(), options);
  window.addEventListener(
    "keydown",
    (event) => {
      if (!isDragging || event.key !== "Escape") return;
      event.stopPropagation();
      giveUp();
    },
    options,
  );
}
