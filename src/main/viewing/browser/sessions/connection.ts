/** The live page of a tab, from its opening to its end. A tab has the whole of it or none. */
import type { DesktopWindow, OpenedWebPage, WebPage } from "@riziro/desktop";
import { createLivePage, PAGE_IS_CLOSED, type LivePage, type PageListener } from "../page/live-page";
import type { PagePorts } from "../page/page-ports";

export interface Connection {
  /** Rejects when there is no page to be had. */
  readonly page: Promise<LivePage>;
  /** Undefined until it can be worked with. */
  readonly live: LivePage | undefined;
  /** For the one window that shows it. Undefined until it is live. */
  ticketFor(window: DesktopWindow): string | undefined;
  end(): void;
}

interface ConnectionListener extends PageListener {
  /** The page has loaded nothing yet. */
  begun(page: WebPage): void;
  /** The page is live. Whoever waits for it goes on afterwards. */
  ready(page: LivePage): Promise<void>;
  heard(isAudible: boolean): void;
  titled(): void;
  /** The page has opened another one. */
  opened(page: OpenedWebPage): void;
  /** Once, however it has come to that. Nothing else is heard of it afterwards. */
  ended(byItself: boolean): void;
}

interface ConnectionSource extends PagePorts {
  profile: string;
  /** The page is there already. */
  opened: OpenedWebPage | undefined;
}

export function connect(source: ConnectionSource, listener: ConnectionListener): Connection {
  const { profile, opened } = source;
  let web: WebPage | undefined;
  let live: LivePage | undefined;
  let view: { window: DesktopWindow; ticket: string } | undefined;
  let hasEnded = false;

  function end(byItself = false): void {
    if (hasEnded) return;
    hasEnded = true;
    live = undefined;
    web?.close();
    listener.ended(byItself);
  }
  function assertGoesOn(): void {
    if (hasEnded) throw new Error(PAGE_IS_CLOSED);
  }

  async function open(): Promise<LivePage> {
    web = opened?.page ?? (await source.openPage(profile));
    if (hasEnded) web.close();
    assertGoesOn();
    web.onClosed(end);
    web.onAudible(listener.heard);
    web.onTitled(listener.titled);
    web.onOpened(listener.opened);
    const guarded = source.guardPage(web);
    const created = createLivePage(web, listener, source.readVisitor);
    listener.begun(web);
    // Only now does it answer. What it was told before holds from its beginning.
    opened?.start();
    const [page] = await Promise.all([created, guarded]);
    assertGoesOn();
    live = page;
    await listener.ready(page);
    return page;
  }

  return {
    page: open().catch((error: unknown) => {
      end();
      throw error;
    }),
    get live() {
      return live;
    },
    ticketFor(window) {
      if (!live) return undefined;
      if (view?.window !== window) view = { window, ticket: live.web.createViewTicket() };
      return view.ticket;
    },
    end: () => end(),
  };
}
