/*
 * Puts a check of ownership and a few fixed values between an agent and the planning store. Reads
 * by ID and changes pass through one guard that throws for a record that is absent or belongs to
 * another workspace, while lists leave such records out. Updates also demand the time stamp of the
 * record that the agent has read.
 */
import type { PlanningStore } from "@riziro/session-store/planning";
import type {
  CalendarEventInput,
  CalendarEventQuery,
  PlanningCalendarEvent,
  PlanningScope,
  PlanningTodo,
  PlanningUpdate,
  TodoInput,
  TodoQuery,
  TodoUpdate,
} from "@riziro/shared/messages";

const MOST_ITEMS = 500;

export interface PlanningAgentPorts {
  store: PlanningStore;
  sessionId: string;
  /** Absent for a session without a workspace. */
  workspaceId: string | undefined;
}

type Item = PlanningTodo | PlanningCalendarEvent;

/**
 * What an agent may do with the person's planning: what they entered themselves, which belongs to no workspace, and
 * what belongs to the agent's own. It changes only records that it has read.
 */
export function createPlanningAgentOperations(ports: PlanningAgentPorts) {
  const { store, sessionId } = ports;
  const workspaceId = ports.workspaceId ?? null;
  // Without a workspace the agent's side is null, so only records that have none themselves pass.
  // An agent in w1 sees those and the ones of w1, but not those of w2.
  const isOwn = (item: Item) => !item.workspaceId || item.workspaceId === workspaceId;

  // Also used on what an update returns, so a record that has vanished meanwhile throws instead of
  // coming back as undefined.
  function owned<Each extends Item>(kind: "Todo " | "日程", item: Each | undefined): Each {
    if (!item) throw new Error(`${kind}不存在`);
    if (!isOwn(item)) throw new Error(`${kind}不属于当前${workspaceId === null ? " Agent 项目" : "工作区"}`);
    return item;
  }
  const ownTodo = (id: string) => owned("Todo ", store.getTodo(id));
  const ownEvent = (id: string) => owned("日程", store.getCalendarEvent(id));

  const named = ({ id, name }: { id: string; name: string }) => ({ id, name });

  return {
    /** Into which groups an item can go, and which tags it can have. */
    choices: (scope: PlanningScope) => ({
      groups: store.listPlanningGroups(scope).map(named),
      tags: store.listPlanningTags().map(named),
    }),
    listTodos: ({ status, dueBefore, limit = MOST_ITEMS }: TodoQuery): PlanningTodo[] =>
      store.listTodos({ status, dueBefore }).filter(isOwn).slice(0, Math.min(limit, MOST_ITEMS)),
    getTodo: ownTodo,
    // Workspace and session come after the input and so override whatever it says about them.
    createTodo: (input: TodoInput) => store.createTodo({ ...input, workspaceId, sessionId }),
    updateTodo(update: TodoUpdate): PlanningTodo {
      ownTodo(update.id);
      if (!update.expectedUpdatedAt)
        throw new Error("更新 Todo 前必须提供 expectedUpdatedAt；请先读取 Todo 的最新记录");
      const todo = owned("Todo ", store.updateTodo(update));
      store.touchTodoSession(todo.id, sessionId);
      // Read once more, so that the agent gets the record as it stands after the session was noted
      // on it.
      return store.getTodo(todo.id)!;
    },

    listEvents: ({ from, to, limit = MOST_ITEMS }: CalendarEventQuery): PlanningCalendarEvent[] =>
      store.listCalendarEvents({ from, to }).filter(isOwn).slice(0, Math.min(limit, MOST_ITEMS)),
    getEvent: ownEvent,
    createEvent: (input: CalendarEventInput) => store.createCalendarEvent({ ...input, workspaceId }),
    updateEvent(update: PlanningUpdate<CalendarEventInput>): PlanningCalendarEvent {
      ownEvent(update.id);
      if (!update.expectedUpdatedAt) throw new Error("更新日程前必须提供 expectedUpdatedAt；请先读取日程的最新记录");
      return owned("日程", store.updateCalendarEvent(update));
    },
    deleteEvent(id: string): boolean {
      // An absent event throws here, so the answer is true or an error, never false.
      ownEvent(id);
      store.deleteCalendarEvent(id);
      return true;
    },
  };
}
