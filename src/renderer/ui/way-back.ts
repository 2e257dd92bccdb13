import { focusableIn } from "../lib/focusable";

/**
 * Remembers where the focus is. What it returns gives it back: to the same element or, when that has gone with what
 * was deleted, to what stands in its place now.
 */
export function rememberFocus(): () => void {
  const opener = document.activeElement as HTMLElement | null;
  const places: { parent: Element; index: number }[] = [];
  for (let element: Element | null = opener; element?.parentElement; element = element.parentElement) {
    places.push({ parent: element.parentElement, index: [...element.parentElement.children].indexOf(element) });
  }
  return () => {
    if (opener?.isConnected) return opener.focus();
    const place = places.find(({ parent }) => parent.isConnected);
    if (!place || place.parent === document.body) return;
    const { children } = place.parent;
    const successor = children[Math.min(place.index, children.length - 1)] ?? place.parent;
    const next = focusableIn(successor)[0] ?? focusableIn(place.parent)[0];
    next?.focus();
  };
}
