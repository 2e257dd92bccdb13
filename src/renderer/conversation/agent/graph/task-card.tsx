/*
 * Draws one task of the graph as a button at the place the layout gave it. The status picks icon,
 * label and tone from taskLooks, while a reason for abandonment overrides the border, the text and
 * the foot. The card holds no state: a click reports the id and keyboard focus reports the place,
 * and the owner decides what follows.
 */
import type { TaskGraphNode } from "@riziro/shared/messages";
import { Users } from "lucide-react";
import { Badge } from "../../../ui/badge";
import { CARD, type PlacedTask } from "./graph-layout";
import { taskLooks, type HarnessState } from "./task-look";

interface TaskCardProps {
  task: TaskGraphNode;
  place: PlacedTask;
  badge: HarnessState["badge"];
  /** A child session works on it. */
  isDelegated: boolean;
  isSelected: boolean;
  onSelect(id: string): void;
  onFocus(place: PlacedTask): void;
}

export function TaskCard({ task, place, badge, isDelegated, isSelected, onSelect, onFocus }: TaskCardProps) {
  const { id, subject, description, status, artifact, abandonReason } = task;
  const { Icon, label, tone } = taskLooks[status];
  // Covers the two statuses whose title is struck through; a failed task keeps its plain title.
  const isOver = status === "completed" || status === "cancelled";
  const edge = abandonReason ? "border-dashed border-warning opacity-60" : "border-border";
  // An abandoned task shows no file count, even if it has artifacts.
  const fileCount = abandonReason ? 0 : artifact.length;
  // A foot takes room from the description, which is then clamped to one line instead of two.
  const hasFoot = badge !== undefined || fileCount > 0;
  // An abandoned card already gets its opacity from the edge classes. Leaving it out here keeps
  // two opacity classes from competing on a card that is both cancelled and abandoned.
  const fading = status === "cancelled" && !abandonReason ? "opacity-70" : "";
  return (
    <button
      type="button"
      data-task-id={id}
      data-task-status={status}
      aria-pressed={isSelected}
      title={abandonReason && `已放弃：${abandonReason}`}
      onClick={() => onSelect(id)}
      onFocus={() => onFocus(place)}
      className={`absolute flex flex-col gap-1 rounded-lg border bg-popover p-2.5 text-left text-control shadow-raised transition-[border-color,scale] hover:border-outline ${edge} ${fading} ${isSelected ? "scale-103 border-ring!" : ""}`}
      style={{ ...CARD, left: place.x, top: place.y }}
    >
      <span className="flex w-full items-center gap-1.5">
        <Icon
          role="img"
          aria-label={label}
          className={`size-4 shrink-0 ${tone} ${status === "in_progress" ? "motion-safe:animate-spin" : ""}`}
        />
        <span className={`one-line min-w-0 flex-1 font-medium ${isOver ? "text-muted-foreground line-through" : ""}`}>
          {subject}
        </span>
        {isDelegated && <Users role="img" aria-label="子会话" className="size-3.5 shrink-0 text-muted-foreground" />}
      </span>
      <span className={`${hasFoot ? "line-clamp-1" : "line-clamp-2"} text-caption text-muted-foreground`}>
        {abandonReason ? `放弃：${abandonReason}` : description}
      </span>
      {hasFoot && (
        <span className="mt-auto flex items-center gap-1.5 text-caption text-muted-foreground">
          {badge && <Badge tone={badge.tone}>{badge.label}</Badge>}
          {fileCount > 0 && `${fileCount} 个文件`}
        </span>
      )}
    </button>
  );
}
