import { startOfDay } from "@riziro/shared/calendar-day";
import type { PlanningStore } from "@riziro/storage/planning";
import type {
  CalendarEventInput,
  CalendarEventQuery,
  ChatPlace,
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
  /** The chat that has asked for what the agent does now: whoever is there is reminded there too. */
  orderedIn(): ChatPlace | undefined;
}

type Item = PlanningTodo | PlanningCalendarEvent;

interface Page<Each> {
  items: Each[];
  /** How many more there are. */
  omitted: number;
}

function firstOf<Each>(items: readonly Each[], limit = MOST_ITEMS): Page<Each> {
  const shown = items.slice(0, Math.min(limit, MOST_ITEMS));
  return { items: shown, omitted: items.length - shown.length };
}

/** What was done last is asked for most. */
const byCompletion = (
  { completedAt: one = Infinity }: PlanningTodo,
  { completedAt: other = Infinity }: PlanningTodo,
) => (one === other ? 0 : other - one);

/**
 * What an agent may do with the person's planning: what they entered themselves, which belongs to no workspace, and
 * what belongs to the agent's own. It changes only records that it has read.
 */
export function createPlanningAgentOperations(ports: PlanningAgentPorts) {
  const { store, sessionId, orderedIn } = ports;
  function forChat(): { toldIn?: string } {
    const chat = orderedIn();
    return chat ? { toldIn: JSON.stringify(chat) } : {};
  }
  const workspaceId = ports.workspaceId ?? null;
  const isOwn = (item: Item) => !item.workspaceId || item.workspaceId === workspaceId;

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
    listTodos: ({ status, dueBefore, limit }: TodoQuery): Page<PlanningTodo> =>
      firstOf(store.listTodos({ status, dueBefore }).filter(isOwn).sort(byCompletion), limit),
    getTodo: ownTodo,
    createTodo: (input: TodoInput) => store.createTodo({ ...input, ...forChat(), workspaceId, sessionId }),
    updateTodo(update: TodoUpdate): PlanningTodo {
      ownTodo(update.id);
      if (!update.expectedUpdatedAt)
        throw new Error("更新 Todo 前必须提供 expectedUpdatedAt；请先读取 Todo 的最新记录");
      const todo = owned("Todo ", store.updateTodo({ ...update, ...forChat() }));
      store.touchTodoSession(todo.id, sessionId);
      return store.getTodo(todo.id)!;
    },

    /** Who does not say from when means what is to come, or else what was last. */
    listEvents({ from, to, limit }: CalendarEventQuery): Page<PlanningCalendarEvent> {
      const today = startOfDay(Date.now());
      const isOver = from === undefined && to !== undefined && to < today;
      const since = from ?? (isOver ? 0 : today);
      // The store also finds what ends at that moment, such as yesterday's whole day.
      const goesOn = ({ startAt, endAt = startAt }: PlanningCalendarEvent) => endAt > since || startAt === since;
      const events = store.listCalendarEvents({ from: since, to }).filter((event) => isOwn(event) && goesOn(event));
      return firstOf(isOver ? events.reverse() : events, limit);
    },
    getEvent: ownEvent,
    createEvent: (input: CalendarEventInput) => store.createCalendarEvent({ ...input, ...forChat(), workspaceId }),
    updateEvent(update: PlanningUpdate<CalendarEventInput>): PlanningCalendarEvent {
      ownEvent(update.id);
      if (!update.expectedUpdatedAt) throw new Error("更新日程前必须提供 expectedUpdatedAt；请先读取日程的最新记录");
      return owned("日程", store.updateCalendarEvent({ ...update, ...forChat() }));
    },
    deleteEvent(id: string): boolean {
      ownEvent(id);
      store.deleteCalendarEvent(id);
      return true;
    },
  };
}
