import { readFile, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { isCoreSessionId } from "@riziro/shared/core-target";
import { createManagedBrowser } from "../browser";
import { createDownloads } from "../browser/downloads";
import { createWebNetwork } from "../browser/network";
import { createCertificates } from "../browser/network/certificates";
import { createStartPage } from "../browser/start-page";
import { createPageTranslation } from "../browser/translation";
import { openOrReveal } from "../files/opening";
import { expandHomeDirectory } from "../files/path-finder";
import { isOwnPort } from "../own-ports";
import type { Areas } from "./areas";

/** The browser that agents share with the person. */
export function wireBrowser(areas: Areas): void {
  const { layout, desktop, settings, builtDirectory, quit, shell, services, sessions, files, runs } = areas;
  const { appWindows } = shell;
  const certificates = createCertificates({
    http: services.channels.http,
    feedAddress: () => settings.get().certificateBlacklistUrl,
    cachePath: layout.certificateBlacklistPath,
  });
  const network = createWebNetwork({
    proxyAddress: services.channels.proxyAddress,
    isOwnPort,
    certificates,
    previews: desktop.schemes.routeTo("riziro-file"),
  });
  const downloads = createDownloads({
    dialogs: desktop.dialogs,
    homeDir: homedir(),
    http: network.http,
    checkLink: network.checkLink,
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
    profileOf,
    openPage: async (profile) => desktop.webPages.open({ profile, ...(await network.proxy()) }),
    downloads,
    checkAddress: network.checkPageAddress,
    whyRefused: network.whyRefused,
    guardPage: network.guard,
    visited: startPage.recordVisit,
    readVisitor: () => (visitor ??= readFile(join(builtDirectory, "page-visitor.js"), "utf8")),
    assertRiskAcknowledged() {
      if (settings.get().browserRiskAcknowledged) return;
      throw new Error(
        "用户还没有确认受管浏览器的风险提示。请让用户打开本会话的浏览器标签页，阅读提示并确认，然后再继续。",
      );
    },
    async locateFile({ sessionId, filePath, baseDir }) {
      if (!filePath.trim()) throw new Error("本地预览路径不能为空。");
      const { cwd } = sessions.foldersOf(sessionId);
      const path = resolve(baseDir ?? cwd, expandHomeDirectory(filePath, homedir()));
      const found = await stat(path).catch(() => undefined);
      if (!found?.isFile()) throw new Error(`本地预览文件不存在或不是文件: ${filePath}`);
      const real = await files.locate(path, { sessionId, preflight: true });
      if (!real) throw new Error("本地预览路径不在当前 Agent 已授权的项目或附加目录内。");
      return real;
    },
    addressOfFile: files.previews.addressOf,
    localFileAt: files.previews.fileNameAt,
    openFile: (path) => openOrReveal(desktop.system, path),
    isDarkThemeActive: shell.skins.isDarkThemeActive,
    clipboard: desktop.clipboard,
    system: desktop.system,
    togglePageTranslation: createPageTranslation({
      http: services.channels.http,
      serviceAddress: () => settings.get().pageTranslationUrl,
    }),
    isAppWindow: (window) => appWindows.recordOf(window) !== undefined,
    isServedHere: (sessionId) => !isCoreSessionId(sessionId),
    windowsWith: (sessionId) => appWindows.showing({ type: "agent", sessionId }).map(({ window }) => window),
    primaryWindow: () => appWindows.primary()?.window,
    mayClaim: (window, sessionId) => appWindows.recordOf(window)?.initialTab?.sessionId === sessionId,
  });
  browser.registerHandlers(desktop.messages);
  appWindows.onChanged(browser.windowsChanged);
  sessions.addSessionData({
    kind: "浏览器",
    onMove: "stays",
    remove({ id, workspaceId }) {
      browser.close(id);
      return workspaceId ? undefined : desktop.webPages.forget(profileOf(id));
    },
  });
  sessions.onWorkspaceDeleted(({ id }) => desktop.webPages.forget(`workspace-${id}`));
  runs.addCompanion(browser.companion);
  runs.addTools({ name: "browser", group: "browser", toolsFor: browser.toolsFor });
  quit.remoteCleanup.push({
    label: "browser",
    async run() {
      browser.end();
      startPage.end();
      certificates.end();
      await network.end();
    },
  });
}
