/** What windows hear of the browsers: each the pages that it may draw, and what its sessions' browsers show. */
import type { DesktopWindow } from "@riziro/desktop";
import type { BrowserGuestRequest, BrowserPageProjection } from "@riziro/shared/messages";
import type { Owners } from "./sessions/owners";
import type { SessionBrowser } from "./sessions/session-browser";
import { emptyPage } from "./sessions/tab";

export type WindowNews = ReturnType<typeof createWindowNews>;

export function createWindowNews(sessions: ReadonlyMap<string, SessionBrowser>, owners: Owners) {
  const toldGuests = new Map<DesktopWindow, string>();
  /** The window that was last told of each session's pages. */
  const toldOwners = new Map<string, DesktopWindow>();
  const changed = new Set<string>();

  const guestsOf = (window: DesktopWindow): BrowserGuestRequest[] =>
    [...sessions.values()]
      .filter(({ sessionId }) => owners.ownerOf(sessionId) === window)
      .flatMap(({ sessionId, tabs }) =>
        [...tabs.values()].flatMap((tab) => {
          const ticket = tab.ticketFor(window);
          return ticket ? [{ sessionId, tabId: tab.tabId, ticket }] : [];
        }),
      );

  function pagesChanged(): void {
    const windows = new Set([...toldGuests.keys(), ...[...sessions.keys()].flatMap((id) => owners.ownerOf(id) ?? [])]);
    for (const window of windows) {
      if (window.isClosed) {
        toldGuests.delete(window);
        continue;
      }
      const guests = guestsOf(window);
      const told = JSON.stringify(guests);
      if ((toldGuests.get(window) ?? "[]") === told) continue;
      toldGuests.set(window, told);
      window.send("agent:browser-guests-changed", guests);
    }
  }

  const stateOf = (sessionId: string): BrowserPageProjection =>
    sessions.get(sessionId)?.projection() ?? {
      ...emptyPage,
      sessionId,
      activeTabId: null,
      agentTabId: null,
      tabs: [],
      trace: [],
    };

  /** A page waits for the person, and its agent with it. */
  const isAsked = (sessionId: string) =>
    [...(sessions.get(sessionId)?.tabs.values() ?? [])].some(({ state }) => state.dialog);

  function tellStates(): void {
    const ids = [...changed];
    changed.clear();
    for (const id of ids) {
      const owner = owners.ownerOf(id) ?? (isAsked(id) ? owners.primaryWindow() : toldOwners.get(id));
      owner?.send("agent:browser-state-changed", stateOf(id));
      if (owner && sessions.has(id)) toldOwners.set(id, owner);
      else toldOwners.delete(id);
      if (!sessions.has(id)) owners.forget(id);
    }
  }

  /** Many things change at once while a page loads. */
  function stateChanged(sessionId: string): void {
    if (changed.size === 0) setImmediate(tellStates);
    changed.add(sessionId);
  }

  return {
    guestsOf,
    stateOf,
    pagesChanged,
    stateChanged,
    /** A window that shows a session anew knows nothing of its pages. */
    windowsChanged(): void {
      pagesChanged();
      for (const [id, { tabs }] of sessions) {
        const owner = owners.ownerOf(id);
        if (!owner) for (const tab of tabs.values()) tab.change({ visible: false });
        if (owner !== toldOwners.get(id)) stateChanged(id);
      }
    },
  };
}
