/** The whole tab is seen, with its close button: now, and while it or its strip changes its size. */
export function keepInView(strip: HTMLElement, tab: Element): () => void {
  // It tells of the first size too.
  const sizes = new ResizeObserver(() => tab.scrollIntoView({ block: "nearest", inline: "nearest" }));
  sizes.observe(strip);
  sizes.observe(tab);
  return () => sizes.disconnect();
}
