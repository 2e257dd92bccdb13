/** One tab of a window. */
export interface TabRecord {
  /** Unique within the window, and the same after a restart. */
  readonly id: string;
  readonly type: TabType;
  /** What the tab shows; a tab without a session has its own id here. */
  readonly sessionId: string;
  readonly title: string;
}

export type TabType = SessionType | "scratch" | "tutorial";
/** The kinds of tabs that show a session, of which a window has one each. */
export type SessionType = "chat" | "agent";

export interface TabState {
  /** In the order of the tab bar. */
  readonly tabs: readonly TabRecord[];
  readonly activeTabId: string | null;
  /** Keys of tabs, the most recently used first. */
  readonly mru: readonly string[];
}

export const scratchTabId = "__scratch__";
export const scratchTab: TabRecord = { id: scratchTabId, type: "scratch", sessionId: scratchTabId, title: "草稿" };
export const tutorialTab: TabRecord = {
  id: "__tutorial__",
  type: "tutorial",
  sessionId: "__tutorial__",
  title: "使用教程",
};

export function isSessionTab(tab: TabRecord): tab is TabRecord & { type: SessionType } {
  return tab.type === "chat" || tab.type === "agent";
}
