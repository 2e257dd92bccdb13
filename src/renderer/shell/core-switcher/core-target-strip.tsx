/*
 * Draws the targets and one last settings entry as a single row of buttons, of which at most one
 * is open. Hover, focus and the current id decide together which one that is, and the closed marks
 * take their height from their distance to it. Arrow keys move the real focus, and the focus
 * handler then updates the state. Unusable buttons stay focusable and only ignore the click.
 */
import type { CoreTarget, CoreTargetSnapshot } from "@riziro/shared";
import { useState, type KeyboardEvent } from "react";
import { canChoose, canRetry } from "../../state/core-target/core-rules";

const MANAGE = "manage";

interface CoreTargetStripProps {
  state: CoreTargetSnapshot;
  isBusy: boolean;
  onSelect(target: CoreTarget): void;
  onManage(): void;
}

/** All targets as marks in a row. The one under the pointer or the focus opens and shows its name. */
export function CoreTargetStrip({ state, isBusy, onSelect, onManage }: CoreTargetStripProps) {
  const [hovered, setHovered] = useState<string | null>(null);
  const [focused, setFocused] = useState<string | null>(null);
  const { targets, currentId, startup } = state;
  // The pointer outranks the focus, and with neither the current target is open. The handlers
  // below therefore clear hovered whenever the focus should win.
  const expanded = hovered ?? focused ?? currentId;
  const items = [
    ...targets.map((target) => ({
      id: target.id,
      name: target.name,
      label: canRetry(state, target) ? `重试连接 ${target.name}` : target.name,
      isUsable: !isBusy && canChoose(state, target),
      run: () => onSelect(target),
    })),
    { id: MANAGE, name: "设置内核", label: "设置内核", isUsable: true, run: onManage },
  ];
  // This is -1 when no entry has the expanded id. The closed marks other than the current one then
  // pass Infinity to markAt and get its faintest form.
  const place = items.findIndex(({ id }) => id === expanded);

  function move(event: KeyboardEvent<HTMLElement>): void {
    const buttons = [...event.currentTarget.querySelectorAll("button")];
    const from = buttons.indexOf(event.target as HTMLButtonElement);
    // With four buttons, ArrowRight on the last gives 4, and 4 % 4 is 0, the first. ArrowLeft on
    // the first gives -1, which the remainder keeps and at() reads as the last, just as for End. A
    // key outside this table gives undefined and keeps its default action.
    const to = { ArrowLeft: from - 1, ArrowRight: from + 1, Home: 0, End: -1 }[event.key];
    if (to === undefined) return;
    event.preventDefault();
    // Home on the first button moves no focus, so onFocus does not run. Clearing the hover here
    // still lets the focused button open.
    setHovered(null);
    buttons.at(to % buttons.length)?.focus();
  }

  return (
    <div
      role="group"
      aria-label="切换 Core"
      aria-busy={isBusy || startup === "restoring"}
      onKeyDown={move}
      onPointerLeave={() => {
        // A clicked button can keep the focus after the pointer has gone, so both are cleared and
        // the row falls back to the current target.
        setHovered(null);
        setFocused(null);
      }}
      className="flex h-8 gap-1 overflow-x-auto [scrollbar-width:none]"
    >
      {items.map(({ id, name, label, isUsable, run }, index) => {
        const isExpanded = id === expanded;
        return (
          <button
            key={id}
            type="button"
            aria-label={label}
            aria-pressed={id === currentId}
            aria-disabled={!isUsable}
            data-expanded={isExpanded || undefined}
            // Whoever opens the strip begins at the current Core.
            tabIndex={id === (focused ?? currentId) ? 0 : -1}
            onPointerEnter={() => setHovered(id)}
            onFocus={() => {
              setHovered(null);
              setFocused(id);
            }}
            onBlur={() => setFocused(null)}
            onClick={() => isUsable && run()}
            className={`flex shrink-0 items-center justify-center rounded-md transition-[width,background-color] duration-200 motion-reduce:transition-none ${isExpanded ? "w-32 bg-primary px-2 text-control text-primary-foreground" : "w-4"}`}
          >
            {isExpanded ? (
              <span className="truncate">{name}</span>
            ) : (
              <span
                aria-hidden
                className={`w-0.5 rounded-full bg-foreground transition-all duration-200 motion-reduce:transition-none ${id === currentId ? "h-3.5" : markAt(place < 0 ? Infinity : Math.abs(index - place))}`}
              />
            )}
          </button>
        );
      })}
    </div>
  );
}

/** The nearer to the open one, the taller and stronger. */
function markAt(distance: number): string {
  // With the open button at index 2 of six, indexes 1 and 3 are at distance 1, indexes 0 and 4 at
  // distance 2, and index 5 gets the last form.
  if (distance === 1) return "h-3.5 opacity-60";
  return distance === 2 ? "h-3 opacity-40" : "h-2.5 opacity-25";
}
