/*
 * Draws a section around setting rows. One generated id ties the heading to the section, so that a
 * screen reader names the section by its title; without a title the section stays unnamed.
 */
import { useId, type ReactNode } from "react";

interface SettingGroupProps {
  title?: string;
  /**
   * Stands inside the heading, so it shows only where there is a title or an action.
   */
  description?: ReactNode;
  /** Buttons at the end of the heading. */
  actions?: ReactNode;
  children: ReactNode;
}

/** Rows that belong together, on one surface, divided by lines. */
export function SettingGroup({ title, description, actions, children }: SettingGroupProps) {
  const id = useId();
  return (
    <section aria-labelledby={title && id} className="flex flex-col gap-2">
      {(title || actions) && (
        <header className="flex flex-wrap items-end gap-x-3 gap-y-2">
          <div className="min-w-0 grow basis-64">
            {title && (
              <h3 id={id} className="text-control font-semibold">
                {title}
              </h3>
            )}
            {description && <p className="text-caption text-muted-foreground">{description}</p>}
          </div>
          {actions && <div className="flex flex-wrap gap-2">{actions}</div>}
        </header>
      )}
      <div className="divide-y divide-border rounded-lg border border-border bg-card">{children}</div>
    </section>
  );
}
