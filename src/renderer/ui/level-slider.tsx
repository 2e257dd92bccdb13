/*
 * Draws a slider over a short ordered list of levels and reckons in places within that list, not
 * in values. During a drag the place under the pointer is kept in `dragged`, which goes before the
 * chosen one in all that is drawn; letting go clears it and hands the level to `onChange`. Keys
 * choose directly. The chosen value belongs to the caller, so the thumb springs back unless the
 * new one is passed in again.
 */
import { useRef, useState, type PointerEvent } from "react";
import { Field } from "./field";

/**
 * In pixels, and tied to the classes below: the thumb of 22 and an inset of 2 on either side make
 * the track's height of 26.
 */
const thumbInset = 2;
const thumbSize = 22;

interface LevelSliderProps<Value extends string> {
  label?: string;
  /** For a slider that nothing visible names. */
  "aria-label"?: string;
  /** From the least to the most. */
  levels: readonly { value: Value; label: string }[];
  /** None when nothing is chosen yet. */
  value: Value | undefined;
  /** What holds then. */
  unchosen?: string;
  /** Once for every choice: when the pointer lets go, and for each key. */
  onChange(value: Value): void;
  /** The level under the pointer during a drag, null after it. */
  onHover?(value: Value | null): void;
  disabled?: boolean;
}

/** A few levels from little to much. */
export function LevelSlider<Value extends string>(props: LevelSliderProps<Value>) {
  const { levels, value, unchosen = "未选择", disabled = false, onHover } = props;
  const track = useRef<HTMLDivElement>(null);
  const [dragged, setDragged] = useState<number | null>(null);
  const last = levels.length - 1;
  // This is -1 when nothing is chosen or the value is not among the levels; then neither the fill
  // nor the thumb is drawn.
  const chosen = levels.findIndex((level) => level.value === value);
  const shown = dragged ?? chosen;
  // The thumb's centre travels between 13px from the left and 13px from the right. With five
  // levels on a track of 226px, place 1 stands at 13 + 1/4 * 200 = 63px. A single level stands at
  // the right end, which also avoids dividing by zero.
  const centre = (place: number) =>
    `calc(${thumbInset + thumbSize / 2}px + ${last > 0 ? place / last : 1} * (100% - ${2 * thumbInset + thumbSize}px))`;

  // The nearest level, held at the ends when the pointer goes beyond them: with five levels, 60%
  // of the width gives 2.4 and so place 2.
  function placeUnder({ clientX }: PointerEvent): number {
    const { left, width } = track.current!.getBoundingClientRect();
    return Math.round(Math.min(1, Math.max(0, (clientX - left) / width)) * last);
  }
  function drag(event: PointerEvent) {
    const place = placeUnder(event);
    // Many moves stay on one level; `onHover` hears only of a change.
    if (place === dragged) return;
    setDragged(place);
    onHover?.(levels[place]!.value);
  }
  function endDrag() {
    setDragged(null);
    onHover?.(null);
  }
  function choose(place: number) {
    // Choosing what is already chosen tells nobody. The second check covers an empty list, where
    // End leads to -1.
    if (place !== chosen && levels[place]) props.onChange(levels[place].value);
  }

  return (
    <Field label={props.label} name={props["aria-label"]}>
      {(marks) => (
        <div
          {...marks}
          ref={track}
          role="slider"
          tabIndex={disabled ? -1 : 0}
          aria-label={props["aria-label"]}
          aria-disabled={disabled || undefined}
          aria-valuemin={0}
          aria-valuemax={last}
          aria-valuenow={Math.max(0, shown)}
          aria-valuetext={levels[shown]?.label ?? unchosen}
          onPointerDown={(event) => {
            if (disabled || last < 1 || event.button !== 0) return;
            // With the capture, moves and the release still arrive here after the pointer has left
            // the track.
            track.current!.setPointerCapture(event.pointerId);
            drag(event);
          }}
          onPointerMove={(event) => dragged !== null && drag(event)}
          onPointerUp={(event) => {
            // No drag has begun if the press was refused, as with another button than the main
            // one.
            if (dragged === null) return;
            endDrag();
            choose(placeUnder(event));
          }}
          onPointerCancel={() => dragged !== null && endDrag()}
          onKeyDown={(event) => {
            // With nothing chosen yet, `chosen` is -1 and each of the arrows leads to place 0.
            const places: Record<string, number> = {
              ArrowRight: Math.min(last, chosen + 1),
              ArrowUp: Math.min(last, chosen + 1),
              ArrowLeft: Math.max(0, chosen - 1),
              ArrowDown: Math.max(0, chosen - 1),
              Home: 0,
              End: last,
            };
            const place = places[event.key];
            if (disabled || place === undefined) return;
            event.preventDefault();
            choose(place);
          }}
          className="relative h-6.5 w-full touch-none rounded-full bg-muted aria-disabled:opacity-50"
        >
          {shown >= 0 && (
            <div
              className="absolute inset-y-0 left-0 rounded-full bg-primary transition-[width]"
              style={{ width: `calc(${centre(shown)} + ${thumbSize / 2 + thumbInset}px)` }}
            />
          )}
          {levels.map((level, place) => (
            <span
              key={level.value}
              className={`absolute top-1/2 size-1 -translate-1/2 rounded-full ${place < shown ? "bg-primary-foreground/60" : "bg-foreground/30"} ${place === shown ? "invisible" : ""}`}
              style={{ left: centre(place) }}
            />
          ))}
          {shown >= 0 && (
            <span
              className="absolute top-1/2 size-5.5 -translate-1/2 rounded-full bg-knob shadow-raised transition-[left]"
              style={{ left: centre(shown) }}
            />
          )}
        </div>
      )}
    </Field>
  );
}
