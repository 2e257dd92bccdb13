import { addDays } from "@riziro/shared/calendar-day";
import type { PlanningTodo } from "@riziro/shared/messages";

/** "all", "today", or "group:" and the id of a group. */
export type TodoFilter = "all" | "today" | `group:${string}`;

export const filterOfGroup = (id: string): TodoFilter => `group:${id}`;

/** Where a new todo is found again. What is planned for later is not among today's. */
export const filterShowing = (todo: PlanningTodo, today: number): TodoFilter =>
  todo.groupId ? filterOfGroup(todo.groupId) : matchesFilter(todo, "today", today) ? "today" : "all";

/** "Today" is what is due by its end, what was put off too long included, and what was done of it. */
export function matchesFilter(todo: PlanningTodo, filter: TodoFilter, today: number): boolean {
  if (filter === "all") return true;
  if (filter !== "today") return filter === filterOfGroup(todo.groupId ?? "");
  if (todo.dueAt === undefined || todo.dueAt >= addDays(today, 1)) return false;
  return todo.status === "open" || (todo.completedAt ?? 0) >= today;
}
