/** When a panel that tells more about something opens and closes: by a resting pointer, the focus or a long press. */

/** A pointer that stays within this distance rests. */
const REST_DISTANCE = 12;
const TOUCH_TOLERANCE = 10;
/** Time to cross the gap between the anchor and the panel. */
const LEAVE_DELAY_MS = 160;
const FADE_MS = 80;

interface Pointer {
  clientX: number;
  clientY: number;
  buttons?: number;
}

/** Where the thing stands that the panel is about, if it is still there. Asked whenever the panel is placed. */
type FindAnchor = () => DOMRect | undefined;

export interface ShownPanel {
  findAnchor: FindAnchor;
  isLeaving: boolean;
}

export type HoverIntent = ReturnType<typeof createHoverIntent>;

export function createHoverIntent(openDelayMs: number, show: (panel: ShownPanel | null) => void) {
  let shown: ShownPanel | null = null;
  /** What the user is about to look at. */
  let wanted: FindAnchor | null = null;
  /** The user has said no, which holds until they come anew. */
  let isDismissed = false;
  let restsAt: Pointer | null = null;
  let touchedAt: Pointer | null = null;
  let wasLongPress = false;
  /** Only one thing is ever about to happen. */
  let timer: ReturnType<typeof setTimeout> | undefined;

  function set(next: ShownPanel | null) {
    clearTimeout(timer);
    show((shown = next));
  }
  function after(delayMs: number, action: () => void) {
    clearTimeout(timer);
    timer = setTimeout(action, delayMs);
  }
  const open = () => set(wanted && { findAnchor: wanted, isLeaving: false });
  function fade() {
    set(shown && { ...shown, isLeaving: true });
    if (shown) after(FADE_MS, () => set(null));
  }
  function close() {
    wanted = touchedAt = null;
    set(null);
  }
  function arrive(findAnchor: FindAnchor) {
    wanted = findAnchor;
    isDismissed = false;
    if (shown) open();
    else after(openDelayMs, open);
  }
  const distance = (a: Pointer, b: Pointer) => Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY);

  return {
    enter(findAnchor: FindAnchor, pointer: Pointer) {
      if (pointer.buttons) return;
      restsAt = pointer;
      arrive(findAnchor);
    },
    /** Also serves for entering. */
    move(findAnchor: FindAnchor, pointer: Pointer) {
      const rests = wanted && restsAt && distance(restsAt, pointer) <= REST_DISTANCE;
      if ((shown && wanted) || isDismissed || rests || pointer.buttons) return;
      restsAt = pointer;
      arrive(findAnchor);
    },
    leave() {
      wanted = null;
      isDismissed = false;
      if (!shown) clearTimeout(timer);
      else if (!shown.isLeaving) after(LEAVE_DELAY_MS, fade);
    },
    focus: arrive,
    enterPanel: () => set(shown && { ...shown, isLeaving: false }),
    dismiss() {
      wanted = null;
      isDismissed = true;
      fade();
    },
    close,

    touchStart(findAnchor: FindAnchor, finger: Pointer) {
      close();
      wanted = findAnchor;
      touchedAt = finger;
      wasLongPress = false;
      after(openDelayMs, () => {
        wasLongPress = true;
        open();
      });
    },
    touchMove(finger: Pointer) {
      if (touchedAt && distance(touchedAt, finger) > TOUCH_TOLERANCE) close();
    },
    /** Answers whether it was a long press, which must not also count as a tap. */
    touchEnd(): boolean {
      if (!wasLongPress) close();
      touchedAt = null;
      return wasLongPress;
    },
  };
}
