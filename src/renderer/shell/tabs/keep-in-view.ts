/** The whole tab is seen, with its close button: now, and while it or its strip changes its size. */
export function keepInView(strip: HTMLElement, tab: HTMLElement): () => void {
  // What counts is the tab's place, for a tab that is still sliding there is seen elsewhere.
  function show(): void {
    const { offsetLeft, offsetWidth } = tab;
    const least = offsetLeft + offsetWidth - strip.clientWidth;
    strip.scrollLeft = Math.min(Math.max(strip.scrollLeft, least), offsetLeft);
  }
  // The observer tells of the first size too.
  const sizes = new ResizeObserver(show);
  sizes.observe(strip);
  sizes.observe(tab);
  return () => sizes.disconnect();
}
