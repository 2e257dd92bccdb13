/** One session as windows name it to each other. */
export interface WindowSessionRef {
  type: "chat" | "agent";
  sessionId: string;
}

/** A session's tab as it travels from window to window, with what the user has typed but not sent. */
export interface WindowTab extends WindowSessionRef {
  id: string;
  title: string;
  parentSessionId?: string;
  draft?: string;
  draftHtml?: string;
}

/** The Core through which a window serves a session. */
export interface WindowCoreRef {
  targetId: string;
  coreId?: string;
  generation?: number;
}

export interface AppWindowSummary {
  id: string;
  isPrimary: boolean;
  title: string;
  isMinimized: boolean;
  sessions: WindowSessionRef[];
}

/** What a window's page must know before it shows anything. */
export interface WindowBootstrap {
  windowId: string;
  openWindows: AppWindowSummary[];
  kind: string;
  isPrimary: boolean;
  /** Where the person's data lies, with "~" for their home folder. */
  dataDir: string;
  initialTab: WindowTab | null;
  /** Only while the window has not yet taken over the tab that it was opened for. */
  handoffId?: string;
  /** Tabs that no window has; only the primary window is asked to take them back. */
  recoverableHandoffs: WindowTabHandoff[];
}

/** How the move of a tab ended, told to the window that gave it away. */
export interface WindowTabHandoff {
  handoffId: string;
  status: "committed" | "failed";
  tab: WindowTab;
  sourceCore: WindowCoreRef;
  error?: string;
  /** The tab went to a window that was open already. */
  existingWindowMove?: boolean;
  sourceGeneration?: number;
}

/** What the host asks of a page while a session moves between windows; the page's answer carries the id back. */
interface WindowMoveRequest {
  handoffId: string;
  core: WindowCoreRef;
}

export interface WindowNavigationRequest extends WindowMoveRequest {
  intentId: string;
  action: "probe" | "open-local" | "activate";
  session: WindowSessionRef;
}

export interface WindowPrepareRequest extends WindowMoveRequest {
  session: WindowSessionRef;
}

export interface WindowAcceptRequest extends WindowMoveRequest {
  tab: WindowTab;
}

export type WindowMoveResult = { ok: true } | { ok: false; error: string };
export type WindowOpenResult = { ok: true; accepted: true; handoffId: string } | { ok: false; error: string };
