/** What a step points at, as far as the person can see it. */
export function findTourTarget(name: string): HTMLElement | undefined {
  // Several elements may carry the same mark; the first visible one in document order is taken.
  return [...document.querySelectorAll<HTMLElement>(`[data-tour="${name}"]`)].find((element) =>
    isTourTargetVisible(element, element.getBoundingClientRect()),
  );
}

function isTourTargetVisible(element: Element, { left, top, right, bottom }: DOMRect): boolean {
  if (!element.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false;
  // Each clipping ancestor cuts the rectangle down further. Inside a parent collapsed to width 0,
  // right ends up no greater than left, and the element counts as unseen.
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    // Parents that only scroll are passed over, so a target scrolled out of sight still counts and
    // can be scrolled to.
    if (!getComputedStyle(parent).overflow.includes("hidden")) continue;
    const around = parent.getBoundingClientRect();
    left = Math.max(left, around.left);
    top = Math.max(top, around.top);
    right = Math.min(right, around.right);
    bottom = Math.min(bottom, around.bottom);
  }
  return right > left && bottom > top;
}
