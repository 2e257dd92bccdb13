/*
 * Draws a square button that shows an icon alone and wraps it in a tooltip, which repeats the
 * label unless it is given a text of its own. While busy, a spinner takes the place of the icon
 * and `onClick` is withheld.
 */
import { cva } from "class-variance-authority";
import type { ComponentProps, ReactNode } from "react";
import type { Side } from "./place-beside";
import { Spinner } from "./spinner";
import { Tooltip } from "./tooltip";

/**
 * A busy button is `aria-disabled` too; `not-aria-busy` keeps it from fading, so that its spinner
 * stays clear.
 */
const look = cva(
  "inline-flex shrink-0 items-center justify-center text-muted-foreground transition-colors *:size-4 live:hover:bg-hover live:hover:text-foreground live:active:bg-pressed disabled:opacity-50 not-aria-busy:aria-disabled:opacity-50 aria-pressed:bg-primary/10 aria-pressed:text-primary!",
  {
    variants: {
      size: { medium: "size-8 rounded-md", small: "size-6 rounded-sm" },
      tone: { neutral: "", danger: "live:hover:text-danger" },
    },
  },
);

interface IconButtonProps extends Omit<ComponentProps<"button">, "className" | "aria-label" | "children"> {
  /** Says what the button does: to screen readers, and to everybody in its tooltip. */
  label: string;
  /** Where the tooltip says more than the label, a shortcut for example. */
  tooltip?: string;
  tooltipSide?: Side;
  icon: ReactNode;
  size?: "medium" | "small";
  tone?: "neutral" | "danger";
  isBusy?: boolean;
}

export function IconButton({
  label,
  tooltip = label,
  tooltipSide,
  icon,
  size = "medium",
  tone,
  isBusy = false,
  onClick,
  ...button
}: IconButtonProps) {
  // What follows the spread wins over the caller's props, while `type` can still be replaced. Busy
  // sets `aria-disabled` and not `disabled`, so the button keeps the focus.
  return (
    <Tooltip text={tooltip} side={tooltipSide}>
      <button
        type="button"
        {...button}
        aria-label={label}
        aria-busy={isBusy || undefined}
        aria-disabled={isBusy || button["aria-disabled"]}
        onClick={isBusy ? undefined : onClick}
        className={look({ size, tone })}
      >
        {isBusy ? <Spinner /> : icon}
      </button>
    </Tooltip>
  );
}
