import type { BrowserPageProjection, BrowserTabState } from "@riziro/shared/messages";

export type BrowserPageState = BrowserPageProjection & BrowserTabState;

/** What one page of a session's browser shows; null when the host knows no such page. */
export function browserPageState(
  projection: BrowserPageProjection | undefined,
  browserTabId: string,
): BrowserPageState | null {
  const tab = projection?.tabs.find(({ tabId }) => tabId === browserTabId);
  return projection && tab ? { ...projection, ...tab, activeTabId: browserTabId } : null;
}
