import type { AgentTool } from "@riziro/agent-core/contract";
import type { DesktopWindow, PageMessages, WebPage } from "@riziro/desktop";
import type { BrowserGuestRequest, RunInitiator } from "@riziro/shared/messages";
import { createBrowserActions, type ActionPorts } from "./actions";
import type { DownloadingTab, Downloads } from "./downloads";
import { registerBrowserHandlers } from "./handlers";
import { createPanel, type PanelPorts } from "./panel";
import { createBrowserPreviews, type BrowserPreviewPorts } from "./previews";
import { createOwners, type OwnersPorts } from "./sessions/owners";
import { createSessionBrowser, emptyPage, type SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab, TabPorts } from "./sessions/tab";
import { createBrowserTools } from "./tools";

export interface ManagedBrowserPorts
  extends
    OwnersPorts,
    PanelPorts,
    BrowserPreviewPorts,
    Omit<ActionPorts, "sessionOf">,
    Pick<TabPorts, "visited" | "readVisitor" | "whyRefused" | "guardPage" | "localFileAt"> {
  /** What new pages of the person begin with; empty for the start page. */
  homeUrl(): string;
  /** Whose logins the session has. */
  profileOf(sessionId: string): string;
  /** An empty page with the logins of a profile. */
  openPage(profile: string): Promise<WebPage>;
  downloads: Downloads;
}

/** The page that the person has open, as the agent hears of it. */
export interface UserBrowserContext {
  activeTabId: string;
  title: string;
  url: string;
}

/** The browser that an agent and the person share, one for each agent session. It lives here, whatever windows do. */
export interface ManagedBrowser {
  registerHandlers(messages: PageMessages): void;
  toolsFor(turn: { sessionId: string; initiator: RunInitiator }): AgentTool[];
  /** Ends at once whatever the agent does here. */
  stopAgent(sessionId: string): void;
  userContextOf(sessionId: string): UserBrowserContext | undefined;
  /** Other windows may show a session now. */
  windowsChanged(): void;
  close(sessionId: string): void;
  end(): void;
}

/** The person has clicked a link that wants a page of its own, and then gave no page but a file. */
const isOnlyForFile = ({ state }: BrowserTab) => state.url === "" && !state.openedByAgent;

