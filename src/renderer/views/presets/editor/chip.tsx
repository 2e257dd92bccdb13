/*
 * Draws a small toggle button with a tooltip, whose mark and state belong to its parent. A click
 * merely calls back.
 */
import { Check } from "lucide-react";
import { Tooltip } from "../../../ui/tooltip";

interface ChipProps {
  label: string;
  tooltip: string;
  isMarked: boolean;
  /** "warning": the mark takes something away. */
  tone?: "primary" | "warning";
  /**
   * Fades the chip while it is unmarked; a marked one keeps its full strength.
   */
  isDimmed?: boolean;
  /** It cannot be changed here. */
  isFixed?: boolean;
  onClick(): void;
}

/**
 * Tailwind finds classes by reading the source text, so each is written out whole and not put
 * together from the tone.
 */
const marks = {
  primary: "aria-pressed:border-primary/40 aria-pressed:bg-primary-soft aria-pressed:text-primary",
  warning: "aria-pressed:border-warning/40 aria-pressed:bg-warning-soft aria-pressed:text-warning",
};

/** One of many values that can be marked. */
export function Chip({ label, tooltip, isMarked, tone = "primary", isDimmed, isFixed, onClick }: ChipProps) {
  // A fixed chip loses its click handler but not the disabled attribute's opposite, focus:
  // aria-disabled leaves it reachable by keyboard. The type "button" keeps a click from submitting
  // a form around it.
  return (
    <Tooltip text={tooltip}>
      <button
        type="button"
        aria-pressed={isMarked}
        aria-disabled={isFixed}
        onClick={isFixed ? undefined : onClick}
        className={`flex h-7 max-w-full items-center gap-1 rounded-md border border-border bg-field px-2 text-caption transition-colors live:hover:bg-hover disabled:opacity-60 aria-disabled:opacity-60 ${marks[tone]} ${isDimmed && !isMarked ? "opacity-50" : ""}`}
      >
        {isMarked && <Check aria-hidden className="size-3.5 shrink-0" />}
        <span className="one-line">{label}</span>
      </button>
    </Tooltip>
  );
}
