import { useAtomValue } from "jotai";
import { BookOpen, CalendarClock, Compass, Globe, NotebookPen, SquareTerminal, Users } from "lucide-react";
import type { TabRecord } from "../../../state";
import { agentStateOf } from "../../../state/agents";
import { FileTypeIcon } from "../../../ui/file-type-icon";
import { sessionKinds } from "../../session-kinds";

const icons = {
  chat: sessionKinds.chat.icon,
  terminal: SquareTerminal,
  browser: Globe,
  scratch: NotebookPen,
  tutorial: BookOpen,
};
const look = "size-4 shrink-0 text-muted-foreground";

/** What kind of tab it is, and for a file of what kind that is. */
export function TabTypeIcon({ tab }: { tab: TabRecord }) {
  if (tab.type === "preview") return <FileTypeIcon name={tab.filePath ?? tab.title} />;
  if (tab.type === "agent") return <AgentIcon sessionId={tab.sessionId} />;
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
