/*
 * Keeps one browser for each agent session and joins it to windows, downloads, previews, the panel
 * and the agent's tools. A session's browser comes into being when a page message or a tool first
 * needs it, and it reports back through the callbacks given to it here. Window news, page handlers
 * and tools work on the same map of sessions, so what the agent opens is what the person sees.
 * Closing a session removes it from that map and tells the windows, while ending closes them all
 * without news.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import { inTemporaryFolder } from "@riziro/desktop/files";
import type { RunInitiator, UserQuestion } from "@riziro/shared/messages";
import type { TurnCompanion } from "../../agents/runs";
import { createBrowserActions, type ActionPorts } from "./actions";
import type { Downloads } from "./downloads";
import { registerBrowserHandlers } from "./handlers";
import { followMailLinks } from "./mail-links";
import type { PagePorts } from "./page/page-ports";
import { createPanel, type PanelPorts } from "./panel";
import { createBrowserPreviews, type BrowserPreviewPorts } from "./previews";
import { buildOpenPageBlock } from "./open-page-block";
import { letPagesRest } from "./resting-pages";
import { createOwners, type OwnersPorts } from "./sessions/owners";
import { createSessionBrowser, type SessionBrowser } from "./sessions/session-browser";
import { downloadingTab } from "./tab-downloads";
import { createBrowserTools } from "./tools";
import { sitesWithUnsavedPages } from "./unsaved-pages";
import { createWindowNews } from "./window-news";

export interface ManagedBrowserPorts
  extends
    PagePorts,
    OwnersPorts,
    Omit<PanelPorts, "showsFile">,
    BrowserPreviewPorts,
    Pick<ActionPorts, "assertRiskAcknowledged"> {
  /** What new pages of the person begin with; empty for the start page. */
  homeUrl(): string;
  /** Whose logins the session has. */
  profileOf(sessionId: string): string;
  downloads: Downloads;
  /** By the session's agent, wherever the person is. Undefined when it does not work, or nobody has answered. */
  askPerson(sessionId: string, question: UserQuestion, signal: AbortSignal): Promise<string | undefined>;
}

/** The browser that an agent and the person share, one for each agent session. It lives here, whatever windows do. */
export interface ManagedBrowser {
  registerHandlers(messages: PageMessages): void;
  toolsFor(turn: { sessionId: string; initiator: RunInitiator }): AgentTool[];
  /** Whoever stops a turn also stops what its agent does in pages. */
  companion: TurnCompanion;
  /** Other windows may show a session now. */
  windowsChanged(): void;
  isDownloading(): boolean;
  /** Where something that the person has done in a page would be lost with it. */
  sitesWithUnsavedPages(): Promise<string[]>;
  close(sessionId: string): void;
  end(): void;
}

