/*
 * Creates the built-in browser and gives it narrow access to windows, files, previews, the network
 * and approvals. Questions about windows are answered from the shell's records, and questions
 * about which Core a session belongs to from its id. The browser then adds its tools, companion,
 * risk notice and start page to the areas. Downloads and unsaved pages are reported as work that
 * quitting would break off, and the browser itself ends in the remote cleanup.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { rootPlaces } from "@riziro/storage/root";
import { nameSome } from "@riziro/shared";
import { parseCoreSessionId } from "@riziro/shared/core-target";
import { createBrowser } from "../viewing/browser";
import { stagedFilesDir } from "../outside/core/files/staged-files";
import { openOrReveal } from "../workplace/files/opening";
import { isOwnPort } from "../own-ports";
import type { Areas } from "./areas";

export function wireBrowser(areas: Areas): void {
  const { layout, desktop, settings, builtDirectory, quit, shell, services, sessions, files, runs, approvals } = areas;
  const { appWindows, skins } = shell;
  const browser = createBrowser({
    paths: {
      startPage: layout.browserStartPagePath,
      certificates: layout.certificateBlacklistPath,
      pageVisitor: join(builtDirectory, "page-visitor.js"),
    },
    homeDir: homedir(),
    desktop,
    settings,
    askPerson: approvals.askPerson,
    sessions,
    files,
    http: services.channels.http,
    proxyAddress: services.channels.proxyAddress,
    isOwnPort,
    previews: files.previews.route,
    isOnlinePreview: files.previews.isOnlinePage,
    addressOfFile: files.previews.addressOf,
    localFileAt: files.previews.fileNameAt,
    wordsOfFile: services.documents.extractText,
    openFile: (path) => openOrReveal(desktop.system, path),
    isDarkThemeActive: skins.isDarkThemeActive,
    isAppWindow: (window) => appWindows.recordOf(window) !== undefined,
    windowsWith: (sessionId) => appWindows.showing({ type: "agent", sessionId }).map(({ window }) => window),
    primaryWindow: () => appWindows.primary()?.window,
    // A session id may carry the id of the Core it lives on. A window on remote Core "c1" is
    // served only sessions whose id names "c1"; a window with another kind of owner is served only
    // sessions whose id names no Core.
    isServedTo(window, sessionId) {
      const selection = areas.core.targets.selection(window.id);
      const coreId = parseCoreSessionId(sessionId)?.coreId;
      return selection.owner === "remote-core" ? coreId === selection.coreId : coreId === undefined;
    },
    copiesOfCores: stagedFilesDir(),
    // Only a window that was opened with this very session as its initial tab may claim it; a
    // window without a record may not.
    mayClaim: (window, sessionId) => appWindows.recordOf(window)?.initialTab?.sessionId === sessionId,
  });
  browser.registerHandlers(desktop.messages);
  areas.carried.documents.push({ place: rootPlaces.browserStartPagePath, merge: browser.mergeStartPage });
  appWindows.onChanged(browser.windowsChanged);
  areas.workUnderWay.push(() => (browser.isDownloading() ? ["浏览器里的下载"] : []));
  // The pages have to be asked, so this entry is asynchronous and stands apart from the downloads,
  // which are known at once.
  areas.workUnderWay.push(async () => {
    const sites = await browser.sitesWithUnsavedPages();
    return sites.length > 0 ? [`网页里的编辑（${nameSome(sites)}）`] : [];
  });
  approvals.addNotice(browser.riskNotice);
  runs.addCompanion(browser.companion);
  // The same tools are lent to other Cores and, in the next statement, given to the runs on this
  // machine.
  areas.core.lendTools(browser.toolsFor);
  runs.addTools({ name: "browser", group: "browser", toolsFor: browser.toolsFor });
  quit.remoteCleanup.push({ label: "browser", run: browser.end });
}
