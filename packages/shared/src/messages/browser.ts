import { notice, push, request } from "./row";
import type {
  BrowserBookmark,
  BrowserDialogAnswer,
  BrowserDownloadStatus,
  BrowserFileSelection,
  BrowserFindRequest,
  BrowserGuestClaim,
  BrowserGuestRequest,
  BrowserGuestVisibility,
  BrowserPageProjection,
  BrowserShortcutContext,
  BrowserShortcutHit,
  BrowserStartPage,
  BrowserTabRef,
} from "./types/browser";

/** The browser that an agent shares with the user. */
export const browserMessages = {
  "agent:open-browser": request<[sessionId: string], BrowserPageProjection>().as("openAgentBrowser"),
  "agent:close-browser": request<[sessionId: string]>().as("closeAgentBrowser"),
  "agent:hide-browser": request<[sessionId: string]>().as("hideAgentBrowser"),
  "agent:list-browser-tabs": request<[sessionId: string]>().as("listAgentBrowserTabs"),
  "agent:create-browser-tab": request<
    [input: { sessionId: string; [detail: string]: unknown }],
    BrowserPageProjection
  >().as("createAgentBrowserTab"),
  "agent:select-browser-tab": request<[input: BrowserTabRef]>().as("selectAgentBrowserTab"),
  "agent:close-browser-tab": request<[input: BrowserTabRef]>().as("closeAgentBrowserTab"),
  "agent:get-browser-state": request<[sessionId: string], BrowserPageProjection | null>().as("getAgentBrowserState"),
  "agent:navigate-browser": request<[input: BrowserTabRef & { url: string }], BrowserPageProjection>().as(
    "navigateAgentBrowser",
  ),
  "agent:go-back-browser": request<[sessionId: string, tabId?: string]>().as("goBackAgentBrowser"),
  "agent:go-forward-browser": request<[sessionId: string, tabId?: string]>().as("goForwardAgentBrowser"),
  "agent:reload-browser": request<[sessionId: string, tabId?: string]>().as("reloadAgentBrowser"),
  "agent:stop-browser-page": request<[input: BrowserTabRef]>().as("stopBrowserPage"),
  "agent:find-browser-page": request<[input: BrowserFindRequest]>().as("findBrowserPage"),
  "agent:clear-browser-find": request<[input: BrowserTabRef]>().as("clearBrowserFind"),
  "agent:respond-browser-dialog": request<[input: BrowserDialogAnswer]>().as("respondBrowserDialog"),
  "agent:translate-browser": request<[input: unknown]>().as("translateAgentBrowser"),
  "agent:set-browser-zoom": request<[input: unknown]>().as("setAgentBrowserZoom"),
  "agent:paste-browser-clipboard": request<[input: unknown]>().as("pasteAgentBrowserClipboard"),
  "agent:open-browser-in-system": request<[input: unknown]>().as("openBrowserInSystemBrowser"),
  "agent:refresh-browser-preview-theme": request<[input: unknown]>().as("refreshBrowserPreviewTheme"),
  "agent:open-file-in-browser": request<[input: unknown]>().as("openFileInBrowser"),
  "agent:connect-browser-guest-host": request<[], BrowserGuestRequest[]>().as("connectBrowserGuestHost"),
  "agent:bind-browser-guest": request<[claim: BrowserGuestClaim]>().as("bindBrowserGuest"),
  "agent:get-browser-guests": request<[], BrowserGuestRequest[]>().as("getBrowserGuests"),
  "agent:get-browser-start-page": request<[], BrowserStartPage>().as("getBrowserStartPage"),
  "agent:add-browser-bookmark": request<
    [input: Pick<BrowserBookmark, "title" | "url"> & { favicon?: string }],
    BrowserBookmark[]
  >().as("addBrowserBookmark"),
  "agent:remove-browser-bookmark": request<[id: string]>().as("removeBrowserBookmark"),
  "agent:update-browser-home-url": request<[url: string]>().as("updateBrowserHomeUrl"),
  "agent:clear-browser-history": request().as("clearBrowserHistory"),
  "agent:set-browser-foreground": notice<[sessionId: string]>().as("setAgentBrowserForeground"),
  "agent:set-browser-guest-visibility": notice<[pages: BrowserGuestVisibility[]]>().as("setBrowserGuestVisibility"),
  "agent:set-browser-shortcut-context": notice<[context: BrowserShortcutContext]>().as("setBrowserShortcutContext"),
  "agent:browser-state-changed": push<[state: BrowserPageProjection]>().as("onAgentBrowserStateChanged"),
  "agent:browser-download-status": push<[download: BrowserDownloadStatus]>().as("onAgentBrowserDownloadStatus"),
  "agent:browser-local-file-selection": push<[selection: BrowserFileSelection]>().as(
    "onAgentBrowserLocalFileSelection",
  ),
  "agent:browser-guests-changed": push<[guests: BrowserGuestRequest[]]>().as("onBrowserGuestsChanged"),
  "agent:browser-guest-focused": push<[payload: unknown]>().as("onBrowserGuestFocused"),
  "agent:browser-shortcut": push<[hit: BrowserShortcutHit]>().as("onBrowserShortcut"),
};
