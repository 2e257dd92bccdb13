/*
 * Routes what windows ask to the browser of the session they name. Requests about one session
 * claim it for the sending window first, then look up the session and, where a page is meant, its
 * tab, and hand both to the panel or to the session itself. Several handlers answer with the
 * session's projection, taken after the work they wait for. Messages that name no session take
 * another path: the theme goes to all previews, and guest lists are gathered per window.
 */
import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { BrowserFileRequest, BrowserPreviewTheme, BrowserTabList, BrowserTabRef } from "@riziro/shared/messages";
import type { createPanel } from "./panel";
import type { Owners } from "./sessions/owners";
import type { SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab } from "./sessions/tab";
import type { WindowNews } from "./window-news";

interface HandlerPorts {
  owners: Owners;
  news: WindowNews;
  panel: ReturnType<typeof createPanel>;
  /**
   * Finds without creating, whereas sessionOf makes the browser when there is none. Handlers that
   * merely ask or report use this one, so that a question never brings a browser into being.
   */
  find(sessionId: string): SessionBrowser | undefined;
  sessionOf(sessionId: string): SessionBrowser;
  close(sessionId: string): void;
  homeUrl(): string;
  saveLink(session: SessionBrowser, tab: BrowserTab, link: string): Promise<void>;
  openFile(session: SessionBrowser, request: BrowserFileRequest): Promise<void>;
  refreshPreviews(theme: BrowserPreviewTheme): Promise<number>;
}

type From = { window: DesktopWindow };

