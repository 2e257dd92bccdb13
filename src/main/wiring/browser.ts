import { isCoreSessionId } from "@riziro/shared/core-target";
import { createManagedBrowser } from "../browser";
import { createWebRoad } from "../browser/network";
import { isOwnPort } from "../own-ports";
import type { Base } from "./base";
import type { Services } from "./services";
import type { SessionsArea } from "./sessions";
import type { ShellArea } from "./shell";

interface AreasBelow {
  shell: ShellArea;
  services: Services;
  sessions: SessionsArea;
}

export type BrowserArea = ReturnType<typeof wireBrowser>;

/** The browser that agents share with the person. */
export function wireBrowser({ desktop }: Base, { shell, services, sessions }: AreasBelow) {
  const { appWindows } = shell;
  const road = createWebRoad({ proxyAddress: services.channels.proxyAddress, isOwnPort });

  /** The sessions of a workspace share their logins, as tabs of one browser do. */
  const profileOf = (sessionId: string): string => {
    const { workspaceId } = sessions.getSession(sessionId) ?? {};
    return workspaceId ? `workspace-${workspaceId}` : `session-${sessionId}`;
  };
  const browser = createManagedBrowser({
    async openPage(sessionId) {
      const proxyAddress = await road.proxyAddress();
      const page = await desktop.webPages.open({ profile: profileOf(sessionId), proxyAddress });
      await road.guard(page);
      return page;
    },
    checkAddress: road.checkPageAddress,
    visited: () => {},
    isAppWindow: (window) => appWindows.recordOf(window) !== undefined,
    isServedHere: (sessionId) => !isCoreSessionId(sessionId),
    windowsWith: (sessionId) => appWindows.showing({ type: "agent", sessionId }).map(({ window }) => window),
    mayClaim: (window, sessionId) => appWindows.recordOf(window)?.initialTab?.sessionId === sessionId,
  });
  browser.registerHandlers(desktop.messages);
  appWindows.onChanged(browser.windowsChanged);
  return {
    ...browser,
    async end() {
      browser.end();
      await road.end();
    },
  };
}
