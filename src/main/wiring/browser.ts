import { readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { isCoreSessionId } from "@riziro/shared/core-target";
import { createManagedBrowser } from "../browser";
import { createDownloads } from "../browser/downloads";
import { createWebRoad } from "../browser/network";
import { createCertificates } from "../browser/network/certificates";
import { createStartPage } from "../browser/start-page";
import { createPageTranslation } from "../browser/translation";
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
export function wireBrowser(
  { layout, desktop, settings, builtDirectory }: Base,
  { shell, services, sessions }: AreasBelow,
) {
  const { appWindows } = shell;
  const certificates = createCertificates({
    http: services.channels.http,
    feedAddress: () => settings.get().certificateBlacklistUrl,
    cachePath: layout.certificateBlacklistPath,
  });
  const road = createWebRoad({
    ...{ proxyAddress: services.channels.proxyAddress, isOwnPort, certificates },
    previews: desktop.schemes.routeTo("riziro-file"),
  });
  const downloads = createDownloads({
    ...{ dialogs: desktop.dialogs, homeDir: homedir(), http: road.http, checkLink: road.checkLink },
  });

  const homeUrl = () => settings.get().browserHomeUrl ?? "";
  const startPage = createStartPage({
    path: layout.browserStartPagePath,
    http: services.channels.http,
    homeUrl,
    setHomeUrl: (browserHomeUrl) => settings.update({ browserHomeUrl }),
    iconService: () => settings.get().siteIconServiceUrl,
  });
  startPage.registerHandlers(desktop.messages);

  let visitor: Promise<string> | undefined;

  /** The sessions of a workspace share their logins, as tabs of one browser do. */
  const profileOf = (sessionId: string): string => {
    const { workspaceId } = sessions.getSession(sessionId) ?? {};
    return workspaceId ? `workspace-${workspaceId}` : `session-${sessionId}`;
  };
  const browser = createManagedBrowser({
    homeUrl: () => (settings.get().browserRiskAcknowledged ? homeUrl() : ""),
    async openPage(sessionId) {
      const proxyAddress = await road.proxyAddress();
      return desktop.webPages.open({ profile: profileOf(sessionId), proxyAddress });
    },
    downloads,
    checkAddress: road.checkPageAddress,
    whyRefused: road.whyRefused,
    guardPage: road.guard,
    visited: startPage.recordVisit,
    readVisitor: () => (visitor ??= readFile(join(builtDirectory, "page-visitor.js"), "utf8")),
    assertRiskAcknowledged() {
      if (settings.get().browserRiskAcknowledged) return;
      throw new Error(
        "用户还没有确认受管浏览器的风险提示。请让用户打开本会话的浏览器标签页，阅读提示并确认，然后再继续。",
      );
    },
    clipboard: desktop.clipboard,
    system: desktop.system,
    togglePageTranslation: createPageTranslation({
      http: services.channels.http,
      serviceAddress: () => settings.get().pageTranslationUrl,
    }),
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
      startPage.end();
      certificates.end();
      await road.end();
    },
  };
}
