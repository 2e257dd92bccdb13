import type { MouseEvent, ReactNode } from "react";
import { desktopAPI } from "./desktop-api";

/** Opens a web address in the system's browser. With any other address it is plain text. */
export function ExternalLink({ href, children }: { href: string; children: ReactNode }) {
  if (!/^https?:\/\//i.test(href)) return children;
  const open = (event: MouseEvent) => {
    event.preventDefault();
    if (event.button < 2) void desktopAPI.openExternal(href);
  };
  return (
    <a
      href={href}
      onClick={open}
      onAuxClick={open}
      className="rounded-xs text-primary underline-offset-2 hover:underline"
    >
      {children}
    </a>
  );
}
