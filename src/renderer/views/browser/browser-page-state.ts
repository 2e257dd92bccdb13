import type { BrowserTabState, BrowserTraceEntry } from "@riziro/shared/messages";
import type { BrowserSessionState } from "../../state";

/** What one page of a session's browser shows, and what the agent does in that browser. */
export interface BrowserPageState extends BrowserTabState {
  /** It is the page that the session shows in front. */
  isFront: boolean;
  /** The page that the agent works in. */
  agentTab: BrowserTabState | undefined;
  trace: readonly BrowserTraceEntry[];
}

export const isWebPage = ({ url, localFile }: BrowserPageState) => /^https?:/.test(url) && !localFile;

/** Null when the host knows no such page. */
export function browserPageState(
  projection: BrowserSessionState | undefined,
  browserTabId: string,
): BrowserPageState | null {
  const page = projection?.tabs.find(({ tabId }) => tabId === browserTabId);
  if (!projection || !page) return null;
  const { activeTabId, agentTabId, tabs, trace } = projection;
  return {
    ...page,
    isFront: activeTabId === browserTabId,
    agentTab: tabs.find(({ tabId }) => tabId === agentTabId),
    trace,
  };
}
