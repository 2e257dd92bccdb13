/** A page of an agent session's browser. */
export interface BrowserTabRef {
  sessionId: string;
  tabId: string;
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

/** The host asks a window to show a browser page; every later message about it carries the ticket. */
export interface BrowserGuestRequest extends BrowserTabRef {
  ticket: string;
  src: string;
  partition: string;
}

export interface BrowserGuestClaim extends BrowserTabRef {
  ticket: string;
  guestId: number;
}

export interface BrowserGuestVisibility extends BrowserTabRef {
  ticket: string;
  visible: boolean;
}

/** Shortcuts that must reach the window although a web page has the focus. */
export interface BrowserShortcutContext {
  scopeId: string;
  revision: number;
  target?: BrowserTabRef;
  bindings: { id: string; key: string; meta: boolean; control: boolean; shift: boolean; alt: boolean }[];
}

export interface BrowserShortcutHit extends BrowserTabRef {
  scopeId: string;
  revision: number;
  ticket: string;
  shortcutId: string;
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
}

export interface BrowserDownloadStatus extends BrowserTabRef {
  id: string;
  status: "blocked" | "started" | "saved" | "cancelled" | "failed";
  path?: string;
  reason?: "too-large" | "save" | "policy" | "timeout" | "request";
}

export interface BrowserFileSelection {
  sessionId: string;
  /** Empty when nothing is selected any more. */
  text: string;
  filePath: string;
  fileName: string;
}

export interface BrowserBookmark {
  id: string;
  title: string;
  url: string;
  favicon: string;
  createdAt: number;
}

export interface BrowserStartPage {
  bookmarks: BrowserBookmark[];
  recentHistory: { title: string; url: string }[];
}
