/*
 * Carries out a focus, click or fill on the first element that a selector finds, and reports how
 * that element stands afterwards. A click is played as a row of pointer and mouse events at a
 * point that is measured first, which may scroll the page. A fill leaves the writing to the fields
 * module and passes its refusals on. A missing element comes back as a result, while an invalid
 * selector throws.
 */
import type { DomActionInput, DomActionResult, Place } from "@riziro/shared/page-visitor";
import { findFirst } from "./elements";
import { isField, isFocused, valueOf, write } from "./fields";

export function domAction({ action, selector, text = "" }: DomActionInput): DomActionResult {
  const element = findFirst(selector);
  if (!element) return { ok: false, error: "未找到匹配 selector 的元素。" };
  element.scrollIntoView({ block: "center", inline: "nearest", behavior: "instant" });
  const control = element instanceof HTMLElement || element instanceof SVGElement ? element : undefined;
  // The element has just been centred, so focus must not scroll again.
  if (action === "focus") control?.focus({ preventScroll: true });
  if (action === "click") clickOn(element);
  if (action === "fill") {
    control?.focus({ preventScroll: true });
    const written = write(element, text);
    if (!written.ok) {
      return isField(element) ? written : { ok: false, error: "目标不是 input、textarea 或 contenteditable。" };
    }
  }
  return {
    ok: true,
    tagName: element.tagName.toLowerCase(),
    role: element.getAttribute("role"),
    contentEditable: control instanceof HTMLElement && control.isContentEditable,
    focused: isFocused(element),
    ...(action === "fill" && { valueLength: valueOf(element).length }),
  };
}

/** As a pointer does it: many controls listen to its press, and some to its coming. */
export function clickOn(element: Element): boolean {
  // False means that nothing was sent; true says only that the events went out, not that the page
  // reacted.
  if (element.matches(":disabled")) return false;
  // Measured before the first event because it may scroll. Without a visible box the events still
  // go out, at 0, 0.
  const place = pointToPress(element);
  const common = { bubbles: true, cancelable: true, composed: true, clientX: place?.x ?? 0, clientY: place?.y ?? 0 };
  const pointer = { ...common, pointerId: 1, pointerType: "mouse", isPrimary: true, width: 1, height: 1 };
  const tell = (event: Event) => element.dispatchEvent(event);
  tell(new PointerEvent("pointerover", pointer));
  tell(new MouseEvent("mouseover", common));
  tell(new PointerEvent("pointermove", pointer));
  tell(new MouseEvent("mousemove", common));
  tell(new PointerEvent("pointerdown", { ...pointer, buttons: 1, pressure: 0.5 }));
  // Events from a script do not move the focus by themselves, so it is done here, unless a
  // listener cancelled the mousedown, which keeps the focus in place in a browser too.
  if (tell(new MouseEvent("mousedown", { ...common, buttons: 1, detail: 1 }))) focusAround(element);
  tell(new PointerEvent("pointerup", pointer));
  tell(new MouseEvent("mouseup", { ...common, detail: 1 }));
  // The press may have taken it away.
  if (!element.isConnected) return true;
  // SVG elements have no click method, so they get a plain event.
  if (element instanceof HTMLElement) element.click();
  else tell(new MouseEvent("click", { ...common, detail: 1 }));
  return true;
}

function focusAround(element: Element): void {
  const focusable = "a[href], button, input, select, textarea, summary, [tabindex], [contenteditable]";
  // closest stops at a shadow root, so the search goes on once from its host.
  const target = element.closest<HTMLElement>(focusable) ?? hostOf(element)?.closest<HTMLElement>(focusable);
  if (target) target.focus({ preventScroll: true });
  else if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

const hostOf = (element: Element): Element | undefined => {
  const root = element.getRootNode();
  return root instanceof ShadowRoot ? root.host : undefined;
};

export function pointToPress(element: Element): Place | undefined {
  // Fields that pages draw by themselves have no size of their own.
  const labels = "labels" in element ? [...((element.labels as NodeListOf<Element> | null) ?? [])] : [];
  // A checkbox without a size is thus pressed on its label, or failing that on its parent.
  const seen = [element, ...labels, element.parentElement].find((one) => one && areaOf(one));
  if (!seen) return undefined;
  const isInView = ({ top, bottom, left, right }: DOMRect) =>
    top >= 0 && left >= 0 && bottom <= innerHeight && right <= innerWidth;
  if (!isInView(areaOf(seen)!)) seen.scrollIntoView({ block: "center", inline: "nearest", behavior: "instant" });
  // Read again, as scrolling moves the box. One at x 100 with a width of 80 is pressed at x 140.
  const { x, y, width, height } = areaOf(seen)!;
  return { x: x + width / 2, y: y + height / 2 };
}

/** A link may lie over two lines; then its middle is beside it. */
const areaOf = (element: Element): DOMRect | undefined =>
  [...element.getClientRects()].find(({ width, height }) => width > 0 && height > 0);
