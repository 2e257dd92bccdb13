/*
 * Draws a muted button as a row of its own, marked with the data attributes of a row. The caller
 * supplies the text and the click, and decides whether the Tab key stops here.
 */
import type { ReactNode } from "react";

/** A line of the list that leads to further sessions. */
export function QuietRow({
  id,
  isStop,
  ...button
}: {
  id: string;
  isStop: boolean;
  onClick(): void;
  children: ReactNode;
}) {
  // The spread stands before tabIndex and the class, so the caller's props cannot override them.
  return (
    <div data-row>
      <button
        type="button"
        {...button}
        tabIndex={isStop ? 0 : -1}
        data-row-id={id}
        data-riziro-navigation-item="more-sessions"
        className="flex h-7 w-full items-center rounded-md pl-6 text-caption text-muted-foreground tabular-nums transition-colors hover:bg-hover hover:text-foreground focus-visible:-outline-offset-2"
      />
    </div>
  );
}
