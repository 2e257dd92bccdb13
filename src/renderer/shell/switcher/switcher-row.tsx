import type { SessionType, TabRecord } from "../../state";
import { sessionKinds } from "../session-kinds";
import { StatusMark, useSessionStatus } from "../tabs";
import { WorkspaceName } from "../workspace-name";

interface SwitcherRowProps {
  candidate: TabRecord & { type: SessionType };
  index: number;
  active: boolean;
  /** False until the pointer moves: a row that opens under it is not meant. */
  hoverEnabled: boolean;
  onMouseEnter(): void;
  onClick(): void;
}

export function SwitcherRow({ candidate, index, active, hoverEnabled, onMouseEnter, onClick }: SwitcherRowProps) {
  const { type, sessionId } = candidate;
  const { icon: Icon } = sessionKinds[type];
  const status = useSessionStatus(type, sessionId);
  const highlight = active ? "bg-selected" : hoverEnabled ? "hover:bg-hover" : "";
  return (
    <button
      type="button"
      tabIndex={-1}
      role="option"
      aria-selected={active}
      data-switcher-index={index}
      // The focus stays where the user works.
      onMouseDown={(event) => event.preventDefault()}
      onMouseEnter={onMouseEnter}
      onClick={onClick}
      className={`flex min-h-9 items-center gap-2.5 rounded-md px-2.5 text-left text-control ${highlight}`}
    >
      <Icon className="size-4 shrink-0 text-muted-foreground" />
      <span className="min-w-0 flex-1 one-line">{candidate.title}</span>
      <WorkspaceName sessionId={sessionId} />
      <StatusMark type={type} status={status} />
    </button>
  );
}
