import { followDrag } from "../follow-drag";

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
  /** The tab was let go outside the window, at this place of the screen. */
  dropOutside(x: number, y: number): void;
  below: DropPlace;
}

/**
 * Follows a press on a tab until it is over. Once the pointer has left the spot, the tab goes with it, and the others
 * make room.
 */
export function followTabDrag(press: PointerEvent, { strip, tab, moveTo, cancel, dropOutside, below }: TabDrag): void {
  const gripX = press.clientX - tab.getBoundingClientRect().left;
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
    cancelAnimationFrame(frame);
    below.hide();
    tab.style.translate = "";
    delete tab.dataset.tabDragging;
  }
  function giveUp(): void {
    cancel();
    finish();
  }

  followDrag(press, strip, {
    move({ clientX, clientY }) {
      pointerX = clientX;
      tab.dataset.tabDragging = "true";
      if (below.show(clientX, clientY) !== isBelow) {
        isBelow = !isBelow;
        tab.style.translate = "";
        if (isBelow) cancel();
      }
      if (!frame) follow();
    },
    drop({ clientX, clientY, screenX, screenY }) {
      const isInside = clientX >= 0 && clientY >= 0 && clientX < innerWidth && clientY < innerHeight;
      if (isBelow && isInside) below.drop();
      if (isInside) return finish();
      giveUp();
      dropOutside(screenX, screenY);
    },
    cancel: giveUp,
  });
}
