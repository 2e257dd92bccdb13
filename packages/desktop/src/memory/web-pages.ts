/*
 * Plays a browser's pages in memory. Commands sent through a page's `devtools` are recorded on
 * that page and answered by one function that all pages share, while tests raise events, downloads
 * and closings by hand. Closed pages remain in the `pages` array, and `all` filters them out.
 */
import type { DevToolsEvent, DevToolsSession } from "../devtools";
import { createListeners } from "../listeners";
import { WindowClosedError } from "../runtime";
import type { PageDownload, WebPage, WebPageOptions, WebPages } from "../runtime/web-pages";

interface MemoryWebPage extends WebPage {
  /**
   * Starts at -Infinity, so a page that was never used compares as older than one with a finite
   * time.
   */
  usedAt: number;
  isBusy: boolean;
  readonly options: WebPageOptions;
  /** What was sent to the page, oldest first. */
  readonly commands: readonly { name: string; parameters: unknown }[];
  tell(event: DevToolsEvent): void;
  /** The page closes itself. */
  leave(): void;
  give(download: PageDownload): void;
}

export interface MemoryWebPages extends WebPages {
  all(): readonly MemoryWebPage[];
  /** Plays the browser: what it answers to a command. Without it every command is answered with nothing. */
  answer(command: (name: string, parameters: unknown, page: MemoryWebPage) => unknown): void;
  readonly forgotten: readonly string[];
}

export function createMemoryWebPages(): MemoryWebPages {
  const pages: MemoryWebPage[] = [];
  const forgotten: string[] = [];
  // Looked up at each command, so `answer` also takes effect for pages that are already open.
  let answerTo: Parameters<MemoryWebPages["answer"]>[0] = () => ({});
  let lastNumber = 0;

  function openPage(options: WebPageOptions): MemoryWebPage {
    const closed = createListeners<[byItself: boolean]>();
    const events = createListeners<[DevToolsEvent]>();
    const downloads = createListeners<[PageDownload]>();
    const commands: { name: string; parameters: unknown }[] = [];
    let isClosed = false;
    // Checks before it records, so `commands` holds only what was sent while the page was open.
    // Being async, it reports a closed page as a rejection and does not throw at the caller.
    const send = async (name: string, parameters?: unknown) => {
      if (isClosed) throw new WindowClosedError();
      commands.push({ name, parameters });
      return answerTo(name, parameters, page);
    };
    const devtools = {
      send,
      // Nobody waits for this answer, so a failure is swallowed here; otherwise a command to a
      // closed page would end as an unhandled rejection.
      tell: (name: string, parameters?: unknown) => void send(name, parameters).catch(() => {}),
    } as DevToolsSession;
    // The flag is set before the listeners run, so a listener that closes the page again returns
    // at once. Whichever of `close` and `leave` comes first decides the reported value, false or
    // true.
    const end = (byItself: boolean) => {
      if (isClosed) return;
      isClosed = true;
      closed.call(byItself);
    };
    const page: MemoryWebPage = {
      id: `web-${++lastNumber}`,
      mainFrameId: "top",
      options,
      commands,
      devtools,
      get isClosed() {
        return isClosed;
      },
      onClosed: closed.add,
      onTitled: () => () => {},
      onEvent: events.add,
      tell: (event) => void events.call(event),
      sessionOf: () => devtools,
      // The page itself is the only part, so `prepare` runs once, and its failure rejects the
      // promise.
      prepareParts: async (prepare) => void (await prepare({ kind: "page", sessionId: page.id, devtools })),
      setZoom: async () => {},
      // Shares its counter with the page ids: after `web-1` comes `ticket-2`, and the next page is
      // `web-3`.
      createViewTicket: () => `ticket-${++lastNumber}`,
      onOpened: () => () => {},
      onAudible: () => () => {},
      usedAt: -Infinity,
      isBusy: false,
      expectMove: () => {},
      operate: () => {},
      onDownload: downloads.add,
      give: (download) => void downloads.call(download),
      close: () => end(false),
      leave: () => end(true),
    };
    pages.push(page);
    return page;
  }

  return {
    all: () => pages.filter((page) => !page.isClosed),
    open: async (options) => openPage(options),
    answer: (command) => void (answerTo = command),
    forgotten,
    logInAgain: async () => {},
    async forget(profile) {
      // Recorded even when no page uses the profile.
      forgotten.push(profile);
      // Closing does not take a page out of the array, so the loop skips none; pages that are
      // closed already ignore the call.
      for (const page of pages) if (page.options.profile === profile) page.close();
    },
  };
}
