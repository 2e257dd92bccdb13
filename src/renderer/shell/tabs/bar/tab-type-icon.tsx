import { useAtomValue } from "jotai";
import { BookOpen, CalendarClock, NotebookPen, SquareTerminal } from "lucide-react";
import type { TabRecord } from "../../../state";
import { agentSessionsByIdAtom } from "../../../state/agents";
import { FileTypeIcon } from "../../../ui/file-type-icon";
import { sessionKinds } from "../../session-kinds";

const icons = {
  chat: sessionKinds.chat.icon,
  agent: sessionKinds.agent.icon,
  terminal: SquareTerminal,
  scratch: NotebookPen,
  tutorial: BookOpen,
};

/** What kind of tab it is; of a file its kind, and of an agent's session whether an automation has made it. */
export function TabTypeIcon({ tab }: { tab: TabRecord }) {
  const { sourceAutomationId, sourceDelegationId } = useAtomValue(agentSessionsByIdAtom).get(tab.sessionId) ?? {};
  if (tab.type === "preview") return <FileTypeIcon name={tab.filePath ?? tab.title} />;
  const isAutomatic = tab.type === "agent" && sourceAutomationId && !sourceDelegationId;
  const Icon = isAutomatic ? CalendarClock : icons[tab.type];
  return <Icon aria-hidden className="size-4 shrink-0 text-muted-foreground" />;
}
