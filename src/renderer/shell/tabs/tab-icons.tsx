import { useAtomValue } from "jotai";
import { CalendarClock, CircleAlert, Compass, Globe, Users, Volume2 } from "lucide-react";
import { browserSessionStatesAtom, type TabRecord } from "../../state";
import { agentStateOf } from "../../state/agents";
import { Spinner } from "../../ui/spinner";
import { sessionKinds } from "../session-kinds";

export const tabIconLook = "size-4 shrink-0 text-muted-foreground";

/** Of a session whether it belongs to another one, or an automation has made it. */
export function AgentIcon({ sessionId }: { sessionId: string }) {
  const session = useAtomValue(agentStateOf(sessionId).record);
  const Icon = session?.explorationParentSessionId
    ? Compass
    : session?.sourceDelegationId
      ? Users
      : session?.sourceAutomationId
        ? CalendarClock
        : sessionKinds.agent.icon;
  return <Icon aria-hidden className={tabIconLook} />;
}

/** Of a page whether it loads, can be heard, or is the one in which the agent works. */
export function PageIcon({ tab: { sessionId, browserTabId } }: { tab: TabRecord }) {
  const browser = useAtomValue(browserSessionStatesAtom).get(sessionId);
  const page = browser?.tabs.find(({ tabId }) => tabId === browserTabId);
  if (page?.dialog) return <CircleAlert aria-label="网页在等你回应" className="size-4 shrink-0 text-warning" />;
  if (page?.loading) {
    return (
      <span role="img" aria-label="加载中" className={`${tabIconLook} *:size-4`}>
        <Spinner />
      </span>
    );
  }
  if (page?.audible) return <Volume2 aria-label="正在发声" className={tabIconLook} />;
  if (page && page.tabId === browser?.agentTabId) {
    const AgentMark = sessionKinds.agent.icon;
    return <AgentMark aria-label="Agent 的页面" className={tabIconLook} />;
  }
  return <Globe aria-hidden className={tabIconLook} />;
}
