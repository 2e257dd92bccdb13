import { push, request } from "./row";
import type {
  CalendarEventInput,
  CalendarEventQuery,
  DuePlanningReminder,
  PlanningCalendarEvent,
  PlanningChange,
  PlanningGroup,
  PlanningGroupInput,
  PlanningPlace,
  PlanningScope,
  PlanningTag,
  PlanningTodo,
  PlanningUpdate,
  TodoActivation,
  TodoForAgent,
  TodoInput,
  TodoQuery,
  TodoUpdate,
} from "./types/planning";

/** Todos, calendar events and their reminders. */
export const planningMessages = {
  "planning:list-todos": request<[input?: TodoQuery], PlanningTodo[]>()
    .servedByCore("planning", "listTodos")
    .as("listTodos"),
  "planning:create-todo": request<[input: TodoInput], PlanningTodo>()
    .servedByCore("planning", "createTodo")
    .as("createTodo"),
  "planning:start-todo-agent": request<[input: TodoForAgent], TodoActivation>()
    .servedByCore("planning", "startTodoAgent")
    .as("startTodoAgent"),
  "planning:update-todo": request<[input: TodoUpdate], PlanningTodo | null>()
    .servedByCore("planning", "updateTodo")
    .as("updateTodo"),
  "planning:delete-todo": request<[id: string, workspaceId?: string]>()
    .servedByCore("planning", "deleteTodo")
    .as("deleteTodo"),
  "planning:list-calendar-events": request<[input?: CalendarEventQuery], PlanningCalendarEvent[]>()
    .servedByCore("planning", "listCalendarEvents")
    .as("listCalendarEvents"),
  "planning:create-calendar-event": request<[input: CalendarEventInput], PlanningCalendarEvent>()
    .servedByCore("planning", "createCalendarEvent")
    .as("createCalendarEvent"),
  "planning:update-calendar-event": request<[input: PlanningUpdate<CalendarEventInput>], PlanningCalendarEvent | null>()
    .servedByCore("planning", "updateCalendarEvent")
    .as("updateCalendarEvent"),
  "planning:delete-calendar-event": request<[id: string, workspaceId?: string]>()
    .servedByCore("planning", "deleteCalendarEvent")
    .as("deleteCalendarEvent"),
  "planning:list-groups": request<[scope: PlanningScope, workspaceId?: string], PlanningGroup[]>()
    .servedByCore("planning", "listPlanningGroups")
    .as("listPlanningGroups"),
  "planning:create-group": request<[input: PlanningGroupInput], PlanningGroup>()
    .servedByCore("planning", "createPlanningGroup")
    .as("createPlanningGroup"),
  "planning:update-group": request<
    [input: Partial<PlanningGroupInput> & { id: string; scope: PlanningScope }],
    PlanningGroup | null
  >()
    .servedByCore("planning", "updatePlanningGroup")
    .as("updatePlanningGroup"),
  "planning:delete-group": request<[scope: PlanningScope, id: string, workspaceId?: string]>()
    .servedByCore("planning", "deletePlanningGroup")
    .as("deletePlanningGroup"),
  "planning:list-tags": request<[workspaceId?: string], PlanningTag[]>()
    .servedByCore("planning", "listPlanningTags")
    .as("listPlanningTags"),
  "planning:create-tag": request<[input: { name: string; color?: string }], PlanningTag>()
    .servedByCore("planning", "createPlanningTag")
    .as("createPlanningTag"),
  "planning:update-tag": request<[input: { id: string; name?: string; color?: string }], PlanningTag | null>()
    .servedByCore("planning", "updatePlanningTag")
    .as("updatePlanningTag"),
  "planning:delete-tag": request<[id: string, workspaceId?: string]>()
    .servedByCore("planning", "deletePlanningTag")
    .as("deletePlanningTag"),
  "planning:list-active-reminders": request<[workspaceId?: string], DuePlanningReminder[]>()
    .servedByCore("planning", "listActivePlanningReminders")
    .as("listActivePlanningReminders"),
  "planning:acknowledge-reminder": request<[id: string, workspaceId?: string]>()
    .servedByCore("planning", "acknowledgePlanningReminder")
    .as("acknowledgePlanningReminder"),
  "planning:snooze-reminder": request<[input: { id: string; minutes: number }, workspaceId?: string]>()
    .servedByCore("planning", "snoozePlanningReminder")
    .as("snoozePlanningReminder"),
  "planning:open-window": request<[], void>().as("openPlanningWindow"),
  /** The planning window shows no sessions. */
  "planning:open-session": request<[sessionId: string, title: string], void>().as("openSessionInMainWindow"),
  /** To the main window, which goes over to the Core with which the planning window works. */
  "planning:todo-agent-session-ready":
    push<[activation: TodoActivation, targetId: string]>().as("onTodoAgentSessionReady"),
  "planning:reminder-due": push<[reminders: DuePlanningReminder[]]>()
    .servedByCore("planning")
    .as("onPlanningRemindersDue"),
  "planning:changed": push<[change: PlanningChange]>().servedByCore("planning").as("onPlanningChanged"),
  /** To the main window, which goes over to whoever has it: the person has clicked on a notice. */
  "planning:show": push<[place: PlanningPlace, targetId: string]>().as("onShowPlanning"),
};
