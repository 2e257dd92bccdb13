import { useAtomValue } from "jotai";
import {
  BookOpen,
  CalendarClock,
  CircleAlert,
  Compass,
  Globe,
  NotebookPen,
  SquareTerminal,
  Users,
  Volume2,
} from "lucide-react";
import { browserSessionStatesAtom, type TabRecord } from "../../../state";
import { agentStateOf } from "../../../state/agents";
import { FileTypeIcon } from "../../../ui/file-type-icon";
import { Spinner } from "../../../ui/spinner";
import { sessionKinds } from "../../session-kinds";

const icons = {
  chat: sessionKinds.chat.icon,
  terminal: SquareTerminal,
  scratch: NotebookPen,
  tutorial: BookOpen,
};
const look = "size-4 shrink-0 text-muted-foreground";

/** What kind of tab it is, and for a file of what kind that is. */
export function TabTypeIcon({ tab }: { tab: TabRecord }) {
  if (tab.type === "preview") return <FileTypeIcon name={tab.filePath ?? tab.title} />;
  if (tab.type === "agent") return <AgentIcon sessionId={tab.sessionId} />;
  if (tab.type === "browser") return <PageIcon tab={tab} />;
  const Icon = icons[tab.type];
  return <Icon aria-hidden className={look} />;
}

/** Of a session whether it belongs to another one, or an automation has made it. */
function AgentIcon({ sessionId }: { sessionId: string }) {
  const session = useAtomValue(agentStateOf(sessionId).record);
  const Icon = session?.explorationParentSessionId
    ? Compass
    : session?.sourceDelegationId
      ? Users
      : session?.sourceAutomationId
        ? CalendarClock
        : sessionKinds.agent.icon;
  return <Icon aria-hidden className={look} />;
}

/** Of a page whether it loads, can be heard, or is the one in which the agent works. */
function PageIcon({ tab: { sessionId, browserTabId } }: { tab: TabRecord }) {
  const browser = useAtomValue(browserSessionStatesAtom).get(sessionId);
  const page = browser?.tabs.find(({ tabId }) => tabId === browserTabId);
  if (page?.dialog) return <CircleAlert aria-label="网页在等你回应" className="size-4 shrink-0 text-warning" />;
  if (page?.loading) {
    return (
      <span role="img" aria-label="加载中" className={`${look} *:size-4`}>
        <Spinner />
      </span>
    );
  }
  if (page?.audible) return <Volume2 aria-label="正在发声" className={look} />;
  if (page && page.tabId === browser?.agentTabId) {
    const AgentMark = sessionKinds.agent.icon;
    return <AgentMark aria-label="Agent 的页面" className={look} />;
  }
  return <Globe aria-hidden className={look} />;
}
