import { cva } from "class-variance-authority";
import type { ComponentProps, ReactNode } from "react";
import { Spinner } from "./spinner";
import { Tooltip } from "./tooltip";

const look = cva(
  [
    "inline-flex shrink-0 items-center justify-center rounded-md text-muted-foreground transition-colors *:size-4",
    "hover:bg-hover hover:text-foreground active:bg-pressed disabled:pointer-events-none disabled:opacity-50",
  ],
  {
    variants: {
      size: { medium: "size-8", small: "size-6 rounded-sm" },
      tone: { neutral: "", danger: "hover:text-danger" },
    },
  },
);

interface IconButtonProps extends Omit<ComponentProps<"button">, "className" | "aria-label" | "children"> {
  /** Says what the button does: to screen readers, and to everybody in its tooltip. */
  label: string;
  icon: ReactNode;
  size?: "medium" | "small";
  tone?: "neutral" | "danger";
  isBusy?: boolean;
}

export function IconButton({
  label,
  icon,
  size = "medium",
  tone,
  isBusy = false,
  onClick,
  ...button
}: IconButtonProps) {
  return (
    <Tooltip text={label}>
      <button
        type="button"
        {...button}
        aria-label={label}
        aria-busy={isBusy || undefined}
        aria-disabled={isBusy || undefined}
        onClick={isBusy ? undefined : onClick}
        className={look({ size, tone })}
      >
        {isBusy ? <Spinner /> : icon}
      </button>
    </Tooltip>
  );
}
