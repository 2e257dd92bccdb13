import { cva } from "class-variance-authority";
import type { ComponentProps, MouseEvent, ReactNode } from "react";
import { BusyLine } from "./busy-line";
import { useSurroundingRow } from "./field";
import { Spinner } from "./spinner";
import { Tooltip } from "./tooltip";

const look = cva(
  "relative inline-flex max-w-full shrink-0 items-center justify-center gap-1.5 rounded-md font-medium whitespace-nowrap transition-colors disabled:opacity-50",
  {
    variants: {
      kind: {
        primary: "shadow-raised forced-colors:border",
        ordinary: "border border-line bg-field live:hover:bg-field-hover live:active:bg-field-pressed",
        quiet: "live:hover:bg-hover live:active:bg-pressed",
      },
      tone: { neutral: "", danger: "" },
      size: { medium: "h-8 px-3 text-control", small: "h-7 px-2 text-caption" },
    },
    compoundVariants: [
      {
        kind: "primary",
        tone: "neutral",
        className: "bg-primary text-primary-foreground live:hover:bg-primary-hover live:active:bg-primary-pressed",
      },
      {
        kind: "primary",
        tone: "danger",
        className: "bg-danger text-danger-foreground live:hover:bg-danger-hover live:active:bg-danger-pressed",
      },
      { kind: ["ordinary", "quiet"], tone: "danger", className: "text-danger" },
    ],
  },
);

export interface ButtonProps extends Omit<ComponentProps<"button">, "className"> {
  /** `primary` is for the one thing to do next; `quiet` has no shape until the pointer is on it. */
  kind?: "primary" | "ordinary" | "quiet";
  /** `danger` is for what cannot be taken back. */
  tone?: "neutral" | "danger";
  size?: "medium" | "small";
  icon?: ReactNode;
  /** Work is under way: the button keeps its place and the focus, and does nothing. */
  isBusy?: boolean;
}

export function Button({
  kind = "ordinary",
  tone = "neutral",
  size = "medium",
  icon,
  isBusy = false,
  onClick,
  children,
  ...button
}: ButtonProps) {
  // In a row of settings "打开" alone does not say what it opens.
  const row = useSurroundingRow();
  return (
    <Tooltip>
      <button
        type="button"
        aria-describedby={row?.labelId}
        {...button}
        aria-busy={isBusy || undefined}
        aria-disabled={isBusy || undefined}
        onClick={isBusy ? stay : onClick}
        className={look({ kind, tone, size })}
      >
        {icon && (
          <span className={`flex shrink-0 ${size === "small" ? "*:size-3.5" : "*:size-4"}`}>
            {isBusy ? <Spinner /> : icon}
          </span>
        )}
        <span className="one-line">{children}</span>
        {isBusy && !icon && <BusyLine />}
      </button>
    </Tooltip>
  );
}

/** A busy button also must not send the form it stands in. */
function stay(event: MouseEvent) {
  event.preventDefault();
}
