/*
 * Draws the two marks of sessions that belong together: an icon for how a child's task ended, and
 * the button on a parent that counts its children and folds them. The icon comes from a table
 * keyed by status. The button keeps no state of its own but records the choice in a shared atom,
 * from which the list can be drawn anew.
 */
import { useSetAtom } from "jotai";
import { Check, ChevronDown, ChevronRight, Clock, Minus, X, type LucideIcon } from "lucide-react";
import { delegationLabels } from "../../../state/agents";
import { Tooltip } from "../../../ui/tooltip";
import type { Family } from "../list/families";
import { StatusMark } from "../../tabs";
import { openFamiliesAtom } from "../sidebar-atoms";

/** What has become of the task of a child that is not at work. */
export function OutcomeMark({ status }: { status: string | null | undefined }) {
  // A missing status is looked up as an empty key, which has no entry, so nothing is drawn; the
  // same goes for a status the table does not know.
  const outcome = outcomes[status ?? ""];
  if (!outcome) return null;
  const { Icon, label, tone = "text-muted-foreground" } = outcome;
  return <Icon role="img" aria-label={label} className={`size-3.5 shrink-0 ${tone}`} />;
}

/**
 * The tone is given only where it differs from the muted default, as for a failure.
 */
const outcomes: Partial<Record<string, { Icon: LucideIcon; label: string; tone?: string }>> = {
  running: { Icon: Clock, label: "等待开始" },
  completed: { Icon: Check, label: delegationLabels.completed },
  failed: { Icon: X, label: delegationLabels.failed, tone: "text-danger" },
  cancelled: { Icon: Minus, label: delegationLabels.cancelled },
  interrupted: { Icon: Minus, label: delegationLabels.interrupted },
};

/** Shows and hides the sessions beneath a parent. */
export function FamilyToggle({ parentId, family: { count, isFolded, status } }: { parentId: string; family: Family }) {
  // A press stores the present isFolded under the parent's id: folded gives true, meaning open
  // from now on, and unfolded gives false. The choices for other parents are copied over
  // unchanged.
  const choose = useSetAtom(openFamiliesAtom);
  const Icon = isFolded ? ChevronRight : ChevronDown;
  const deed = isFolded ? "展开" : "收起";
  return (
    <Tooltip text={`${deed} ${count} 个子会话`}>
      <button
        type="button"
        tabIndex={-1}
        aria-label={`${deed} ${count} 个子会话`}
        aria-expanded={!isFolded}
        onClick={() => choose((chosen) => ({ ...chosen, [parentId]: isFolded }))}
        className="mr-1 flex h-6 shrink-0 items-center gap-0.5 rounded-md px-1 text-caption text-muted-foreground tabular-nums transition-colors hover:bg-pressed hover:text-foreground"
      >
        <StatusMark type="agent" status={status} />
        {count}
        <Icon aria-hidden className="size-3.5" />
      </button>
    </Tooltip>
  );
}
