const focusable = [
  "button:enabled",
  "a[href]",
  "input:enabled",
  "select:enabled",
  "textarea:enabled",
  "[tabindex]:not([tabindex='-1'])",
].join();

/** What the Tab key can reach in a part of the page, in its order. */
export function focusableIn(region: ParentNode, without?: string): HTMLElement[] {
  return [...region.querySelectorAll<HTMLElement>(focusable)].filter(
    (element) => isVisible(element) && !(without && element.matches(without)),
  );
}

/** The element itself, or what the Tab key reaches first in it. */
export const firstFocusableOf = (element: Element): HTMLElement | undefined =>
  element instanceof HTMLElement && element.matches(focusable) && isVisible(element)
    ? element
    : focusableIn(element)[0];

export function isVisible(element: HTMLElement): boolean {
  return element.checkVisibility() && !element.closest("[aria-hidden=true], [inert]");
}

/** Whether somebody writes there. */
export function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false;
  if (target.isContentEditable || target instanceof HTMLTextAreaElement) return true;
  return target instanceof HTMLInputElement && !withoutText.has(target.type);
}

const withoutText: ReadonlySet<string> = new Set([
  "button",
  "checkbox",
  "color",
  "file",
  "image",
  "radio",
  "range",
  "reset",
  "submit",
]);
