/** One tab of a window. */
export interface TabRecord {
  /** Unique within the window, and the same after a restart. */
  readonly id: string;
  readonly type: TabType;
  /** What the tab shows, or the session that it belongs to; a tab without a session has its own id here. */
  readonly sessionId: string;
  readonly title: string;
  /** Of a preview: the file. */
  readonly filePath?: string;
  readonly terminalId?: string;
  /** Of a page of the web: its id in the browser of the session. */
  readonly browserTabId?: string;
  /** Of a plugin's page. Without a session it belongs to the window. */
  readonly pluginId?: string;
  readonly pluginPageId?: string;
  /** Where a work tab is drawn; absent counts as "main". */
  readonly workSurface?: WorkSurface;
}

export type TabType = SessionType | WorkTabType | WindowTabType;
/** The kinds of tabs that show a session, of which a window has one each. */
export type SessionType = "chat" | "agent";
/** The kinds of tabs that belong to no session, and are there once. */
export type WindowTabType = "scratch" | "tutorial" | "frp-guide";
/** Tabs that belong to an agent's session and can stand beside it. */
type WorkTabType = "preview" | "terminal" | "browser" | "plugin";
/** The main surface shows the active tab, the right one a work tab beside it. */
export type WorkSurface = "main" | "right";

export interface TabState {
  /** In the order of the tab bar. */
  readonly tabs: readonly TabRecord[];
  readonly activeTabId: string | null;
  /** Keys of tabs, the most recently used first. */
  readonly mru: readonly string[];
}

export const scratchTabId = "__scratch__";
export const windowTabs: Readonly<Record<WindowTabType, TabRecord>> = {
  scratch: { id: scratchTabId, type: "scratch", sessionId: scratchTabId, title: "草稿纸" },
  tutorial: { id: "__tutorial__", type: "tutorial", sessionId: "__tutorial__", title: "使用教程" },
  "frp-guide": { id: "__frp_guide__", type: "frp-guide", sessionId: "__frp_guide__", title: "在外面连接" },
};

export const scratchTab = windowTabs.scratch;

export const previewTabIdFor = (sessionId: string, filePath: string) => `__preview__:${sessionId}:${filePath}`;
export const terminalTabIdFor = (sessionId: string, terminalId: string) => `__terminal__:${sessionId}:${terminalId}`;

export const browserTabIdFor = (sessionId: string, browserTabId: string) => `__browser__:${sessionId}:${browserTabId}`;
/** A page has one tab for each session with which it was opened, and one without any. */
export const pluginTabIdFor = (pluginId: string, pageId: string, sessionId = "") =>
  `__plugin__:${sessionId}:${pluginId}:${pageId}`;

export function isSessionTab(tab: TabRecord): tab is TabRecord & { type: SessionType } {
  return tab.type === "chat" || tab.type === "agent";
}

const workTabTypes: Readonly<Record<WorkTabType, true>> = {
  preview: true,
  terminal: true,
  browser: true,
  plugin: true,
};

/** A plugin's page can also belong to the window alone. */
export const isWorkTab = (tab: TabRecord): tab is TabRecord & { type: WorkTabType } =>
  tab.type in workTabTypes && tab.sessionId !== tab.id;

/** The tab to which a work tab belongs. */
export const ownerOf = (tabs: readonly TabRecord[], { sessionId }: Pick<TabRecord, "sessionId">) =>
  tabs.find((tab) => tab.sessionId === sessionId && !isWorkTab(tab));

export const isOnRightSurface = (tab: TabRecord) => tab.workSurface === "right";

/** Under which a tab stands in the list of those used last: a session's tab goes by its session. */
export const mruKeyOf = (tab: TabRecord) => (isWorkTab(tab) ? tab.id : tab.sessionId);
