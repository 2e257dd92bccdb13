import { notice, push, request } from "./row";
import type {
  BrowserBookmark,
  BrowserDialogAnswer,
  BrowserDownloadStatus,
  BrowserDownloadUse,
  BrowserFileRequest,
  BrowserFileSelection,
  BrowserFindRequest,
  BrowserGuestRequest,
  BrowserGuestVisibility,
  BrowserPageProjection,
  BrowserPanelResult,
  BrowserPreviewTheme,
  BrowserStartPage,
  BrowserTabRef,
  BrowserZoom,
} from "./types/browser";

/** The browser that an agent shares with the user. */
export const browserMessages = {
  "agent:open-browser": request<[sessionId: string], BrowserPageProjection>().as("openAgentBrowser"),
  "agent:create-browser-tab": request<[input: { sessionId: string; url?: string }], BrowserPageProjection>().as(
    "createAgentBrowserTab",
  ),
  "agent:select-browser-tab": request<[input: BrowserTabRef], BrowserPageProjection>().as("selectAgentBrowserTab"),
  /** False when the page has unsaved input and asks the person first. */
  "agent:close-browser-tab": request<[input: BrowserTabRef], boolean>().as("closeAgentBrowserTab"),
  "agent:get-browser-state": request<[sessionId: string], BrowserPageProjection | null>().as("getAgentBrowserState"),
  "agent:navigate-browser": request<[input: BrowserTabRef & { url: string }], BrowserPageProjection>().as(
    "navigateAgentBrowser",
  ),
  "agent:go-back-browser": request<[sessionId: string, tabId?: string], BrowserPageProjection>().as(
    "goBackAgentBrowser",
  ),
  "agent:go-forward-browser": request<[sessionId: string, tabId?: string], BrowserPageProjection>().as(
    "goForwardAgentBrowser",
  ),
  "agent:reload-browser": request<[sessionId: string, tabId?: string], BrowserPageProjection>().as(
    "reloadAgentBrowser",
  ),
  "agent:stop-browser-page": request<[input: BrowserTabRef]>().as("stopBrowserPage"),
  "agent:find-browser-page": request<[input: BrowserFindRequest]>().as("findBrowserPage"),
  "agent:clear-browser-find": request<[input: BrowserTabRef]>().as("clearBrowserFind"),
  "agent:respond-browser-dialog": request<[input: BrowserDialogAnswer]>().as("respondBrowserDialog"),
  "agent:translate-browser": request<[input: BrowserTabRef], BrowserPanelResult>().as("translateAgentBrowser"),
  "agent:set-browser-zoom": request<[input: BrowserZoom]>().as("setAgentBrowserZoom"),
  "agent:paste-browser-clipboard": request<[input: BrowserTabRef], BrowserPanelResult>().as(
    "pasteAgentBrowserClipboard",
  ),
  /** Asks the person where to put what the link leads to. */
  "agent:save-browser-link": request<[input: BrowserTabRef & { url: string }]>().as("saveBrowserLink"),
  "agent:use-browser-download": request<[use: BrowserDownloadUse]>().as("useBrowserDownload"),
  "agent:open-browser-in-system": request<[input: BrowserTabRef]>().as("openBrowserInSystemBrowser"),
  "agent:refresh-browser-preview-theme": request<[theme: BrowserPreviewTheme], number>().as(
    "refreshBrowserPreviewTheme",
  ),
  "agent:open-file-in-browser": request<[input: BrowserFileRequest], BrowserPageProjection>()
    .servedByCore("copied-file", undefined, { byName: true })
    .as("openFileInBrowser"),
  /** Lets the local page in a tab reach the web, in another tab. */
  "agent:open-browser-file-online": request<[input: BrowserTabRef], BrowserPageProjection>().as(
    "openBrowserFileOnline",
  ),
  "agent:connect-browser-guest-host": request<[], BrowserGuestRequest[]>().as("connectBrowserGuestHost"),

  "agent:get-browser-start-page": request<[], BrowserStartPage>().as("getBrowserStartPage"),
  "agent:add-browser-bookmark": request<
    [input: Pick<BrowserBookmark, "title" | "url"> & { favicon?: string }],
    BrowserStartPage
  >()
    .as("addBrowserBookmark")
    .changing("agent:get-browser-start-page"),
  "agent:remove-browser-bookmark": request<[id: string], BrowserStartPage>()
    .as("removeBrowserBookmark")
    .changing("agent:get-browser-start-page"),
  "agent:update-browser-home-url": request<[url: string]>()
    .as("updateBrowserHomeUrl")
    .changing("agent:get-browser-start-page"),
  "agent:clear-browser-history": request().as("clearBrowserHistory").changing("agent:get-browser-start-page"),
  "agent:set-browser-guest-visibility": notice<[pages: BrowserGuestVisibility[]]>().as("setBrowserGuestVisibility"),
  "agent:browser-state-changed": push<[state: BrowserPageProjection]>().as("onAgentBrowserStateChanged"),
  "agent:browser-download-status": push<[download: BrowserDownloadStatus]>().as("onAgentBrowserDownloadStatus"),
  "agent:browser-local-file-selection": push<[selection: BrowserFileSelection]>().as(
    "onAgentBrowserLocalFileSelection",
  ),
  "agent:browser-guests-changed": push<[guests: BrowserGuestRequest[]]>().as("onBrowserGuestsChanged"),
};
