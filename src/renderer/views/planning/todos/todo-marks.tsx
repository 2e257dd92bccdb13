import { addDays } from "@riziro/shared/calendar-day";
import type { PlanningTodo } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { Badge } from "../../../ui/badge";
import { isOverdue, shortPlanDate } from "../plan-date";
import { minuteAtom } from "../../../state/planning/today";
import { useLinkedSessions } from "./linked-sessions";

const priorities = {
  high: { label: "高优先级", tone: "danger" },
  medium: { label: "中优先级", tone: "neutral" },
  low: { label: "低优先级", tone: "neutral" },
} as const;

export const priorityLabel = (priority: PlanningTodo["priority"]) => priorities[priority].label;
/**
 * The tuple sets the order of the options, from high to low, and `as const` keeps each value a
 * literal priority instead of any string.
 */
export const priorityOptions = (["high", "medium", "low"] as const).map((value) => ({
  value,
  label: priorities[value].label,
}));

/** What there is to know of a todo besides its title. */
export function TodoMarks({ todo, today }: { todo: PlanningTodo; today: number }) {
  const { dueAt, status, priority, group, tags } = todo;
  const sessions = useLinkedSessions(todo);
  const now = useAtomValue(minuteAtom);
  const reminderCount = todo.reminders.filter((reminder) => reminder.status === "pending").length;
  const date = dueAt === undefined ? "" : shortPlanDate(dueAt, today);
  return (
    <span className="flex flex-wrap gap-1">
      {dueAt !== undefined &&
        (status === "open" && isOverdue(dueAt, now) ? (
          <Badge tone="danger">已逾期 · {date}</Badge>
        ) : (
          <Badge tone={dueAt < addDays(today, 1) ? "primary" : "neutral"}>计划 {date}</Badge>
        ))}
      <Badge tone={priorities[priority].tone}>{priorities[priority].label}</Badge>
      {group && <Badge>{group.name}</Badge>}
      {tags.map(({ id, name }) => (
        <Badge key={id}>#{name}</Badge>
      ))}
      {reminderCount > 0 && <Badge>提醒 {reminderCount}</Badge>}
      {sessions.length > 0 && <Badge>会话 {sessions.length}</Badge>}
    </span>
  );
}
