import { isEditable } from "../lib/focusable";
import { NOTICING_MS } from "../lib/hands";
import { PRESSABLE } from "../lib/pressable";

/** A place to write in only gets the keys, and a page of the web has its own ways. */
const ACTING = `${PRESSABLE}, label`;
/** Whoever opens a menu expects it where the pointer is. */
const EXPECTED = "[role=menu], [data-radix-popper-content-wrapper]";
/** A hand that lies on the mouse moves it so far without a wish. */
const TREMOR = 8;
/** A page that somebody has pushed rolls on for so long. */
const ROLLING_MS = 500;
const LOOK_EVERY_MS = 80;
/** Then all is drawn that a row shows only to the hand that has come to it. */
const REVEALING_MS = 250;
const REVEALING = ".group, li, article";

interface Lying {
  control: Element | null;
  holder: Element | null;
  name: string;
  /** It has come by itself, and the hand has not moved on it since. */
  since: number;
}

const nothing: Lying = { control: null, holder: null, name: "", since: -Infinity };

const rowOf = (target: EventTarget | null) => (target instanceof Element ? target.closest(REVEALING) : null);

function controlOf(target: EventTarget | null): Element | null {
  const control = target instanceof Element ? target.closest(ACTING) : null;
  return isEditable(control) ? null : control;
}

/** A place that is empty, or busy with the last press, offers nothing else to press than what was there before. */
const canBePressed = (control: Element | null): control is Element =>
  control?.matches(":disabled, [aria-disabled=true]") === false;

/** Of what unfolds and of what counts, the words change all the time, and mean the same. */
const meaningOf = (control: Element | null) =>
  control?.tagName === "BUTTON" && !control.hasAttribute("aria-expanded")
    ? (control.ariaLabel ?? control.textContent).replace(/[\d:.,%\s]+/g, "")
    : "";

/**
 * People press where their pointer lies. What has come there by itself, or means something else since, may have taken the
 * place of what they saw. Only the page's changes tell when that was: an unmoved pointer causes no event.
 */
export function watchUnderPointer(page: Window = window): { isSeen(event: PointerEvent): boolean } {
  const { document } = page;
  let [x, y] = [-1, -1];
  let anchor = { x, y };
  let under = nothing;
  let rolledAt = -Infinity;
  let arrival: { at: number; row: Element | null } = { at: -Infinity, row: null };
  let timer: number | undefined;
  const bornAt = new WeakMap<Node, number>();

  function isNew(control: Element, now: number): boolean {
    for (let node: Node | null = control; node; node = node.parentNode)
      if (now - (bornAt.get(node) ?? -Infinity) < NOTICING_MS) return true;
    return false;
  }

  function take(control: Element | null, isByHand: boolean, now: number): void {
    if (!isByHand && !canBePressed(control)) return;
    const [name, holder] = [meaningOf(control), control?.parentElement ?? null];
    // Drawn anew it is still the same one.
    const isSame = name === under.name && (control === under.control || (name !== "" && holder === under.holder));
    const isExpected =
      isByHand ||
      !control ||
      control.closest(EXPECTED) !== null ||
      (now - arrival.at < REVEALING_MS && arrival.row?.contains(control) === true && !isNew(control, now));
    if (isExpected || !isSame) under = { control, holder, name, since: isExpected ? -Infinity : now };
    else under = { ...under, control };
    // From here on a movement shows that the hand knows what is there.
    if (isByHand || !isSame) anchor = { x, y };
  }

  function look(): void {
    timer = undefined;
    const now = page.performance.now();
    if (x >= 0) take(controlOf(document.elementFromPoint(x, y)), now - rolledAt < ROLLING_MS, now);
  }
  const lookSoon = () => void (timer ??= page.setTimeout(look, LOOK_EVERY_MS));

  function onMove({ clientX, clientY, target, timeStamp, pointerType }: PointerEvent): void {
    if (pointerType === "touch") return;
    const control = controlOf(target);
    // The hand has come from something else, which lies where it lay.
    const row = rowOf(target);
    const left = control !== under.control || row !== arrival.row ? document.elementFromPoint(x, y) : null;
    const isCrossing =
      left !== null &&
      ((control !== under.control && controlOf(left) === under.control) ||
        (row !== arrival.row && rowOf(left) === arrival.row));
    const isMoving = Math.hypot(clientX - anchor.x, clientY - anchor.y) > TREMOR;
    [x, y] = [clientX, clientY];
    if (isCrossing || isMoving) arrival = { at: timeStamp, row };
    take(control, isCrossing || isMoving, timeStamp);
  }

  page.addEventListener("pointermove", onMove, true);
  page.addEventListener("wheel", ({ timeStamp }) => (rolledAt = timeStamp), { capture: true, passive: true });
  document.documentElement.addEventListener("pointerleave", () => {
    [x, y] = [-1, -1];
    anchor = { x, y };
    under = nothing;
  });
  for (const name of ["scroll", "animationend", "transitionend"]) page.addEventListener(name, lookSoon, true);
  const observer = new MutationObserver((changes) => {
    const now = page.performance.now();
    for (const { addedNodes } of changes) for (const node of addedNodes) bornAt.set(node, now);
    lookSoon();
  });
  observer.observe(document.body, {
    subtree: true,
    childList: true,
    characterData: true,
    attributeFilter: ["aria-label", "class", "hidden", "style"],
  });

  return {
    isSeen(event) {
      const { target, timeStamp, pointerType } = event;
      const control = controlOf(target);
      // One of many that are pressed in a row comes under the pointer with the press before.
      if (!control || control.hasAttribute("data-presses")) return true;
      // A finger has lain nowhere before.
      if (pointerType === "touch") return control.closest(EXPECTED) !== null || !isNew(control, timeStamp);
      // Pens, and hands on another machine, come to a place only with the press.
      onMove(event);
      return timeStamp - under.since >= NOTICING_MS;
    },
  };
}
