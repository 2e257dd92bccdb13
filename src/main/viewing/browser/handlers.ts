/*
 * Turns the messages of windows into calls on browser sessions, their tabs and the panel. A
 * payload arrives as unknown: `asked` reads it against a form before the answer sees it, and
 * `about` goes on to find its session and tab. On that way the window claims the session before
 * the session is fetched, so a claim that throws leaves the browser untouched. Many answers end
 * with the session's projection, taken after the change, so the reply carries the new state.
 */
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { BrowserFileRequest, BrowserPreviewTheme } from "@riziro/shared/messages";
import type * as z from "zod";
import type { createPanel } from "./panel";
import * as requests from "./requests";
import type { Owners } from "./sessions/owners";
import type { SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab } from "./sessions/tab";
import type { WindowNews } from "./window-news";

interface HandlerPorts {
  owners: Owners;
  news: WindowNews;
  panel: ReturnType<typeof createPanel>;
  /**
   * May give undefined where `sessionOf` must give a session; those who call it here then answer
   * null or skip the page.
   */
  find(sessionId: string): SessionBrowser | undefined;
  sessionOf(sessionId: string): SessionBrowser;
  /**
   * May be empty; `openPage` then shows a new tab and loads nothing in it.
   */
  homeUrl(): string;
  saveLink(session: SessionBrowser, tab: BrowserTab, link: string): Promise<void>;
  openFile(session: SessionBrowser, request: BrowserFileRequest): Promise<void>;
  openOnline(session: SessionBrowser, tab: BrowserTab): Promise<void>;
  /** The file that the tab shows, with its default application. */
  openOutside(session: SessionBrowser, tab: BrowserTab): Promise<void>;
  refreshPreviews(theme: BrowserPreviewTheme): Promise<number>;
}

type From = { window: DesktopWindow };

/**
 * The form fixes the type of the request, so an answer needs no checks of its own. When reading
 * throws, the answer does not run and nothing is claimed.
 */
const asked =
  <Request, Answer>(form: z.ZodType<Request>, answer: (from: From, request: Request) => Answer) =>
  (from: From, sent: unknown) =>
    answer(from, requests.read(form, sent));

