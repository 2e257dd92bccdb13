import type { ReactNode } from "react";

export const chip = "flex h-7 max-w-full min-w-0 items-center rounded-md border border-border bg-field pr-0.5";
/** The part of a chip that can be pressed. */
export const chipBody =
  "flex h-full min-w-0 items-center gap-1.5 rounded-l-md px-2 transition-colors -outline-offset-2 hover:bg-hover active:bg-pressed";
export const figure = "shrink-0 text-caption text-muted-foreground tabular-nums";

interface StripProps {
  label: string;
  className?: string;
  /** Concerns all of it, and stands at the end of the first line. */
  action?: ReactNode;
  children: ReactNode[];
}

/** A line of chips above the composer, for work of one kind. */
export function Strip({ label, className = "", action, children }: StripProps) {
  if (children.length === 0) return null;
  return (
    <section aria-label={label} className={`flex gap-2 px-1 ${className}`}>
      <span className="shrink-0 text-caption leading-7 text-muted-foreground">{label}</span>
      <ul className="flex min-w-0 flex-1 flex-wrap gap-1">{children}</ul>
      {action}
    </section>
  );
}
