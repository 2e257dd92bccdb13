import { shortened } from "@riziro/shared";
import type { KeyboardEvent, MouseEvent, ReactNode } from "react";
import { desktopAPI } from "../lib/desktop-api";
import { failureText } from "../lib/failure-text";
import { toast } from "../lib/toast";
import { Tooltip } from "./tooltip";

const longestShown = 200;

/** Opens a web address in the system's browser. With any other address it is plain text. */
export function ExternalLink({ href, children }: { href: string; children: ReactNode }) {
  if (!/^https?:\/\//i.test(href)) return children;

  function open(event: MouseEvent | KeyboardEvent) {
    event.preventDefault();
    // A picture may stand in a link, and one click opens one address.
    event.stopPropagation();
    desktopAPI.openExternal(href).catch((error: unknown) => {
      toast.error("没能打开链接", { description: failureText(error) });
    });
  }
  return (
    <Tooltip text={shortened(href, longestShown)}>
      <a
        ref={hideAddress}
        href={href}
        role="link"
        tabIndex={0}
        draggable={false}
        onClick={open}
        // The right button is for the menu.
        onAuxClick={(event) => event.button === 1 && open(event)}
        onKeyDown={(event) => event.key === "Enter" && open(event)}
      >
        {children}
      </a>
    </Tooltip>
  );
}

/**
 * The browser writes the address of a link into the window's corner while the pointer is on it or it has the focus. For
 * that time the element has none; at all others it does, so that what is copied out of a text keeps its links.
 */
function hideAddress(link: HTMLAnchorElement | null) {
  if (!link) return;
  let hidden: string | null = null;
  const end = new AbortController();
  const update = () => {
    const isNoticed = link.matches(":hover, :focus");
    if (isNoticed && link.hasAttribute("href")) {
      hidden = link.getAttribute("href");
      link.removeAttribute("href");
    } else if (!isNoticed && hidden !== null && !link.hasAttribute("href")) link.setAttribute("href", hidden);
  };
  for (const name of ["pointerenter", "pointerleave", "focus", "blur"]) {
    link.addEventListener(name, update, { signal: end.signal });
  }
  return () => end.abort();
}
