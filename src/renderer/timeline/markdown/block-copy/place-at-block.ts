const stepPx = 8;

/**
 * Places a toolbar at the right end of a block's upper edge. In a narrow text something else stands there; what can be
 * clicked stays free, if there is any other place at the block.
 */
export function placeAtBlock(toolbar: HTMLElement, block: HTMLElement, root: HTMLElement): void {
  const room = root.getBoundingClientRect();
  const { top, bottom } = block.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = toolbar;
  const targets = [...root.querySelectorAll("a, button, [role=link]")]
    .filter((target) => !toolbar.contains(target))
    .flatMap((target) => [...target.getClientRects()])
    .filter((target) => target.bottom > top - height && target.top < bottom + height);
  const isFree = (x: number, y: number) =>
    targets.every(
      ({ left, right, top, bottom }) => right <= x || left >= x + width || bottom <= y || top >= y + height,
    );

  const rightmost = room.right - width;
  const places = [top - height, bottom].flatMap((y) =>
    Array.from({ length: Math.max(1, Math.floor((room.width - width) / stepPx)) }, (_, step) => ({
      x: rightmost - step * stepPx,
      y,
    })),
  );
  const { x, y } = places.find((place) => isFree(place.x, place.y)) ?? places[0]!;
  // From the right, since it grows when the pointer is on it.
  Object.assign(toolbar.style, { top: `${y - room.top}px`, right: `${room.right - x - width}px` });
}
