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

/** One line of a list of files. Buttons marked with `rowButton` show while the pointer or the focus is on it. */
export const fileRow =
  "group/row flex h-7 cursor-default items-center gap-1.5 rounded-sm pr-0.5 pl-2 -outline-offset-2 select-none hover:bg-hover";
export const selectedRow = "session-item-selected bg-selected!";
export const rowButton = "hidden group-focus-within/row:flex group-hover/row:flex has-data-[state=open]:flex";
export const rowNote = "group-focus-within/row:hidden group-hover/row:hidden group-has-data-[state=open]/row:hidden";
