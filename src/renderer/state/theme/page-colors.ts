/**
 * Tells whenever the page may have other colours, and ends that: a theme is a class of the page, and a skin a style sheet
 * that has just been put in, which can be long after its theme was chosen.
 */
export function followPageColors(changed: () => void): () => void {
  const changes = new MutationObserver(changed);
  changes.observe(document.documentElement, { attributeFilter: ["class", "style", "data-theme"] });
  changes.observe(document.head, { childList: true });
  return () => changes.disconnect();
}
