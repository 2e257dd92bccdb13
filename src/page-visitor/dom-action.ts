import type { DomActionInput, DomActionResult } from "@riziro/shared/page-visitor";
import { findFirst } from "./elements";
import { isFocused, valueOf, write } from "./fields";

export function domAction({ action, selector, text = "" }: DomActionInput): DomActionResult {
  const element = findFirst(selector);
  if (!element) return { ok: false, error: "未找到匹配 selector 的元素。" };
  element.scrollIntoView({ block: "center", inline: "nearest", behavior: "instant" });
  const control = element instanceof HTMLElement || element instanceof SVGElement ? element : undefined;
  if (action === "focus") control?.focus({ preventScroll: true });
  if (action === "click") clickOn(element);
  if (action === "fill") {
    control?.focus({ preventScroll: true });
    const written = write(element, text);
    if (!written.ok) {
      const isField = element instanceof HTMLSelectElement;
      return isField ? written : { ok: false, error: "目标不是 input、textarea 或 contenteditable。" };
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

export function clickOn(element: Element): boolean {
  if (element.matches(":disabled")) return false;
  if (element instanceof HTMLElement) element.click();
  else element.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, composed: true }));
  return true;
}
