import { BookOpen, NotebookPen, SquareTerminal } from "lucide-react";
import type { TabRecord } from "../../../state";
import { FileTypeIcon } from "../../../ui/file-type-icon";
import { sessionKinds } from "../../session-kinds";

const icons = {
  chat: sessionKinds.chat.icon,
  agent: sessionKinds.agent.icon,
  terminal: SquareTerminal,
  scratch: NotebookPen,
  tutorial: BookOpen,
};

/** What kind of tab it is, and for a file of what kind that is. */
export function TabTypeIcon({ tab }: { tab: TabRecord }) {
  if (tab.type === "preview") return <FileTypeIcon name={tab.filePath ?? tab.title} />;
  const Icon = icons[tab.type];
  return <Icon aria-hidden className="size-4 shrink-0 text-muted-foreground" />;
}
