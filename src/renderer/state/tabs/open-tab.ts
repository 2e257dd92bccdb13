import { scratchTab, scratchTabId, tutorialTab, type SessionType, type TabRecord } from "./tab-record";

export type OpenTabRequest =
  | { readonly type: SessionType; readonly sessionId: string; readonly title: string }
  | { readonly type: "scratch" }
  | { readonly type: "tutorial" };

/** Opens a tab, or finds it: a tab that is open already keeps its place and its title. */
export function openTab(
  tabs: readonly TabRecord[],
  request: OpenTabRequest,
): { tabs: readonly TabRecord[]; activeTabId: string } {
  if (request.type === "scratch") return { tabs: withScratch(tabs), activeTabId: scratchTabId };
  const { type, sessionId, title } = request.type === "tutorial" ? tutorialTab : request;
  const existing = tabs.find((tab) => tab.type === type && tab.sessionId === sessionId);
  const opened = existing ? tabs : [...tabs, { id: sessionId, type, sessionId, title }];
  return { tabs: withScratch(opened), activeTabId: existing?.id ?? sessionId };
}

/** The scratch tab cannot be closed; where it is missing, it comes first. */
export function withScratch(tabs: readonly TabRecord[]): readonly TabRecord[] {
  return tabs.some(({ id }) => id === scratchTabId) ? tabs : [scratchTab, ...tabs];
}
