/*
 * Draws a one-line label whose colours follow its tone, neutral when none is given.
 */
import { cva, type VariantProps } from "class-variance-authority";
import type { ReactNode } from "react";

const look = cva(
  "inline-flex h-5 max-w-full shrink-0 items-center rounded-sm px-1.5 text-caption font-medium whitespace-nowrap",
  {
    variants: {
      tone: {
        neutral: "bg-foreground/7 text-muted-foreground",
        primary: "bg-primary-soft text-primary",
        success: "bg-success-soft text-success",
        warning: "bg-warning-soft text-warning",
        danger: "bg-danger-soft text-danger",
      },
    },
  },
);

/**
 * Taken from the variants above, so a tone added there is accepted by the badge at once;
 * NonNullable drops the null and undefined that cva allows.
 */
type Tone = NonNullable<VariantProps<typeof look>["tone"]>;

export function Badge({ tone = "neutral", children }: { tone?: Tone; children: ReactNode }) {
  return (
    <span className={look({ tone })}>
      <span className="one-line">{children}</span>
    </span>
  );
}