/** What windows ask of the browsers. Each may ask only for the sessions that it shows. */
export function registerBrowserHandlers(
  messages: PageMessages,
  { owners, news, panel, find, sessionOf, close, homeUrl, saveLink, openFile, refreshPreviews }: HandlerPorts,
): void {
  // Claims before it looks up: if the claim throws, no browser has been created for the session.
  function claimed({ window }: From, sessionId: string): SessionBrowser {
    owners.claim(window, sessionId);
    return sessionOf(sessionId);
  }
  function place(from: From, { sessionId, tabId }: { sessionId: string; tabId?: string | undefined }) {
    const session = claimed(from, sessionId);
    return { session, tab: session.shownTab(tabId) };
  }

  // Shows the tab before anything loads and does not wait for the navigation, so the handler can
  // answer while the page is still loading. An empty address leaves the new tab blank and never
  // marks it as loading.
  function openPage(session: SessionBrowser, url: string): void {
    session.isUsedByPerson = true;
    const tab = session.addTab({ openedByAgent: false });
    session.show(tab);
    if (!url) return;
    tab.change({ loading: true });
    // What fails shows in the tab.
    panel
      .navigate({ session, tab }, url)
      .catch((error: Error) => tab.change({ loading: false, loadError: error.message }));
  }

  messages.handle("agent:open-browser", (from, sessionId) => {
    const session = claimed(from, sessionId);
    session.isUsedByPerson = true;
    // Only a session without tabs gets a first page; opening the browser again keeps the tabs it
    // has.
    if (session.tabs.size === 0) openPage(session, homeUrl());
    return session.projection();
  });
  // The home address stands in only for a missing url. An empty string is kept, and openPage then
  // navigates nowhere.
  messages.handle("agent:create-browser-tab", (from, { sessionId, url = homeUrl() }) => {
    const session = claimed(from, sessionId);
    openPage(session, url);
    return session.projection();
  });
  messages.handle("agent:select-browser-tab", (from, ref) => {
    const { session, tab } = place(from, ref);
    session.show(tab);
    // Nobody waits for the page here. The empty catch keeps a failure from becoming an unhandled
    // rejection, and the selection holds either way.
    tab.livePage().catch(() => {});
    return session.projection();
  });
  messages.handle("agent:close-browser-tab", (from, { sessionId, tabId }) => claimed(from, sessionId).closeTab(tabId));
  messages.handle("agent:close-browser", ({ window }, sessionId) => {
    owners.claim(window, sessionId);
    close(sessionId);
  });
  messages.handle("agent:get-browser-state", ({ window }, sessionId) => {
    owners.claim(window, sessionId);
    return find(sessionId)?.projection() ?? null;
  });
  // Without a browser the state has an empty tab list, just like a browser whose tabs are all
  // closed; exists tells the two apart.
  messages.handle("agent:list-browser-tabs", ({ window }, sessionId): BrowserTabList => {
    owners.claim(window, sessionId);
    const { activeTabId, agentTabId, tabs } = news.stateOf(sessionId);
    // Search and dialog state are dropped from each tab; the remaining fields go out as they are.
    const withoutHelp = tabs.map(({ find: _find, dialog: _dialog, ...tab }) => tab);
    return { sessionId, exists: find(sessionId) !== undefined, activeTabId, agentTabId, tabs: withoutHelp };
  });

  messages.handle("agent:navigate-browser", async (from, { url, ...ref }) => {
    const where = place(from, ref);
    // The projection is taken after this wait, so it shows the tab as the navigation left it. If
    // the navigation fails, the request fails too and no projection is sent.
    await panel.navigate(where, url);
    return where.session.projection(where.tab.tabId);
  });
  // Makes one handler per direction. These messages pass session and tab as separate arguments,
  // not as one object, hence the repacking for place.
  const move =
    (direction: Parameters<typeof panel.move>[1]) => async (from: From, sessionId: string, tabId?: string) => {
      const where = place(from, { sessionId, tabId });
      await panel.move(where, direction);
      return where.session.projection(where.tab.tabId);
    };
  messages.handle("agent:go-back-browser", move("back"));
  messages.handle("agent:go-forward-browser", move("forward"));
  messages.handle("agent:reload-browser", move("reload"));
  messages.handle("agent:stop-browser-page", (from, ref: BrowserTabRef) => place(from, ref).tab.stop());
  messages.handle("agent:respond-browser-dialog", (from, answer) => panel.respond(place(from, answer), answer));
  messages.handle("agent:find-browser-page", (from, request) => panel.find(place(from, request), request));
  messages.handle("agent:clear-browser-find", (from, ref) => panel.endFind(place(from, ref)));
  messages.handle("agent:set-browser-zoom", (from, { zoomFactor, ...ref }) => panel.zoom(place(from, ref), zoomFactor));
  messages.handle("agent:translate-browser", (from, ref) => panel.translate(place(from, ref)));
  messages.handle("agent:paste-browser-clipboard", (from, ref) => panel.paste(place(from, ref)));
  messages.handle("agent:open-browser-in-system", (from, ref) => panel.openInSystem(place(from, ref)));

  messages.handle("agent:save-browser-link", (from, { url, ...ref }) => {
    // An error in finding the tab still fails the request. One in saving comes after the answer
    // and is only logged.
    const { session, tab } = place(from, ref);
    // The window hears of its end as of every download's.
    saveLink(session, tab, url).catch((error: unknown) => console.error("[受管浏览器] 保存链接失败:", error));
  });
  messages.handle("agent:open-file-in-browser", async (from, request) => {
    const session = claimed(from, request.sessionId);
    session.isUsedByPerson = true;
    await openFile(session, request);
    return session.projection();
  });
  // Claims nothing, because the new colours concern the previews of all sessions, whichever window
  // reports them.
  messages.handle("agent:refresh-browser-preview-theme", (_, theme) => refreshPreviews(theme));

  const guests = ({ window }: From) => {
    owners.assertAppWindow(window);
    return news.guestsOf(window);
  };
  messages.handle("agent:connect-browser-guest-host", guests);
  messages.handle("agent:get-browser-guests", guests);
  messages.onNotice("agent:set-browser-guest-visibility", ({ window }, pages) => {
    for (const { sessionId, tabId, ticket, visible } of pages) {
      const tab = find(sessionId)?.tabs.get(tabId);
      // Notices can arrive late, so each entry must still match: the tab exists, this window owns
      // the session and the ticket is the current one. If one of three entries is outdated, it is
      // skipped and the other two still apply.
      if (tab && owners.ownerOf(sessionId) === window && tab.ticketFor(window) === ticket) tab.change({ visible });
    }
  });
}
