/*
 * Draws one entry of the right strip, a tab or the file panel alike: a button that selects it,
 * with a close button beside it. A middle click closes it as well. Further props go to the outer
 * div, among them the press that begins a drag, and the close button stops its own presses before
 * they get there.
 */
import { X } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { IconButton } from "../../../ui/icon-button";
import { Tooltip } from "../../../ui/tooltip";

/**
 * A div has an onSelect already, for selected text; it is left out so that the name can stand for
 * a callback without an event.
 */
interface StripTabProps extends Omit<ComponentProps<"div">, "onSelect"> {
  icon: ReactNode;
  title: string;
  tooltip?: string;
  isSelected: boolean;
  onSelect(): void;
  onClose(): void;
}

/** What stands in the strip of the right surface. */
export function StripTab({ icon, title, tooltip, isSelected, onSelect, onClose, ...place }: StripTabProps) {
  // The caller's props come first, so the mouse handlers and data-selected set here win over them.
  // Only the selected entry is reached with Tab; the arrow keys of the strip lead to the others.
  return (
    <div
      {...place}
      data-selected={isSelected || undefined}
      role="presentation"
      // The middle button would begin to scroll, and on Linux paste into the composer when it is let go.
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onMouseUp={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && onClose()}
      className={`group flex h-7 max-w-40 shrink-0 items-center rounded-md text-control transition-colors data-tab-dragging:cursor-grabbing data-tab-dragging:opacity-40 ${
        isSelected ? "bg-selected" : "text-muted-foreground hover:bg-hover hover:text-foreground"
      }`}
    >
      <Tooltip text={tooltip} side="bottom">
        <button
          type="button"
          aria-pressed={isSelected}
          aria-keyshortcuts="Delete"
          tabIndex={isSelected ? 0 : -1}
          onClick={onSelect}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pr-1 pl-2 focus-visible:-outline-offset-2"
        >
          {icon}
          <span className="min-w-0 flex-1 py-2 text-left one-line">{title}</span>
        </button>
      </Tooltip>
      <span
        data-right-tab-close
        onPointerDown={(event) => event.stopPropagation()}
        className={`mr-0.5 flex transition-opacity group-hover:opacity-100 ${isSelected ? "opacity-60" : "opacity-0"}`}
      >
        <IconButton
          size="small"
          data-presses="each"
          tabIndex={-1}
          label={`关闭 ${title}`}
          icon={<X />}
          onClick={onClose}
        />
      </span>
    </div>
  );
}
