import type { DesktopWindow, PageMessages, WebPage } from "@riziro/desktop";
import type {
  BrowserGuestRequest,
  BrowserPageProjection,
  BrowserTabList,
  BrowserTabRef,
} from "@riziro/shared/messages";
import { createOwners, type OwnersPorts } from "./sessions/owners";
import { createSessionBrowser, noPage, type SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab, TabPorts } from "./sessions/tab";

export interface ManagedBrowserPorts extends OwnersPorts, Pick<TabPorts, "visited"> {
  /** An empty page with the logins that the session has. */
  openPage(sessionId: string): Promise<WebPage>;
  /** The address as it may be opened; refuses all others. */
  checkAddress(text: string): Promise<string>;
}

/** The browser that an agent and the person share, one for each agent session. It lives here, whatever windows do. */
export interface ManagedBrowser {
  registerHandlers(messages: PageMessages): void;
  /** Other windows may show a session now. */
  windowsChanged(): void;
  close(sessionId: string): void;
  end(): void;
}

export function createManagedBrowser(ports: ManagedBrowserPorts): ManagedBrowser {
  const sessions = new Map<string, SessionBrowser>();
  const owners = createOwners(ports);
  /** What each window was last told of its pages. */
  const toldGuests = new Map<DesktopWindow, string>();

  const guestsOf = (window: DesktopWindow): BrowserGuestRequest[] =>
    [...sessions.values()]
      .filter(({ sessionId }) => owners.ownerOf(sessionId) === window)
      .flatMap(({ sessionId, tabs }) =>
        [...tabs.values()].flatMap((tab) => {
          const ticket = tab.ticketFor(window);
          return ticket ? [{ sessionId, tabId: tab.tabId, ticket }] : [];
        }),
      );

  function tellGuests(): void {
    const windows = new Set([...toldGuests.keys(), ...[...sessions.keys()].map(owners.ownerOf)]);
    for (const window of windows) {
      if (!window) continue;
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

  /** Many things change at once while a page loads. */
  const changed = new Set<string>();
  function tellState(sessionId: string): void {
    if (changed.size === 0) setImmediate(tellStates);
    changed.add(sessionId);
  }
  function tellStates(): void {
    const ids = [...changed];
    changed.clear();
    for (const id of ids) owners.ownerOf(id)?.send("agent:browser-state-changed", stateOf(id));
  }

  const stateOf = (sessionId: string): BrowserPageProjection =>
    sessions.get(sessionId)?.projection() ?? {
      ...{ ...noPage, sessionId, activeTabId: null, agentTabId: null, tabs: [], trace: [] },
    };

  function sessionOf(sessionId: string): SessionBrowser {
    const known = sessions.get(sessionId);
    if (known) return known;
    const session = createSessionBrowser(sessionId, {
      openPage: () => ports.openPage(sessionId),
      changed: () => tellState(sessionId),
      pagesChanged: tellGuests,
      visited: ports.visited,
    });
    sessions.set(sessionId, session);
    return session;
  }

  function close(sessionId: string): void {
    const session = sessions.get(sessionId);
    if (!session) return;
    sessions.delete(sessionId);
    session.close();
    tellGuests();
    tellState(sessionId);
  }

  async function navigate(tab: BrowserTab, address: string): Promise<void> {
    const checked = await ports.checkAddress(address);
    await tab.run((page) => tab.load(page, checked));
    await tab.refresh();
  }

  async function moveInHistory(tab: BrowserTab, step: -1 | 0 | 1): Promise<void> {
    await tab.run(async (page) => {
      const { send } = page.commands();
      if (step === 0) return void (await send("Page.reload"));
      const { currentIndex, entries } = await send("Page.getNavigationHistory");
      const entry = entries[currentIndex + step];
      const direction = step < 0 ? "后退" : "前进";
      if (!entry || entry.url === "about:blank") throw new Error(`当前标签没有可${direction}的导航记录。`);
      await send("Page.navigateToHistoryEntry", { entryId: entry.id });
    });
    await tab.refresh();
  }

  return {
    registerHandlers(messages) {
      const forSession = (window: DesktopWindow, sessionId: string) => {
        owners.claim(window, sessionId);
        return sessionOf(sessionId);
      };
      const tabOf = (window: DesktopWindow, { sessionId, tabId }: BrowserTabRef) => {
        const session = forSession(window, sessionId);
        return { session, tab: session.shownTab(tabId) };
      };

      messages.handle("agent:open-browser", ({ window }, sessionId) => {
        const session = forSession(window, sessionId);
        if (session.tabs.size === 0) session.addTab({ openedByAgent: false });
        return session.projection();
      });
      messages.handle("agent:create-browser-tab", ({ window }, { sessionId }) => {
        const session = forSession(window, sessionId);
        session.show(session.addTab({ openedByAgent: false }));
        return session.projection();
      });
      messages.handle("agent:select-browser-tab", ({ window }, ref) => {
        const { session, tab } = tabOf(window, ref);
        session.show(tab);
        return session.projection();
      });
      messages.handle("agent:close-browser-tab", ({ window }, { sessionId, tabId }) => {
        forSession(window, sessionId).closeTab(tabId);
      });
      messages.handle("agent:close-browser", ({ window }, sessionId) => {
        owners.claim(window, sessionId);
        close(sessionId);
      });
      messages.handle("agent:get-browser-state", ({ window }, sessionId) => {
        owners.claim(window, sessionId);
        return sessions.get(sessionId)?.projection() ?? null;
      });
      messages.handle("agent:list-browser-tabs", ({ window }, sessionId): BrowserTabList => {
        owners.claim(window, sessionId);
        const { activeTabId, agentTabId, tabs } = stateOf(sessionId);
        return { sessionId, exists: sessions.has(sessionId), activeTabId, agentTabId, tabs };
      });
      messages.handle("agent:navigate-browser", async ({ window }, { url, ...ref }) => {
        const { session, tab } = tabOf(window, ref);
        await navigate(tab, url);
        return session.projection(tab.tabId);
      });
      const step =
        (by: -1 | 0 | 1) =>
        async ({ window }: { window: DesktopWindow }, sessionId: string, tabId?: string) => {
          const session = forSession(window, sessionId);
          const tab = session.shownTab(tabId);
          await moveInHistory(tab, by);
          return session.projection(tab.tabId);
        };
      messages.handle("agent:go-back-browser", step(-1));
      messages.handle("agent:reload-browser", step(0));
      messages.handle("agent:go-forward-browser", step(1));
      messages.handle("agent:stop-browser-page", ({ window }, ref) => tabOf(window, ref).tab.stopLoading());

      const guests = ({ window }: { window: DesktopWindow }) => {
        owners.assertAppWindow(window);
        return guestsOf(window);
      };
      messages.handle("agent:connect-browser-guest-host", guests);
      messages.handle("agent:get-browser-guests", guests);
      messages.onNotice("agent:set-browser-guest-visibility", ({ window }, pages) => {
        for (const { sessionId, tabId, ticket, visible } of pages) {
          const tab = sessions.get(sessionId)?.tabs.get(tabId);
          if (tab && owners.ownerOf(sessionId) === window && tab.ticketFor(window) === ticket) tab.change({ visible });
        }
      });
    },
    windowsChanged() {
      tellGuests();
    },
    close,
    end() {
      for (const session of sessions.values()) session.close();
      sessions.clear();
    },
  };
}