/** What windows ask of the browsers. Each may ask only for the sessions that it shows. */
export function registerBrowserHandlers(
  messages: PageMessages,
  {
    owners,
    news,
    panel,
    find,
    sessionOf,
    homeUrl,
    saveLink,
    openFile,
    openOnline,
    openOutside,
    refreshPreviews,
  }: HandlerPorts,
): void {
  function claimed({ window }: From, sessionId: string): SessionBrowser {
    owners.claim(window, sessionId);
    return sessionOf(sessionId);
  }
  // Back, forward and reload may come without a tabId; `shownTab` then settles which tab is meant.
  function place(from: From, { sessionId, tabId }: { sessionId: string; tabId?: string | undefined }) {
    const session = claimed(from, sessionId);
    return { session, tab: session.shownTab(tabId) };
  }

  function openPage(session: SessionBrowser, url: string): void {
    session.isUsedByPerson = true;
    const tab = session.addTab({ openedByAgent: false });
    session.show(tab);
    if (!url) return;
    // Nobody waits for the navigation below: callers take their projection while it still runs, so
    // the tab has to count as loading before it starts.
    tab.change({ loading: true });
    // What fails shows in the tab.
    panel
      .navigate({ session, tab }, url)
      .catch((error: Error) => tab.change({ loading: false, loadError: error.message }));
  }

  messages.handle(
    "agent:open-browser",
    asked(requests.sessionId, (from, sessionId) => {
      const session = claimed(from, sessionId);
      // `openPage` sets this too, but it does not run when the session already has tabs.
      session.isUsedByPerson = true;
      if (session.tabs.size === 0) openPage(session, homeUrl());
      return session.projection();
    }),
  );
  messages.handle(
    "agent:create-browser-tab",
    asked(requests.newPage, (from, { sessionId, url = homeUrl() }) => {
      const session = claimed(from, sessionId);
      // The default replaces only a missing url; an empty one stays empty.
      openPage(session, url);
      return session.projection();
    }),
  );
  messages.handle(
    "agent:select-browser-tab",
    asked(requests.page, (from, ref) => {
      const { session, tab } = place(from, ref);
      session.show(tab);
      // Started but not awaited, so the switch is answered at once, and a page that fails to come
      // alive does not fail it.
      tab.livePage().catch(() => {});
      return session.projection();
    }),
  );
  messages.handle(
    "agent:close-browser-tab",
    asked(requests.page, async (from, { sessionId, tabId }) => {
      const session = claimed(from, sessionId);
      // False means that the tab stays open because its page wants to ask first. A tabId that is
      // already gone gives undefined here, so closing it twice still answers true.
      if (await session.tabs.get(tabId)?.asksBeforeClosing()) return false;
      session.closeTab(tabId);
      return true;
    }),
  );
  messages.handle(
    "agent:get-browser-state",
    asked(requests.sessionId, ({ window }, sessionId) => {
      owners.claim(window, sessionId);
      // Uses `find`, so that a session without a browser is answered with null.
      return find(sessionId)?.projection() ?? null;
    }),
  );

  messages.handle(
    "agent:navigate-browser",
    asked(requests.pageAndAddress, async (from, { url, ...ref }) => {
      const where = place(from, ref);
      // Awaited, unlike in `openPage`: a failure rejects the window's request.
      await panel.navigate(where, url);
      return where.session.projection(where.tab.tabId);
    }),
  );
  // These messages send two separate values, not one object, so they are joined here for the form
  // and do not pass through `asked`.
  const move =
    (direction: Parameters<typeof panel.move>[1]) => async (from: From, sessionId: unknown, tabId?: unknown) => {
      const where = place(from, requests.read(requests.pageOrFront, { sessionId, tabId }));
      await panel.move(where, direction);
      return where.session.projection(where.tab.tabId);
    };
  messages.handle("agent:go-back-browser", move("back"));
  messages.handle("agent:go-forward-browser", move("forward"));
  messages.handle("agent:reload-browser", move("reload"));

  /** A request about one page. */
  const about = <Request extends z.output<typeof requests.page>, Answer>(
    form: z.ZodType<Request>,
    answer: (where: ReturnType<typeof place>, request: Request) => Answer,
  ) => asked(form, (from, request) => answer(place(from, request), request));
  messages.handle(
    "agent:stop-browser-page",
    about(requests.page, ({ tab }) => tab.stop()),
  );
  // Panel methods are handed over bare here and below, so they must not rely on `this`.
  messages.handle("agent:respond-browser-dialog", about(requests.dialogAnswer, panel.respond));
  messages.handle("agent:find-browser-page", about(requests.search, panel.find));
  messages.handle("agent:clear-browser-find", about(requests.page, panel.endFind));
  messages.handle(
    "agent:set-browser-zoom",
    about(requests.zoom, (where, { zoomFactor }) => panel.zoom(where, zoomFactor)),
  );
  messages.handle("agent:translate-browser", about(requests.page, panel.translate));
  messages.handle("agent:paste-browser-clipboard", about(requests.page, panel.paste));
  messages.handle(
    "agent:open-browser-in-system",
    about(requests.page, ({ session, tab }) =>
      tab.state.localFile ? openOutside(session, tab) : panel.openInSystem({ session, tab }),
    ),
  );
  messages.handle(
    "agent:save-browser-link",
    about(requests.pageAndAddress, ({ session, tab }, { url }) => {
      // The window hears of its end as of every download's.
      saveLink(session, tab, url).catch((error: unknown) => console.error("[受管浏览器] 保存链接失败:", error));
    }),
  );

  messages.handle(
    "agent:open-file-in-browser",
    asked(requests.file, async (from, request) => {
      const session = claimed(from, request.sessionId);
      // Set before the file opens, so it holds even when opening fails.
      session.isUsedByPerson = true;
      await openFile(session, request);
      return session.projection();
    }),
  );
  messages.handle(
    "agent:open-browser-file-online",
    about(requests.page, async ({ session, tab }) => {
      await openOnline(session, tab);
      return session.projection();
    }),
  );
  messages.handle(
    "agent:refresh-browser-preview-theme",
    asked(requests.previewTheme, (_, theme) => refreshPreviews(theme)),
  );

  const guests = ({ window }: From) => {
    // Comes first, so that a window that fails the check gets no guests.
    owners.assertAppWindow(window);
    return news.guestsOf(window);
  };
  messages.handle("agent:connect-browser-guest-host", guests);
  messages.onNotice(
    "agent:set-browser-guest-visibility",
    asked(requests.seenPages, ({ window }, pages) => {
      for (const { sessionId, tabId, ticket, visible } of pages) {
        const tab = find(sessionId)?.tabs.get(tabId);
        // A notice claims nothing; it counts only from the window that owns the session now, with
        // that tab's current ticket. After a session has moved from window A to B, a late "not
        // visible" from A is dropped and the page stays visible in B. Other entries of the same
        // notice still apply.
        if (tab && owners.ownerOf(sessionId) === window && tab.ticketFor(window) === ticket) tab.change({ visible });
      }
    }),
  );
}
