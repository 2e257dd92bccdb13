import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { PlanningStore } from "@riziro/session-store/planning";
import type { PlanningChange, TodoActivation } from "@riziro/shared/messages";
import { normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type * as z from "zod";
import type { PlanningPorts } from ".";
import * as inputs from "./inputs";

interface HandlerParts extends Pick<PlanningPorts, "sessions" | "planningWindow" | "showWindowBeside"> {
  store: PlanningStore;
  /** A todo's agent has its session, which the asking window may not be able to show. */
  showActivation(window: DesktopWindow, activation: TodoActivation): Promise<void>;
  /**
   * Names kinds of records, not single ones, so a handler has to list each kind that its write can
   * touch; one left out would not be announced.
   */
  changed(...resources: NonNullable<PlanningChange["resources"]>): void;
}

/**
 * Returns the parsed output, not the value given, so what the schema fills in or converts reaches
 * the store. The page gets one general message whichever field was wrong.
 */
function read<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const result = schema.safeParse(value);
  if (!result.success) throw new Error("任务/日程的参数无效");
  return result.data;
}

export function registerPlanningHandlers(messages: PageMessages, parts: HandlerParts): void {
  const { store, changed, showActivation, sessions, planningWindow, showWindowBeside } = parts;

  messages.handle("planning:list-todos", (_, query) => store.listTodos(inputs.todoQuery(query)));
  messages.handle("planning:create-todo", (_, input) => {
    const todo = store.createTodo(read(inputs.todoInput, input));
    changed("todos", "reminders");
    return todo;
  });
  messages.handle("planning:update-todo", (_, update) => {
    const todo = store.updateTodo(read(inputs.todoUpdate, update));
    if (todo) changed("todos", "reminders");
    return todo ?? null;
  });
  messages.handle("planning:delete-todo", (_, id) => {
    if (store.deleteTodo(read(inputs.recordId, id))) changed("todos", "calendar_events", "reminders");
  });

  messages.handle("planning:list-calendar-events", (_, query) => store.listCalendarEvents(inputs.eventQuery(query)));
  messages.handle("planning:create-calendar-event", (_, input) => {
    const event = store.createCalendarEvent(read(inputs.eventInput, input));
    changed("calendar_events", "reminders");
    return event;
  });
  messages.handle("planning:update-calendar-event", (_, update) => {
    const event = store.updateCalendarEvent(read(inputs.eventUpdate, update));
    if (event) changed("calendar_events", "reminders");
    return event ?? null;
  });
  messages.handle("planning:delete-calendar-event", (_, id) => {
    if (store.deleteCalendarEvent(read(inputs.recordId, id))) changed("calendar_events", "reminders");
  });

  const groupsOf = (scope: "todo" | "calendar") => (scope === "todo" ? "todo_groups" : "calendar_groups");
  const itemsOf = (scope: "todo" | "calendar") => (scope === "todo" ? "todos" : "calendar_events");
  messages.handle("planning:list-groups", (_, scope) => store.listPlanningGroups(read(inputs.planningScope, scope)));
  messages.handle("planning:create-group", (_, input) => {
    const group = store.createPlanningGroup(read(inputs.groupInput, input));
    // A new group holds no items yet, so announcing the groups is enough; updating or deleting one
    // concerns its items as well.
    changed(groupsOf(group.scope));
    return group;
  });
  messages.handle("planning:update-group", (_, update) => {
    const group = store.updatePlanningGroup(read(inputs.groupUpdate, update));
    // The scope is taken from the stored group, not from what the page sent.
    if (group) changed(groupsOf(group.scope), itemsOf(group.scope));
    return group ?? null;
  });
  messages.handle("planning:delete-group", (_, givenScope, id) => {
    // Scope and ID are both checked before the store is called, so a wrong one leaves everything
    // as it was.
    const scope = read(inputs.planningScope, givenScope);
    store.deletePlanningGroup(scope, read(inputs.recordId, id));
    changed(groupsOf(scope), itemsOf(scope));
  });

  messages.handle("planning:list-tags", () => store.listPlanningTags());
  messages.handle("planning:create-tag", (_, input) => {
    const tag = store.createPlanningTag(read(inputs.tagInput, input));
    changed("tags");
    return tag;
  });
  messages.handle("planning:update-tag", (_, update) => {
    const tag = store.updatePlanningTag(read(inputs.tagUpdate, update));
    if (tag) changed("tags", "todos", "calendar_events");
    return tag ?? null;
  });
  messages.handle("planning:delete-tag", (_, id) => {
    store.deletePlanningTag(read(inputs.recordId, id));
    // Announced whether or not the tag existed, as the store's result isn't looked at.
    changed("tags", "todos", "calendar_events");
  });

  messages.handle("planning:list-active-reminders", () => store.listActivePlanningReminders());
  messages.handle("planning:acknowledge-reminder", (_, id) => {
    store.acknowledgePlanningReminder(read(inputs.recordId, id));
    changed("reminders", "todos", "calendar_events");
  });
  messages.handle("planning:snooze-reminder", (_, input) => {
    const { id, minutes } = read(inputs.snooze, input);
    store.snoozePlanningReminder(id, minutes);
    changed("reminders", "todos", "calendar_events");
  });

  messages.handle("planning:open-window", ({ window }) => planningWindow.open(window));
  messages.handle("planning:open-session", async ({ window }, sessionId, title) => {
    const beside = await showWindowBeside(window);
    // Without a window beside the asking one, nothing is sent.
    beside?.send("tray:open-agent-session", { sessionId: read(inputs.recordId, sessionId), title });
  });
  /** A todo without a project gets the one that its agent works in. */
  messages.handle("planning:start-todo-agent", async ({ window }, input) => {
    const { todoId, workspaceId, channelId, modelId } = read(inputs.todoForAgent, input);
    const before = store.getTodo(todoId);
    if (!before) throw new Error("Todo 不存在");
    if (!sessions.getWorkspace(workspaceId)) throw new Error("工作区不存在");
    const session = sessions.createSession({
      title: before.title,
      workspaceId,
      channelId: channelId ?? undefined,
      modelId: modelId ?? undefined,
    });
    if (before.workspaceId !== workspaceId) store.updateTodo({ id: todoId, workspaceId });
    store.touchTodoSession(todoId, session.id);
    changed("todos");
    // Read again after both writes, because the record in before knows neither the new workspace
    // nor the session.
    const activation = { todo: store.getTodo(todoId)!, session: normalizeAgentSessionRecord(session) };
    await showActivation(window, activation);
    return activation;
  });
}
