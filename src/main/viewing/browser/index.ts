/**
 * The browser that people and agents share. Its pages live here, whatever windows do: drawn out of sight, by one
 * browser for each workspace with its logins, and streamed into a canvas (`renderer/web-view`). So a session moves with
 * its live pages, an agent needs no window, and our menus lie above. A window gets tickets for the sessions that it
 * shows, never a profile. What a page or its site asks (a dialog, a login, a form once more) only the person answers.
 */
import { readFile } from "node:fs/promises";
import type { DesktopRuntime, PageMessages, SchemeRoute } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { SettingsStore } from "@riziro/storage/settings";
import type { ToolNotice } from "../../agents/approvals";
import type { Sessions } from "../../workplace/sessions";
import { createDownloads } from "./downloads";
import { createFileFinder, type FileFinderPorts } from "./file-finder";
import { createManagedBrowser, type ManagedBrowser, type ManagedBrowserPorts } from "./managed-browser";
import { createWebNetwork } from "./network";
import { createCertificates } from "./network/certificates";
import { createStartPage } from "./start-page";
import { createPageTranslation } from "./translation";

interface BrowserPorts
  extends
    FileFinderPorts,
    Pick<
      ManagedBrowserPorts,
      | "addressOfFile"
      | "localFileAt"
      | "openFile"
      | "wordsOfFile"
      | "isDarkThemeActive"
      | "isAppWindow"
      | "windowsWith"
      | "primaryWindow"
      | "mayClaim"
      | "isServedTo"
      | "askPerson"
    > {
  paths: { startPage: string; certificates: string; pageVisitor: string };
  desktop: Pick<DesktopRuntime, "webPages" | "dialogs" | "clipboard" | "system">;
  settings: Pick<SettingsStore, "get" | "update">;
  sessions: FileFinderPorts["sessions"] & Pick<Sessions, "getSession" | "addSessionData" | "onWorkspaceDeleted">;
  http: HttpClient;
  /** The proxy of the person. Throws when nobody can tell; then nothing is sent. */
  proxyAddress(): Promise<string | undefined>;
  /** Something of ours listens there, which no page may reach. */
  isOwnPort(port: number): boolean;
  /** To local files that pages may show. */
  previews: SchemeRoute;
  /** The address is that of a local file that the person lets reach the web. */
  isOnlinePreview(address: string): boolean;
}

interface Browser extends Pick<
  ManagedBrowser,
  "toolsFor" | "companion" | "windowsChanged" | "isDownloading" | "sitesWithUnsavedPages"
> {
  /** Who else acts here, and with whose name. */
  riskNotice: ToolNotice;
  registerHandlers(messages: PageMessages): void;
  /** Takes in the start page of another computer. */
  mergeStartPage(packed: unknown): boolean;
  end(): Promise<void>;
}

export function createBrowser(ports: BrowserPorts): Browser {
  const { paths, desktop, settings, sessions, http } = ports;
  const certificates = createCertificates({
    http,
    feedAddress: () => settings.get().certificateBlacklistUrl,
    cachePath: paths.certificates,
  });
  const network = createWebNetwork({ ...ports, certificates, logInAgain: () => desktop.webPages.logInAgain() });
  const homeUrl = () => settings.get().browserHomeUrl ?? "";
  const startPage = createStartPage({
    path: paths.startPage,
    http,
    homeUrl,
    setHomeUrl: (browserHomeUrl) => settings.update({ browserHomeUrl }),
    iconService: () => settings.get().siteIconServiceUrl,
  });
  let visitor: Promise<string> | undefined;

  /** The sessions of a workspace share their logins, as tabs of one browser do. */
  const profileOf = (sessionId: string): string => {
    const { workspaceId } = sessions.getSession(sessionId) ?? {};
    // Sessions of a Core have names that no folder can have.
    return workspaceId ? `workspace-${workspaceId}` : `session-${sessionId.replace(/[^\w-]/g, "_")}`;
  };
  const downloads = createDownloads({
    ...ports,
    dialogs: desktop.dialogs,
    http: network.http,
    checkLink: network.checkLink,
    showInFolder: desktop.system.showInFolder,
  });
  const browser = createManagedBrowser({
    ...ports,
    system: desktop.system,
    clipboard: desktop.clipboard,
    homeUrl: () => (settings.get().browserRiskAcknowledged ? homeUrl() : ""),
    profileOf,
    refusedTo: (address) => (ports.isOnlinePreview(address) ? "files" : ports.localFileAt(address) ? "web" : null),
    openPage: async (profile) => desktop.webPages.open({ profile, ...(await network.proxy()) }),
    downloads,
    checkAddress: network.checkPageAddress,
    sends: network.sends,
    whyRefused: network.whyRefused,
    guardPage: network.guard,
    visited: startPage.recordVisit,
    readVisitor: () => (visitor ??= readFile(paths.pageVisitor, "utf8")),
    assertRiskAcknowledged() {
      if (settings.get().browserRiskAcknowledged) return;
      throw new Error(
        "用户还没有确认受管浏览器的风险提示。请让用户打开本会话的浏览器标签页，阅读提示并确认，然后再继续。",
      );
    },
    locateFile: createFileFinder(ports),
    togglePageTranslation: createPageTranslation({ http, serviceAddress: () => settings.get().pageTranslationUrl }),
  });
  sessions.addSessionData({
    kind: "浏览器",
    onMove: "stays",
    remove({ id, workspaceId }) {
      browser.close(id);
      return workspaceId ? undefined : desktop.webPages.forget(profileOf(id));
    },
    onFork: "nothing",
    comesFrom: { outlivesTurns: "the person uses the same pages" },
  });
  sessions.onWorkspaceDeleted(({ id }) => desktop.webPages.forget(`workspace-${id}`));

  return {
    riskNotice: {
      isOpenFor: (toolName) => toolName.startsWith("Browser") && !settings.get().browserRiskAcknowledged,
      question: {
        header: "浏览器",
        question:
          "Agent 要用内置浏览器，可以吗？\n\n- 你在这个浏览器里登录的账号，它也在用\n- 网页上的文字可能误导它，让它做你没有要求的事\n- 付款、发布、删除这类操作，请看着它做，随时可以停止",
        options: [{ label: "知道了，可以使用" }, { label: "不用浏览器" }],
        multiSelect: false,
        isConsent: true,
      },
      agreed() {
        settings.update({ browserRiskAcknowledged: true });
      },
      refusal: "用户没有同意使用浏览器。不要再试，请用其他办法完成，或说明为什么需要它。",
      refusalWhenAway:
        "用户还没有同意过 Agent 使用浏览器，现在也没有人能回答。请用其他办法完成；做不到就在回复里说明：先在电脑上的一个会话里让 Agent 打开一次网页，并选择「知道了，可以使用」。",
    },
    toolsFor: browser.toolsFor,
    companion: browser.companion,
    mergeStartPage: startPage.merge,
    windowsChanged: browser.windowsChanged,
    isDownloading: browser.isDownloading,
    sitesWithUnsavedPages: browser.sitesWithUnsavedPages,
    registerHandlers(messages) {
      startPage.registerHandlers(messages);
      downloads.registerHandlers(messages);
      browser.registerHandlers(messages);
    },
    async end() {
      browser.end();
      startPage.end();
      certificates.end();
      await network.end();
    },
  };
}