/** Pages that no window shows and no agent uses rest after so long. */
const IDLE_MS = 30 * 60_000;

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

  /** The window that was last told of each session's pages. */
  const toldOwners = new Map<string, DesktopWindow | undefined>();
  /** Many things change at once while a page loads. */
  const changed = new Set<string>();
  function tellState(sessionId: string): void {
    if (changed.size === 0) setImmediate(tellStates);
    changed.add(sessionId);
  }
  function tellStates(): void {
    const ids = [...changed];
    changed.clear();
    for (const id of ids) {
      const owner = owners.ownerOf(id);
      toldOwners.set(id, owner);
      owner?.send("agent:browser-state-changed", stateOf(id));
    }
  }

  /** A window that shows a session anew knows nothing of its pages. */
  function windowsChanged(): void {
    tellGuests();
    for (const id of sessions.keys()) if (owners.ownerOf(id) !== toldOwners.get(id)) tellState(id);
  }

  const stateOf = (sessionId: string) =>
    sessions.get(sessionId)?.projection() ?? {
      ...emptyPage,
      sessionId,
      activeTabId: null,
      agentTabId: null,
      tabs: [],
      trace: [],
    };

  const downloadingTab = (sessionId: string, tab: BrowserTab, page: WebPage): DownloadingTab => ({
    page,
    address: () => tab.state.url,
    isOperated: () => tab.isOperated,
    isOnlyForFile: () => isOnlyForFile(tab),
    windowInFront() {
      const { visible, dialog } = tab.state;
      const isInFront =
        (visible || isOnlyForFile(tab)) && !dialog && sessions.get(sessionId)?.activeTabId === tab.tabId;
      return isInFront && !tab.isOperated ? owners.ownerOf(sessionId) : undefined;
    },
    tell(status) {
      owners.ownerOf(sessionId)?.send("agent:browser-download-status", { sessionId, tabId: tab.tabId, ...status });
      if (status.status !== "started" && isOnlyForFile(tab)) sessions.get(sessionId)?.closeTab(tab.tabId);
    },
    declined: (name) => void (tab.offeredFile = name),
  });

  function sessionOf(sessionId: string): SessionBrowser {
    const known = sessions.get(sessionId);
    if (known) return known;
    // A session that moves keeps the logins that its pages have.
    const profile = ports.profileOf(sessionId);
    const session = createSessionBrowser(sessionId, {
      openPage: () => ports.openPage(profile),
      changed: () => tellState(sessionId),
      pagesChanged: tellGuests,
      attached: (tab, page) => void ports.downloads.follow(downloadingTab(sessionId, tab, page)),
      isLookedAt: () => owners.ownerOf(sessionId)?.isFocused === true,
      visited: ports.visited,
      readVisitor: ports.readVisitor,
      whyRefused: ports.whyRefused,
      guardPage: ports.guardPage,
      checkAddress: ports.checkAddress,
      localFileAt: ports.localFileAt,
    });
    sessions.set(sessionId, session);
    return session;
  }

  function close(sessionId: string): void {
    const session = sessions.get(sessionId);
    if (!session) return;
    sessions.delete(sessionId);
    toldOwners.delete(sessionId);
    idleSince.delete(sessionId);
    session.close();
    tellGuests();
    tellState(sessionId);
  }

  const actions = createBrowserActions({ ...ports, sessionOf });
  const previews = createBrowserPreviews(ports);

  /** By session, since when nobody has needed its pages. */
  const idleSince = new Map<string, number>();
  const resting = setInterval(() => {
    for (const [id, { tabs }] of sessions) {
      const isNeeded = ports.windowsWith(id).length > 0 || [...tabs.values()].some((tab) => tab.isOperated);
      if (isNeeded) idleSince.delete(id);
      else if (!idleSince.has(id)) idleSince.set(id, Date.now());
      else if (Date.now() - idleSince.get(id)! > IDLE_MS) for (const tab of tabs.values()) tab.rest();
    }
  }, 60_000).unref();

  return {
    registerHandlers: (messages) =>
      registerBrowserHandlers(messages, {
        owners,
        panel: createPanel(ports),
        guestsOf,
        stateOf,
        sessionOf,
        close,
        homeUrl: ports.homeUrl,
        find: (sessionId) => sessions.get(sessionId),
        async saveLink({ sessionId }, tab, link) {
          const { web } = await tab.livePage();
          await ports.downloads.saveLink(downloadingTab(sessionId, tab, web), link);
        },
        openFile: async (session, request) => void (await previews.open(session, request)),
        refreshPreviews: (theme) => previews.refresh(sessions.values(), theme),
      }),
    toolsFor({ sessionId, initiator }) {
      const known = sessions.get(sessionId);
      if (known) known.executionSource = initiator === "user" ? "user" : "agent";
      return createBrowserTools(sessionId, {
        actions,
        async preview({ sessionId, tabId, signal }, filePath) {
          const session = sessionOf(sessionId);
          ports.assertRiskAcknowledged();
          const request = { sessionId, filePath, ...(tabId && { tabId }) };
          const tab = await previews.open(session, request, session.agentSignal(signal));
          const { url, title } = tab.state;
          return { tabId: tab.tabId, url, title };
        },
      });
    },
    stopAgent: (sessionId) => sessions.get(sessionId)?.stopAgent(),
    userContextOf(sessionId) {
      const session = sessions.get(sessionId);
      const active = session?.tabs.get(session.activeTabId ?? "")?.state;
      if (!session?.isUsedByPerson || !active?.url) return undefined;
      return { activeTabId: active.tabId, title: active.title, url: active.url };
    },
    windowsChanged,
    close,
    end() {
      clearInterval(resting);
      for (const session of sessions.values()) session.close();
      sessions.clear();
    },
  };
}
