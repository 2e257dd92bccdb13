/*
 * Draws one titled block: a heading whose title takes the free width, pushing the optional actions
 * to its end, with the children below it.
 */
import type { ReactNode } from "react";

interface SectionProps {
  title: string;
  /** Small buttons at the end of the heading. */
  actions?: ReactNode;
  children: ReactNode;
}

export function Section({ title, actions, children }: SectionProps) {
  return (
    <section aria-label={title} className="mb-3">
      <header className="flex min-h-7 items-center gap-0.5 pr-0.5 pl-2">
        <h3 className="min-w-0 flex-1 text-caption wrap-anywhere text-muted-foreground">{title}</h3>
        {actions}
      </header>
      {children}
    </section>
  );
}
