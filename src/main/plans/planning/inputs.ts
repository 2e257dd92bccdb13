/** What pages and agents may send. Unknown fields are dropped. */
import { isTime, type EveryField } from "@riziro/shared";
import type {
  CalendarEventInput,
  PlanningGroupInput,
  PlanningUpdate,
  TodoForAgent,
  TodoInput,
  TodoUpdate,
} from "@riziro/shared/messages";
import * as z from "zod";

/**
 * Pages send timestamps as numbers, whereas agents write their times as text, which tools.ts
 * reads.
 */
const time = z.number().refine(isTime, "必须是有效时间戳");
/**
 * For IDs typed by a model: surrounding spaces are cut off first, so blank text is refused.
 */
export const idText = z.string().trim().min(1);
export const priority = z.enum(["low", "medium", "high"]);
export const status = z.enum(["open", "completed"]);
const reminders = z.array(z.object({ triggerAt: time })).max(50);

/**
 * IDs from pages are taken exactly as they come, without trimming.
 */
const id = z.string().min(1);
const optionalId = z.string().nullish();
const item = { title: z.string(), notes: z.string().nullish(), groupId: optionalId, workspaceId: optionalId };
const expectedUpdatedAt = z.number().optional();
const tagIds = z.array(id).optional();

const todo = { ...item, priority: priority.optional(), dueAt: time.nullish(), tagIds };
export const todoInput = z.object({
  ...todo,
  reminders: reminders.optional(),
  sessionId: z.string().optional(),
} satisfies EveryField<TodoInput>);
/**
 * The later title replaces the required one from the spread, so the order matters. Reminders are
 * not among the fields: if sent with an update, they are dropped.
 */
export const todoUpdate = z.object({
  ...todo,
  title: item.title.optional(),
  status: status.optional(),
  id,
  expectedUpdatedAt,
} satisfies EveryField<TodoUpdate>);

const event = {
  ...item,
  startAt: time,
  endAt: time.nullish(),
  allDay: z.boolean().optional(),
  tagIds,
  reminders: reminders.optional(),
  todoId: optionalId,
} satisfies EveryField<CalendarEventInput>;
export const eventInput = z.object(event);
/**
 * title and startAt have to stand after the spread, or the required versions would win and each
 * update would need both.
 */
export const eventUpdate = z.object({
  ...event,
  title: item.title.optional(),
  startAt: time.optional(),
  id,
  expectedUpdatedAt,
} satisfies EveryField<PlanningUpdate<CalendarEventInput>>);

const scope = z.enum(["todo", "calendar"]);
/**
 * Any text up to 100 characters; its format is not checked.
 */
const colour = z.string().max(100).nullish();
export const planningScope = scope;
export const groupInput = z.object({
  scope,
  name: z.string(),
  color: colour,
  sortOrder: z.number().optional(),
} satisfies EveryField<PlanningGroupInput>);
/**
 * partial makes every field optional, and extend then makes id and scope required again.
 */
export const groupUpdate = groupInput.partial().extend({ id, scope });
export const tagInput = z.object({ name: z.string(), color: colour });
export const tagUpdate = tagInput.partial().extend({ id });
export const recordId = id;
export const snooze = z.object({ id, minutes: z.number() });
export const todoForAgent = z.object({
  todoId: id,
  workspaceId: id,
  channelId: optionalId,
  modelId: optionalId,
} satisfies EveryField<TodoForAgent>);

type Query = Record<string, unknown>;
/**
 * Refuses 0, 2.5 and "3". There is no upper bound, unlike the 500 for agents.
 */
const isCount = (value: unknown) => Number.isInteger(value) && (value as number) >= 1;

/** Absent is a query for everything. */
function query(value: unknown, kind: string): Query {
  // Only undefined counts as absent. Null and arrays are ruled out by name, since typeof calls
  // them objects too.
  if (value === undefined) return {};
  if (typeof value !== "object" || value === null || Array.isArray(value)) throw new Error(`${kind}查询参数非法`);
  return value as Query;
}

function check(isFine: boolean, failure: string): void {
  if (!isFine) throw new Error(failure);
}

export function todoQuery(value: unknown) {
  const { status: wanted, dueBefore, limit, workspaceId } = query(value, "Todo ");
  check(wanted === undefined || status.safeParse(wanted).success, "Todo status 非法");
  check(dueBefore === undefined || isTime(dueBefore), "Todo dueBefore 非法");
  check(limit === undefined || isCount(limit), "Todo limit 非法");
  // The loose comparison lets both null and undefined through, and the result keeps them distinct.
  check(workspaceId == null || typeof workspaceId === "string", "Todo workspaceId 非法");
  // The cast rests on the checks above, so a new field needs its own check before it is added
  // here.
  return { status: wanted, dueBefore, limit, workspaceId } as {
    status?: z.infer<typeof status>;
    dueBefore?: number;
    limit?: number;
    workspaceId?: string | null;
  };
}

export function eventQuery(value: unknown): { from?: number; to?: number; limit?: number } {
  const { from, to, limit } = query(value, "日程");
  check(from === undefined || isTime(from), "日程 from 非法");
  check(to === undefined || isTime(to), "日程 to 非法");
  // Equal ends are allowed and mean one moment. The casts hold because anything but a time has
  // thrown already.
  check(from === undefined || to === undefined || (from as number) <= (to as number), "日程范围非法");
  check(limit === undefined || isCount(limit), "日程 limit 非法");
  return { from, to, limit } as { from?: number; to?: number; limit?: number };
}
