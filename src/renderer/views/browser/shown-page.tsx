import type { ViewCommand, ViewMenu } from "@riziro/shared/web-view";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { ContextMenu } from "../../ui/menu";
import { WebView } from "../../web-view";
import { readableAddress } from "./address-text";
import { PageMenu, type PageDeeds } from "./page-menu";

interface ShownPageProps extends PageDeeds {
  ticket: string;
  address: string;
  isShown: boolean;
  /** The page asks something, and nothing else can be done with it. */
  isWaiting: boolean;
  onZoom(step: 1 | -1): void;
}

interface MenuRequest {
  clicked: ViewMenu;
  run(command: ViewCommand): void;
}

/** The page, its menu, and in its corner where the link under the pointer leads. */
export function ShownPage({ ticket, address, isShown, isWaiting, onZoom, ...deeds }: ShownPageProps) {
  const [pointing, setPointing] = useState({ link: "", address });
  // A page that has gone says nothing of what is under the pointer now.
  const link = pointing.address === address && pointing.link;
  const [request, setRequest] = useState<MenuRequest | null>(null);
  const place = useRef<HTMLSpanElement>(null);

  /** The page has been asked first, so the click itself is over: it is repeated where it was. */
  function openMenu(clicked: ViewMenu, run: MenuRequest["run"]): void {
    flushSync(() => setRequest({ clicked, run }));
    const at = { clientX: clicked.x, clientY: clicked.y };
    place.current!.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true, ...at }));
  }
  return (
    <div inert={isWaiting} className="contents" onPointerLeave={() => setPointing({ link: "", address })}>
      <WebView
        ticket={ticket}
        isShown={isShown}
        className="size-full"
        onPointing={({ link }) => setPointing({ link, address })}
        onMenu={openMenu}
        onZoom={onZoom}
      />
      <ContextMenu trigger={<span ref={place} />}>{request && <PageMenu {...request} {...deeds} />}</ContextMenu>
      {link && (
        <p className="pointer-events-none absolute bottom-0 left-0 max-w-3/4 truncate rounded-tr-md bg-popover px-2 py-0.5 text-caption text-muted-foreground shadow-raised">
          {readableAddress(link)}
        </p>
      )}
    </div>
  );
}
