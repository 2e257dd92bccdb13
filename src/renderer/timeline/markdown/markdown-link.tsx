import type { MouseEvent, ReactNode } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";

/** A link leaves the application for web addresses only; any other goes nowhere. */
export function MarkdownLink({ href, children }: { href: string | undefined; children: ReactNode }) {
  if (!href || !/^https?:\/\//i.test(href)) return <span title={href || undefined}>{children}</span>;
  const open = (event: MouseEvent) => {
    // The right button is for the menu.
    if (event.button > 1) return;
    event.preventDefault();
    // A picture may stand in a link, and one click opens one address.
    event.stopPropagation();
    desktopAPI.openExternal(href).catch((error: unknown) => {
      toast.error("没能打开链接", { description: failureText(error) });
    });
  };
  return (
    <a href={href} title={href} draggable={false} onClick={open} onAuxClick={open}>
      {children}
    </a>
  );
}
