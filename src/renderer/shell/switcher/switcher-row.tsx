/*
 * Draws one session in the switcher as an option that leaves all decisions to its parent: the row
 * reports the pointer and clicks, and gets back whether it is highlighted. It stays out of the tab
 * order and does not take the focus when pressed.
 */
import type { SessionType, TabRecord } from "../../state";
import { sessionKinds } from "../session-kinds";
import { SessionMarks } from "../session-marks";
import { TitleText } from "../title-text";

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
  // The chosen row keeps its own colour even under the pointer; the others react to it only once
  // hovering is enabled.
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
      <TitleText title={candidate.title} className="flex-1" />
      <SessionMarks type={type} sessionId={sessionId} />
    </button>
  );
}
