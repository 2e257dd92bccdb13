import type { AgentSessionRecord } from "./agent-session";

/** What a group sorts. */
export type PlanningScope = "todo" | "calendar";

export interface PlanningGroup {
  id: string;
  scope: PlanningScope;
  name: string;
  color?: string;
  sortOrder: number;
  createdAt: number;
  updatedAt: number;
}

export interface PlanningTag {
  id: string;
  name: string;
  color?: string;
  createdAt: number;
  updatedAt: number;
}

export interface PlanningReminder {
  id: string;
  targetType: "todo" | "calendar_event";
  targetId: string;
  triggerAt: number;
  snoozedUntil?: number;
  status: "pending" | "acknowledged" | "completed";
  origin: "manual" | "todo_due_at";
  acknowledgedAt?: number;
  lastNotifiedAt?: number;
  /** The chat in which somebody wanted it, a `ChatPlace` as JSON. */
  toldIn?: string;
  createdAt: number;
  updatedAt: number;
}

export interface DuePlanningReminder extends PlanningReminder {
  targetTitle: string;
  /** Of an event that begins at a time of the day. */
  startsAt?: number;
  group?: PlanningGroup;
  tags: PlanningTag[];
}

interface PlanningItem {
  id: string;
  title: string;
  notes?: string;
  groupId?: string;
  group?: PlanningGroup;
  tags: PlanningTag[];
  reminders: PlanningReminder[];
  workspaceId?: string;
  createdAt: number;
  updatedAt: number;
}

export interface PlanningTodo extends PlanningItem {
  status: "open" | "completed";
  priority: "low" | "medium" | "high";
  dueAt?: number;
  sessionLinks: { sessionId: string; firstTouchedAt: number; lastTouchedAt: number }[];
  completedAt?: number;
}

export interface PlanningCalendarEvent extends PlanningItem {
  startAt: number;
  endAt?: number;
  allDay: boolean;
  todoId?: string;
}

export interface TodoQuery {
  status?: PlanningTodo["status"];
  dueBefore?: number;
  /** Null: only those without a workspace. */
  workspaceId?: string | null;
  limit?: number;
}

export interface CalendarEventQuery {
  from?: number;
  to?: number;
  limit?: number;
}

interface PlanningItemInput {
  title: string;
  notes?: string | null;
  groupId?: string | null;
  tagIds?: string[];
  reminders?: { triggerAt: number }[];
  workspaceId?: string | null;
}

export interface TodoInput extends PlanningItemInput {
  priority?: PlanningTodo["priority"];
  dueAt?: number | null;
  /** The agent's session that works on it. */
  sessionId?: string;
}

export interface CalendarEventInput extends PlanningItemInput {
  startAt: number;
  endAt?: number | null;
  allDay?: boolean;
  todoId?: string | null;
}

/** Fields that are left out stay; null clears. `expectedUpdatedAt` refuses to overwrite another window's change. */
export type PlanningUpdate<Input> = Partial<Input> & { id: string; expectedUpdatedAt?: number };
export type TodoUpdate = PlanningUpdate<
  Omit<TodoInput, "reminders" | "sessionId"> & { status: PlanningTodo["status"] }
>;

export interface PlanningGroupInput {
  scope: PlanningScope;
  name: string;
  color?: string | null;
  sortOrder?: number;
}

/** In which workspace, and with which model, an agent is to work on it. */
export interface TodoForAgent {
  todoId: string;
  workspaceId: string;
  channelId?: string | undefined;
  modelId?: string | undefined;
}

export interface TodoActivation {
  todo: PlanningTodo;
  session: AgentSessionRecord;
}

export interface PlanningPlace {
  section: "todos" | "calendar" | "automations";
  /** A todo or an automation. */
  id?: string;
}

export interface PlanningChange {
  resources?: ("todos" | "calendar_events" | "todo_groups" | "calendar_groups" | "tags" | "reminders")[];
  /** All that is different in these lists. Without it they are read anew. */
  item?: { todo: PlanningTodo } | { event: PlanningCalendarEvent } | { deletedId: string };
}
