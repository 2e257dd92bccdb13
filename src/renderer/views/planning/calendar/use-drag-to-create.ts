/*
 * Turns pointer movement over a day's column into a span of minutes. The handlers of all days
 * share one ref for the drag in progress and one state for the span to be drawn. Pressing starts a
 * drag, moving far enough makes the selection follow, and letting go reports it through
 * `onSelected`. The selection then stays until `clear`, a click or another drag replaces it.
 */
import { useRef, useState, type PointerEvent } from "react";

const MINUTES_OF_DAY = 24 * 60;
/** Where a selection begins and ends. */
const STEP = 15;

export interface MinuteSelection {
  day: number;
  startMinute: number;
  endMinute: number;
}

interface Drag {
  day: number;
  pointerId: number;
  startY: number;
  anchor: number;
  /**
   * Stays true once set, so coming back close to the start still counts as a drag.
   */
  isDrag: boolean;
}

/** Dragging over free time chooses the span of a new event. A mere click chooses nothing. */
export function useDragToCreate(hourHeight: number, onSelected: (selection: MinuteSelection) => void) {
  const drag = useRef<Drag>(null);
  const [selection, setSelection] = useState<MinuteSelection | null>(null);

  const minuteUnder = ({ clientY, currentTarget }: PointerEvent<HTMLElement>) =>
    Math.min(Math.max(((clientY - currentTarget.getBoundingClientRect().top) / hourHeight) * 60, 0), MINUTES_OF_DAY);
  // Rounds outwards, whichever way the drag goes: from minute 610 up to 580 gives 570 to 615. The
  // 1 makes a span that begins and ends at minute 0 end at 15.
  const selectionTo = ({ day, anchor }: Drag, minute: number): MinuteSelection => ({
    day,
    startMinute: Math.floor(Math.min(anchor, minute) / STEP) * STEP,
    endMinute: Math.min(Math.ceil(Math.max(anchor, minute, 1) / STEP) * STEP, MINUTES_OF_DAY),
  });
  const isTheDrag = (event: PointerEvent, day: number) =>
    drag.current?.day === day && drag.current.pointerId === event.pointerId ? drag.current : null;

  return {
    selection,
    clear: () => setSelection(null),
    handlers: (day: number) => ({
      onPointerDown(event: PointerEvent<HTMLElement>) {
        if (event.button !== 0 || (event.target as Element).closest("[data-calendar-item]")) return;
        // Later events keep coming to this column even when the pointer leaves it, so `day` and
        // `currentTarget` stay those of the start.
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = {
          day,
          pointerId: event.pointerId,
          startY: event.clientY,
          anchor: minuteUnder(event),
          isDrag: false,
        };
      },
      onPointerMove(event: PointerEvent<HTMLElement>) {
        const current = isTheDrag(event, day);
        if (!current) return;
        // A sixth of an hour's height is ten minutes, or 8 pixels when an hour has 48.
        current.isDrag ||= Math.abs(event.clientY - current.startY) >= hourHeight / 6;
        if (current.isDrag) setSelection(selectionTo(current, minuteUnder(event)));
      },
      onPointerUp(event: PointerEvent<HTMLElement>) {
        const current = isTheDrag(event, day);
        drag.current = null;
        if (!current) return;
        if (!current.isDrag && Math.abs(event.clientY - current.startY) < hourHeight / 6) return setSelection(null);
        const chosen = selectionTo(current, minuteUnder(event));
        setSelection(chosen);
        onSelected(chosen);
      },
      onPointerCancel() {
        drag.current = null;
        setSelection(null);
      },
    }),
  };
}
