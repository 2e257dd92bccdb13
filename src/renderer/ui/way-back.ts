import { focusableIn } from "../lib/focusable";

/** A list can hear of a deletion only after the question has gone. */
const LATE_NEWS_MS = 2_000;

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
  function focusSuccessor(): void {
    const place = places.find(({ parent }) => parent.isConnected);
    // Somebody may have given the focus to something better.
    if (!place || place.parent === document.body || !document.activeElement?.contains(place.parent)) return;
    const { children } = place.parent;
    const successor = children[Math.min(place.index, children.length - 1)] ?? place.parent;
    const next = focusableIn(successor)[0] ?? focusableIn(place.parent)[0];
    next?.focus();
  }

  return () => {
    if (!opener?.isConnected) return focusSuccessor();
    opener.focus();
    const watch = new MutationObserver(() => {
      if (opener.isConnected) return;
      watch.disconnect();
      focusSuccessor();
    });
    watch.observe(document.body, { childList: true, subtree: true });
    setTimeout(() => watch.disconnect(), LATE_NEWS_MS);
  };
}
