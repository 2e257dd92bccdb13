import type { DesktopWindow, PageMessages } from "@riziro/desktop";
import type { PlanningStore } from "@riziro/storage/planning";
import { readThrough } from "@riziro/shared";
import type { TodoActivation } from "@riziro/shared/messages";
import { normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type * as z from "zod";
import type { PlanningPorts } from ".";
import * as inputs from "./inputs";

/**
 * The window and session parts are the same ports that createPlanning received; store and
 * showActivation are added there.
 */
interface HandlerParts extends Pick<PlanningPorts, "sessions" | "planningWindow" | "showWindowBeside"> {
  store: PlanningStore;
  /** A todo's agent has its session, which the asking window may not be able to show. */
  showActivation(window: DesktopWindow, activation: TodoActivation): Promise<void>;
}

/**
 * Used inside the arguments of store calls, so input that fails here never gets to the store. The
 * message is the same for each kind of record.
 */
const read = <Value>(schema: z.ZodType<Value>, value: unknown): Value =>
  readThrough(schema, value, "任务/日程的参数无效");

export function registerPlanningHandlers(messages: PageMessages, parts: HandlerParts): void {
  const { store, showActivation, sessions, planningWindow, showWindowBeside } = parts;

  // Queries have their own checks instead of read, because a page may send none at all.
  messages.handle("planning:list-todos", (_, query) => store.listTodos(inputs.todoQuery(query)));
  messages.handle("planning:create-todo", (_, input) => store.createTodo(read(inputs.todoInput, input)));
  // When the store has no record to return, the page gets null rather than undefined.
  messages.handle("planning:update-todo", (_, update) => store.updateTodo(read(inputs.todoUpdate, update)) ?? null);
  // The braces drop whatever the store returns, so the page gets no value back.
  messages.handle("planning:delete-todo", (_, id) => {
    store.deleteTodo(read(inputs.recordId, id));
  });

  messages.handle("planning:list-calendar-events", (_, query) => store.listCalendarEvents(inputs.eventQuery(query)));
  messages.handle("planning:create-calendar-event", (_, input) =>
    store.createCalendarEvent(read(inputs.eventInput, input)),
  );
  messages.handle(
    "planning:update-calendar-event",
    (_, update) => store.updateCalendarEvent(read(inputs.eventUpdate, update)) ?? null,
  );
  messages.handle("planning:delete-calendar-event", (_, id) => {
    store.deleteCalendarEvent(read(inputs.recordId, id));
  });

  messages.handle("planning:list-groups", (_, scope) => store.listPlanningGroups(read(inputs.planningScope, scope)));
  messages.handle("planning:create-group", (_, input) => store.createPlanningGroup(read(inputs.groupInput, input)));
  messages.handle(
    "planning:update-group",
    (_, update) => store.updatePlanningGroup(read(inputs.groupUpdate, update)) ?? null,
  );
  // Both arguments are checked before the store is called: a valid scope with a bad ID deletes
  // nothing.
  messages.handle("planning:delete-group", (_, givenScope, id) => {
    const scope = read(inputs.planningScope, givenScope);
    store.deletePlanningGroup(scope, read(inputs.recordId, id));
  });

  messages.handle("planning:list-tags", () => store.listPlanningTags());
  messages.handle("planning:create-tag", (_, input) => store.createPlanningTag(read(inputs.tagInput, input)));
  messages.handle(
    "planning:update-tag",
    (_, update) => store.updatePlanningTag(read(inputs.tagUpdate, update)) ?? null,
  );
  messages.handle("planning:delete-tag", (_, id) => {
    store.deletePlanningTag(read(inputs.recordId, id));
  });

  messages.handle("planning:list-active-reminders", () => store.listActivePlanningReminders());
  messages.handle("planning:acknowledge-reminder", (_, id) => {
    store.acknowledgePlanningReminder(read(inputs.recordId, id));
  });
  messages.handle("planning:snooze-reminder", (_, input) => {
    const { id, minutes } = read(inputs.snooze, input);
    store.snoozePlanningReminder(id, minutes);
  });

  messages.handle("planning:open-window", ({ window }) => planningWindow.open(window));
  messages.handle("planning:open-session", async ({ window }, sessionId, title) => {
    // There may be no window to show. Then nothing is sent, and the page's request still ends
    // normally. The targetId goes along with the message to name the place in that window.
    const beside = await showWindowBeside(window);
    const session = { sessionId: read(inputs.recordId, sessionId), title };
    beside?.window.send("tray:open-agent-session", { ...session, targetId: beside.targetId });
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
    const activation = { todo: store.getTodo(todoId)!, session: normalizeAgentSessionRecord(session) };
    // createPlanning's version returns early unless the asking window is the planning window.
    // Other pages have the returned activation to go on with.
    await showActivation(window, activation);
    return activation;
  });
}
