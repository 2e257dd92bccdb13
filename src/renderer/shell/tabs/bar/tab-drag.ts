/** A press that moves no farther is a click. */
const tolerance = 5;
/** So near to an end of the strip, the strip scrolls under the dragged tab. */
const scrollZone = 32;
const scrollStep = 10;

/** Where else than in its bar a tab can be put. */
export interface DropPlace {
  /** Shows what letting go here would do; false where that is nothing. */
  show(x: number, y: number): boolean;
  hide(): void;
  drop(): void;
}

interface TabDrag {
  strip: HTMLElement;
  tab: HTMLElement;
  /** Puts the tab at a place of the bar, at once. */
  moveTo(place: number): void;
  /** The user has changed their mind. */
  cancel(): void;
  /** It was let go outside the window, at this place of the screen. */
  dropOutside(x: number, y: number): void;
  below: DropPlace;
}

/**
 * Follows a press on a tab until it is over. Once the pointer has left the spot, the tab goes with it, the others make
 * room, and the click that ends the drag is nobody's.
 */
export function followTabDrag(press: PointerEvent, { strip, tab, moveTo, cancel, dropOutside, below }: TabDrag): void {
  const gripX = press.clientX - tab.getBoundingClientRect().left;
  const end = new AbortController();
  const options = { capture: true, signal: end.signal };
  let pointerX = press.clientX;
  let frame = 0;
  let isBelow = false;

  function follow(): void {
    frame = requestAnimationFrame(follow);
    if (isBelow) return;
    const { left, right } = strip.getBoundingClientRect();
    if (pointerX < left + scrollZone) strip.scrollLeft -= scrollStep;
    else if (pointerX > right - scrollZone) strip.scrollLeft += scrollStep;

    const wanted = pointerX - gripX - left + strip.scrollLeft;
    const middle = wanted + tab.offsetWidth / 2;
    const others = [...strip.querySelectorAll<HTMLElement>("[data-tab-id]")].filter((other) => other !== tab);
    moveTo(others.filter(({ offsetLeft, offsetWidth }) => offsetLeft + offsetWidth / 2 < middle).length);
    const last = strip.scrollWidth - tab.offsetWidth;
    tab.style.translate = `${Math.min(Math.max(wanted, 0), last) - tab.offsetLeft}px`;
  }
  function finish(): void {
    end.abort();
    if (!frame) return;
    cancelAnimationFrame(frame);
    below.hide();
    tab.style.translate = "";
    delete tab.dataset.tabDragging;
    const swallow = (click: Event) => click.stopPropagation();
    window.addEventListener("click", swallow, true);
    setTimeout(() => window.removeEventListener("click", swallow, true));
  }
  function giveUp(): void {
    if (frame) cancel();
    finish();
  }

  window.addEventListener(
    "pointermove",
    ({ clientX, clientY }) => {
      pointerX = clientX;
      const isStill = Math.max(Math.abs(clientX - press.clientX), Math.abs(clientY - press.clientY)) <= tolerance;
      if (!frame && isStill) return;
      tab.dataset.tabDragging = "true";
      if (below.show(clientX, clientY) !== isBelow) {
        isBelow = !isBelow;
        tab.style.translate = "";
        if (isBelow) cancel();
      }
      if (!frame) follow();
    },
    options,
  );
  window.addEventListener(
    "pointerup",
    ({ clientX, clientY, screenX, screenY }) => {
      const isInside = clientX >= 0 && clientY >= 0 && clientX < innerWidth && clientY < innerHeight;
      if (frame && isBelow && isInside) below.drop();
      if (!frame || isInside) return finish();
      giveUp();
      dropOutside(screenX, screenY);
    },
    options,
  );
  window.addEventListener("pointercancel", giveUp, options);
  window.addEventListener("blur", ({ target }) => target === window && giveUp(), options);
  window.addEventListener(
    "keydown",
    (event) => {
      if (!frame || event.key !== "Escape") return;
      event.stopPropagation();
      giveUp();
    },
    options,
  );
}
