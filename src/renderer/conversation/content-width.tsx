/*
 * Lets the user set the width of the message column by dragging a grip, with the arrow keys or by
 * a double click. While a drag runs, its width lives in `dragAtom` and overrides the stored
 * setting for every reader of `chatContentWidthAtom`. Letting go saves that width and clears the
 * drag, so the settings are written once per drag rather than at each move.
 */
import { CHAT_CONTENT_WIDTH } from "@riziro/shared/settings";
import { atom, useAtom, useAtomValue, useSetAtom } from "jotai";
import type { KeyboardEvent, PointerEvent } from "react";
import { appSettingsAtom, updateAppSettingsAtom } from "../state/settings/app-settings";

const { minimum, standard, maximum } = CHAT_CONTENT_WIDTH;
const keyStep = 24;

/** Only where the drag ends is saved. */
const dragAtom = atom<{ side: Side; width: number } | null>(null);
export const chatContentWidthAtom = atom((get) => get(dragAtom)?.width ?? get(appSettingsAtom).chatContentWidth);

type Side = "left" | "right";

const clamp = (width: number) => Math.round(Math.max(minimum, Math.min(maximum, width)));

/**
 * The free space on one side of the centred column, less a small distance that sets the grip into
 * it.
 */
const margin = "(100% - var(--chat-width)) / 2 - var(--spacing) * 1.5";
/** In a view without margins the left grip stays within reach, and the right one gives way to minimap and scrollbar. */
const places = {
  left: { left: `max(0px, ${margin})`, width: "calc(var(--spacing) * 3)" },
  right: {
    right: `max(var(--spacing), ${margin})`,
    width: `clamp(0px, ${margin} - var(--spacing) * 8, var(--spacing) * 3)`,
  },
};

/** A grip beside the column of messages. Its parent is as wide as the view, and says `--chat-width`. */
export function ContentWidthHandle({ side }: { side: Side }) {
  const width = useAtomValue(chatContentWidthAtom);
  const [drag, setDrag] = useAtom(dragAtom);
  const updateSettings = useSetAtom(updateAppSettingsAtom);
  // Turns a move to the right into growth for the right grip and shrinkage for the left.
  const outwards = side === "left" ? -1 : 1;
  const isDragging = drag?.side === side;
  const save = (next: number) => void updateSettings({ chatContentWidth: clamp(next) });

  function follow({ currentTarget, pointerId, clientX, movementX }: PointerEvent): void {
    // Capture marks a press that began on this grip. A drag starts only with a real sideways move,
    // so a plain or double click saves no width of its own.
    if (!currentTarget.hasPointerCapture(pointerId) || (!isDragging && movementX === 0)) return;
    const { left, right } = currentTarget.parentElement!.getBoundingClientRect();
    // The column is centred, so its width is twice the distance from the middle to the pointer. In
    // a view from 0 to 1000, a pointer at 900 on the right or at 100 on the left gives 800, before
    // clamping.
    setDrag({ side, width: clamp(2 * outwards * (clientX - (left + right) / 2)) });
  }
  function onKeyDown(event: KeyboardEvent): void {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!direction) return;
    event.preventDefault();
    event.stopPropagation();
    // On the left grip, the left arrow gives -1 * -1 * 24 and so widens the column.
    save(width + direction * outwards * keyStep);
  }

  return (
    <div
      role="separator"
      aria-orientation="vertical"
      aria-label="拖动调整对话内容宽度，双击复位"
      aria-valuenow={width}
      aria-valuemin={minimum}
      aria-valuemax={maximum}
      title="拖动调整对话宽度，双击复位"
      // To the keys one is as good as two.
      tabIndex={side === "left" ? 0 : -1}
      onPointerDown={({ button, currentTarget, pointerId }) =>
        button === 0 && currentTarget.setPointerCapture(pointerId)
      }
      onPointerMove={follow}
      onLostPointerCapture={() => {
        // Losing the capture ends a drag however that comes about, so saving here covers more than
        // a normal release.
        if (isDragging) save(width);
        setDrag(null);
      }}
      onDoubleClick={() => save(standard)}
      onKeyDown={onKeyDown}
      style={places[side]}
      className={`absolute top-1/2 z-10 flex h-40 -translate-y-1/2 cursor-col-resize touch-none items-center justify-center rounded-sm transition-opacity select-none hover:opacity-100 focus-visible:opacity-100 ${isDragging ? "" : "opacity-0"}`}
    >
      <span className={`h-12 w-1 max-w-full rounded-full ${isDragging ? "bg-primary" : "bg-outline"}`} />
      {isDragging && (
        <span
          className={`absolute top-6 rounded-sm bg-tooltip px-2 py-1 text-caption text-tooltip-foreground tabular-nums ${side === "left" ? "left-0" : "right-0"}`}
        >
          {width}px
        </span>
      )}
    </div>
  );
}
