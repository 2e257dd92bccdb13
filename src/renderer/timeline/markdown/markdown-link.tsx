import type { MouseEvent, ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";

/** A link leaves the application for web addresses only; any other goes nowhere. */
export function MarkdownLink({ href, children }: { href: string | undefined; children: ReactNode }) {
  if (!href || !/^https?:\/\//i.test(href)) return <span title={href || undefined}>{children}</span>;
  const open = (event: MouseEvent) => {
    event.preventDefault();
    void desktopAPI.openExternal(href);
  };
  return (
    <a href={href} title={href} onClick={open} onAuxClick={open}>
      {children}
    </a>
  );
}
