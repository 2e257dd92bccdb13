/** A page of an agent session's browser. */
export interface BrowserTabRef {
  sessionId: string;
  tabId: string;
}

/** What the person has selected in a file; empty when nothing is any more. */
export interface BrowserFileSelection {
  sessionId: string;
  text: string;
  filePath: string;
  fileName: string;
}

/** What the browser of a session shows: its pages, and the one in front once more. */
export interface BrowserPageProjection extends BrowserPageState {
  sessionId: string;
  executionSource?: string;
  activeTabId: string | null;
  agentTabId: string | null;
  tabs: BrowserTabState[];
  trace: BrowserTraceEntry[];
  activity?: BrowserTraceEntry;
}

interface BrowserPageState {
  url: string;
  title: string;
  localFile?: { name: string; readOnly: true } | null;
  loading: boolean;
  visible: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  zoomFactor: number;
  translated: boolean;
  /** The page is a local file, and has asked for what it does not get: something in the web, or beside it. */
  lacks?: "web" | "files" | null;
  loadError?: string | null;
  find?: BrowserFindState | null;
  dialog?: BrowserDialog | null;
}

export interface BrowserTabState extends BrowserPageState {
  tabId: string;
  openedByAgent: boolean;
  audible: boolean;
}

export interface BrowserFindState {
  query: string;
  matchCase: boolean;
  matches: number;
  activeMatchOrdinal: number;
  searching: boolean;
}

export interface BrowserDialog {
  id: string;
  /**
   * What the page's script asks for; "login" when its site wants to know who is there, "resubmit" when loading the page
   * again would send a form once more.
   */
  type: string;
  message: string;
  defaultPrompt?: string;
  origin?: string;
  responding?: boolean;
}

export interface BrowserTraceEntry {
  id: string;
  action: string;
  summary: string;
  at: number;
  success: boolean;
  status: "verified" | "dispatched" | "failed" | "unknown";
  tabId: string;
  domain?: string | null;
  executionSource?: string;
}

/**
 * The host has a page that this window shows, with the ticket of its `WebView`. Every later message about the page
 * carries the ticket, too. Only the host knows which address and which profile it has.
 */
export interface BrowserGuestRequest extends BrowserTabRef {
  ticket: string;
}

export interface BrowserGuestVisibility extends BrowserTabRef {
  ticket: string;
  visible: boolean;
}

export interface BrowserFindRequest extends BrowserTabRef {
  query: string;
  next?: boolean;
  forward?: boolean;
  matchCase?: boolean;
}

export interface BrowserDialogAnswer extends BrowserTabRef {
  dialogId: string;
  accept: boolean;
  promptText?: string;
  login?: SiteLogin;
}

/** What the person has typed for one site. It is told to nobody else and kept nowhere. */
export interface SiteLogin {
  username: string;
  password: string;
}

export interface BrowserZoom extends BrowserTabRef {
  zoomFactor: number;
}

/** Whether the page shows a translation now, and why the last attempt did nothing. */
export interface BrowserPanelResult {
  translated: boolean;
  error?: string;
}

export interface BrowserFileRequest {
  sessionId: string;
  filePath: string;
  /** What a relative path starts from. */
  baseDir?: string;
  tabId?: string;
  /** The person lets this page reach the web, and it alone. */
  isOnline?: boolean;
}

/** How previews of local files look. */
export interface BrowserPreviewTheme {
  mode: "light" | "dark";
  /** Colours and sizes of a skin, by the name of their token. */
  tokens?: Readonly<Record<string, string>>;
}

export interface BrowserDownloadStatus extends BrowserTabRef {
  id: string;
  /** "started" comes again and again while it goes on. */
  status: "blocked" | "started" | "saved" | "cancelled" | "failed";
  /** Bytes that are there, and of the whole; 0 while nobody knows how many. */
  received?: number;
  total?: number;
  path?: string;
  reason?: "too-large" | "too-many" | "save" | "policy" | "timeout" | "request";
}

/** What the person does with a download of theirs, and with its file afterwards. */
export interface BrowserDownloadUse {
  id: string;
  action: "cancel" | "open" | "show";
}

export interface BrowserBookmark {
  id: string;
  title: string;
  url: string;
  favicon: string;
  createdAt: number;
}

export interface BrowserStartPage {
  /** What new tabs open; empty for the start page. */
  homeUrl: string;
  bookmarks: BrowserBookmark[];
  recentHistory: { title: string; url: string }[];
}
