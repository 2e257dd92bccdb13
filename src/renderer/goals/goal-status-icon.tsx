/*
 * Draws the status of a goal as a small icon, whose shape and colour come from one table. The
 * table's type asks for an entry for each status, so a new status does not compile until it has a
 * look.
 */
import type { GoalStatus } from "@riziro/shared/goals";
import { CircleCheck, CirclePause, CircleStop, CircleX, Target, TriangleAlert, type LucideIcon } from "lucide-react";

const looks: Readonly<Record<GoalStatus, { Icon: LucideIcon; colour: string }>> = {
  active: { Icon: Target, colour: "text-primary motion-safe:animate-pulse" },
  stopping: { Icon: Target, colour: "text-muted-foreground motion-safe:animate-pulse" },
  paused: { Icon: CirclePause, colour: "text-muted-foreground" },
  blocked: { Icon: TriangleAlert, colour: "text-warning" },
  failed: { Icon: CircleX, colour: "text-danger" },
  budget_limited: { Icon: TriangleAlert, colour: "text-warning" },
  stopped: { Icon: CircleStop, colour: "text-muted-foreground" },
  completed: { Icon: CircleCheck, colour: "text-success" },
};

export function GoalStatusIcon({ status }: { status: GoalStatus }) {
  const { Icon, colour } = looks[status];
  // Screen readers skip the icon, so the status needs words beside it.
  return <Icon aria-hidden className={`size-4 shrink-0 ${colour}`} />;
}