export function createManagedBrowser(ports: ManagedBrowserPorts): ManagedBrowser {
  // Filled by sessionOf alone and emptied by close and end. The news object holds this same map,
  // so it must be changed in place and not replaced.
  const sessions = new Map<string, SessionBrowser>();
  const owners = createOwners(ports);
  const news = createWindowNews(sessions, owners);
  const previews = createBrowserPreviews(ports);
  // Gathered anew at each call, so that resting, the download check and the check for unsaved
  // pages also cover sessions opened later.
  const allTabs = () => [...sessions.values()].flatMap(({ tabs }) => [...tabs.values()]);
  const stopResting = letPagesRest(allTabs);

  function sessionOf(sessionId: string): SessionBrowser {
    const known = sessions.get(sessionId);
    if (known) return known;
    // Asked at each use and not kept, because the window that shows a session can change while its
    // browser lives on.
    const owner = () => owners.ownerOf(sessionId);
    // A session that moves keeps the logins that its pages have.
    const session: SessionBrowser = createSessionBrowser({ sessionId, profile: ports.profileOf(sessionId) }, ports, {
      changed: () => news.stateChanged(sessionId),
      pageChanged: news.pagesChanged,
      // Uses the session constant that is still being assigned here, so createSessionBrowser must
      // not call this before it has returned.
      pageBegun(tab, page) {
        ports.downloads.follow(downloadingTab(session, tab, page, owner));
        followMailLinks(tab, page, ports.system);
      },
      selected: (tab, text) => previews.quote(session, tab, text, owner()),
      // A session that no window owns gives undefined here, which counts as not looked at.
      isLookedAt: () => owner()?.isFocused === true,
      asks: (question, signal) => ports.askPerson(sessionId, question, signal),
    });
    sessions.set(sessionId, session);
    return session;
  }

  function close(sessionId: string): void {
    const session = sessions.get(sessionId);
    if (!session) return;
    // Removed before it is closed and before the news goes out, so that whoever looks the session
    // up in the map from then on no longer finds it.
    sessions.delete(sessionId);
    session.close();
    news.pagesChanged();
    news.stateChanged(sessionId);
  }

  return {
    registerHandlers: (messages) =>
      registerBrowserHandlers(messages, {
        owners,
        news,
        panel: createPanel({ ...ports, showsFile: previews.showsFile }),
        // Looks up without creating, unlike sessionOf below, so a mere question about a session
        // does not start a browser for it.
        find: (sessionId) => sessions.get(sessionId),
        sessionOf,
        homeUrl: ports.homeUrl,
        async saveLink(session, tab, link) {
          // A download is followed on a page, so the tab must have a live one before the link can
          // be saved.
          const { web } = await tab.livePage();
          const owner = () => owners.ownerOf(session.sessionId);
          await ports.downloads.saveLink(downloadingTab(session, tab, web, owner), link);
        },
        openFile: async (session, request) => void (await previews.open(session, request)),
        openOnline: (...page) => previews.openOnline(...page),
        openOutside: previews.openOutside,
        refreshPreviews: (theme) => previews.refresh(sessions.values(), theme),
      }),
    toolsFor({ sessionId, initiator }) {
      // Runs whenever a tool asks for its browser, not when the tools are made, so a turn that
      // touches no page creates none. Each time it also marks on whose behalf the shared browser
      // now acts: "user" stays "user", and every other initiator becomes "agent".
      function session(): SessionBrowser {
        const browser = sessionOf(sessionId);
        browser.executionSource = initiator === "user" ? "user" : "agent";
        return browser;
      }
      return createBrowserTools({
        actions: createBrowserActions({
          ...ports,
          session,
          wordsIn: previews.wordsIn,
          wordsOfPdf: (pdf) =>
            inTemporaryFolder("web-pdf", async (folder) => {
              // The reader of words takes a path, so the bytes go to disk first, and the write is
              // awaited so that it finds the whole file.
              const path = join(folder, "网页.pdf");
              await writeFile(path, pdf);
              return ports.wordsOfFile(path);
            }),
        }),
        async preview({ tabId, signal }, filePath) {
          // Comes before session() is called, so a refusal leaves no new browser behind.
          ports.assertRiskAcknowledged();
          const request = { sessionId, filePath, ...(tabId && { tabId }) };
          const tab = await previews.open(session(), request, signal);
          const { url, title } = tab.state;
          return { tabId: tab.tabId, url, title };
        },
      });
    },
    companion: {
      name: "浏览器",
      begin({ session, stop }) {
        // Looks the session up when the turn is stopped, not when it begins, since its browser may
        // first be created during the turn. Without a browser there is nothing to stop.
        stop.addEventListener("abort", () => sessions.get(session.id)?.stopAgent(), { once: true });
        return undefined;
      },
      describeSurroundings(sessionId, policy) {
        const session = sessions.get(sessionId);
        const active = session?.tabs.get(session.activeTabId ?? "")?.state;
        // The agent hears of the open page only once the person has used this session and its
        // active tab has an address; otherwise the text is empty.
        return session?.isUsedByPerson && active?.url ? buildOpenPageBlock(active, policy) : "";
      },
    },
    windowsChanged: news.windowsChanged,
    isDownloading: () => allTabs().some((tab) => tab.downloads.size),
    sitesWithUnsavedPages: () => sitesWithUnsavedPages(allTabs()),
    close,
    end() {
      // Goes first, so that resting no longer works on tabs that are being closed.
      stopResting();
      for (const session of sessions.values()) session.close();
      sessions.clear();
    },
  };
}
