import { PRESSABLE } from "../lib/pressable";
import { watchUnderPointer } from "./under-pointer";

/**
 * A press is for what the person has seen there (`under-pointer.ts`), and not for what has just come.
 *
 * People double-click by habit. The second half is only for what the first one has hit: not for the row that has moved
 * up, for the button that has taken the place of another, nor for a dialog that has just opened under the pointer.
 *
 * People also press quickly and mean each press. A control says so with `data-presses`:
 * "each": it asks for a second press, or is one in a row of many that are pressed one after the other, and nothing is lost;
 * "steady": the same, but the quick second half of a double click would go unnoticed.
 */
const CONTROL = `${PRESSABLE}, label, textarea, canvas, [contenteditable=true], [tabindex]`;
/**
 * As long and as far as two presses mostly lie apart when the browser counts them as one double click. Whose hand is slow
 * can have set the system to more.
 */
const LATEST_MS = 500;
const FARTHEST = 4;
/** Whoever looks at what a press has done before the next one takes longer. */
const HABIT_MS = 250;

interface Press {
  control: Element | null;
  /** What holds it: a page of several that are looked through has a new "next" in the same place. */
  holder: Element | null;
  name: string | undefined;
  at: number;
  x: number;
  y: number;
}

const controlAt = ({ target }: Event) => (target instanceof Element ? target.closest(CONTROL) : null);

/** A button that says something else now is another one. Rows tell what is in them, and that may change. */
export const buttonName = (control: Element | null) =>
  control?.tagName === "BUTTON" ? (control.ariaLabel ?? control.textContent) : undefined;

function isMeant(control: Element | null, first: Press, sinceLastMs: number): boolean {
  const presses = control?.getAttribute("data-presses");
  const isOfSeries = presses != null && presses === first.control?.getAttribute("data-presses");
  if (isOfSeries && (presses === "each" || sinceLastMs >= HABIT_MS)) return true;
  return buttonName(control) === first.name && (control === first.control || isInPlaceOf(control, first));
}

const isInPlaceOf = (control: Element | null, { control: former, holder }: Press) =>
  control?.tagName === "BUTTON" && former?.isConnected === false && control.parentElement === holder;

export function ignoreStraySecondClicks(page: Window = window): void {
  let first: Press | undefined;
  let latest: Press | undefined;
  let sinceLastMs = Infinity;
  let isStray = false;
  let isUnseen = false;
  const pointer = watchUnderPointer(page);

  const stop = (event: Event) => {
    event.stopImmediatePropagation();
    event.preventDefault();
  };

  function onPointerDown(event: PointerEvent): void {
    const { timeStamp: at, clientX: x, clientY: y, button } = event;
    const before = latest;
    isUnseen = button === 0 && !pointer.isSeen(event);
    isStray = isUnseen;
    const control = controlAt(event);
    latest = { control, holder: control?.parentElement ?? null, name: buttonName(control), at, x, y };
    sinceLastMs = before ? at - before.at : Infinity;
    const isSecond =
      before && button === 0 && at - before.at < LATEST_MS && Math.hypot(x - before.x, y - before.y) <= FARTHEST;
    if (isUnseen) return event.stopImmediatePropagation();
    // Only the event that follows tells for certain. But a press beside a dialog closes that already here.
    if (isSecond && first?.control && !control) event.stopImmediatePropagation();
  }

  function onMouse(event: MouseEvent): void {
    if (event.type === "mousedown" && isUnseen) first = undefined;
    else if (event.type === "mousedown") {
      const control = controlAt(event);
      // A third press belongs to the first one too.
      if (event.detail > 1 && event.button === 0) isStray = !first || !isMeant(control, first, sinceLastMs);
      if (event.detail <= 1 || event.button !== 0 || !first) first = latest;
    }
    // A click without a press comes from the keys, from a screen reader or from the page itself.
    if (isStray && (event.type !== "click" || event.detail > 0)) stop(event);
  }

  page.addEventListener("pointerdown", onPointerDown, true);
  page.addEventListener("pointerup", (event) => isUnseen && event.stopImmediatePropagation(), true);
  for (const type of ["mousedown", "mouseup", "click", "dblclick"] as const) page.addEventListener(type, onMouse, true);
}
