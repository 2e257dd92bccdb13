import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { messageOf, type EveryField } from "@riziro/shared";
import { messagingPlatforms } from "@riziro/shared/bots";
import { startOfDay } from "@riziro/shared/calendar-day";
import {
  assertAhead,
  isSameWritten,
  readTime,
  withWrittenTimes,
  writeTime,
  WRITTEN_TIME,
} from "@riziro/shared/written-times";
import type {
  CalendarEventInput,
  PlanningCalendarEvent,
  PlanningTodo,
  PlanningUpdate,
  TodoInput,
  TodoUpdate,
} from "@riziro/shared/messages";
import * as z from "zod";
import { idText, priority, status } from "../inputs";
import { createPlanningAgentOperations, type PlanningAgentPorts } from "./operations";

const server = "planning";
/**
 * Trimming comes before the length check, so a title of nothing but spaces is refused.
 */
const title = z.string().trim().min(1).max(500);
const limit = z.int().min(1).max(500).optional();
const notes = z.string().optional();
const tagIds = z.array(idText).optional().describe("标签的 ID，见列表结果的 tags");
const groupId = idText.describe("分组的 ID，见列表结果的 groups");
/**
 * Stays a bare number, because outcome exempts updatedAt from being written as text. It is
 * required here, while pages may leave it out.
 */
const expectedUpdatedAt = z.number().describe("刚读到的记录的 updatedAt，原样传回");

/**
 * Builds a schema that takes text and yields a timestamp. What a date without a clock time means
 * is up to readTime, by way of dateAlone; "last-moment" is worked out here and never reaches it.
 */
function writtenTime(description: string, dateAlone?: "beginning" | "end" | "last-moment" | "refused") {
  return z
    .string()
    .transform((text, { addIssue }) => {
      try {
        if (dateAlone !== "last-moment") return readTime(text, { dateAlone });
        // Both readings agree when the text has a clock time, and that time is kept. They differ
        // for a date alone, whose end is the next midnight; one millisecond less keeps out what
        // starts at that midnight. So "2026-05-07 18:00" stays as it is, and "2026-05-06" becomes
        // 23:59:59.999 of that day.
        const end = readTime(text, { dateAlone: "end" });
        return end === readTime(text, { dateAlone: "beginning" }) ? end : end - 1;
      } catch (error) {
        // The reason from readTime becomes an issue of this field, so the agent can learn what was
        // wrong with its text. The issue makes the parse fail; z.NEVER only satisfies the return
        // type.
        addIssue(messageOf(error));
        return z.NEVER;
      }
    })
    .describe(description);
}
const time = writtenTime(`用户当地时间，如“${WRITTEN_TIME}”`);
/**
 * The description merely tells that the past is refused. The check itself is in withTimesAhead,
 * which knows the times that a record has already.
 */
const dueAt = writtenTime(`用户当地时间，如“${WRITTEN_TIME}”；只写日期表示当天，不限时刻；不能早于现在`);
/**
 * An exclusive end: "2026-05-07" yields midnight at the start of the 8th, so that the 7th is
 * wholly covered.
 */
const endAt = writtenTime(`用户当地时间，如“${WRITTEN_TIME}”；只写日期表示到当天结束`, "end");
/** What is at that time is among what a list has until then. */
const until = writtenTime(`用户当地时间，如“${WRITTEN_TIME}”；只写日期表示到当天结束`, "last-moment");
/**
 * A date alone names no moment at which to remind, hence "refused".
 */
const reminders = z.array(z.object({ triggerAt: writtenTime(`提醒时间，如“${WRITTEN_TIME}”`, "refused") })).max(50);

/**
 * The only times that have to lie ahead. The start and end of an event are not among them, so past
 * events can be entered.
 */
interface GivenTimes {
  dueAt?: number | null | undefined;
  reminders?: { triggerAt: number }[] | undefined;
}

/** A slip would make a todo overdue, or remind at once. What the record has already may have passed meanwhile. */
function withTimesAhead<Given extends GivenTimes>(given: Given, known?: PlanningTodo | PlanningCalendarEvent): Given {
  const { dueAt, reminders } = given;
  const knownTimes = (known?.reminders ?? []).map(({ triggerAt }) => triggerAt);
  if (known && "dueAt" in known && known.dueAt) knownTimes.push(known.dueAt);
  // A time that reads like one in the record is exempt from the check, and the stored number is
  // returned in place of the one read from text. At 11:00 a known 10:30 reminder passes, while a
  // new one for 10:45 is refused.
  function settle(what: string, time: number): number {
    const same = knownTimes.find((one) => isSameWritten(one, time));
    if (same === undefined) assertAhead(what, time);
    return same ?? time;
  }
  // A deadline of today without a clock time is today's midnight, which has passed at any later
  // hour. It would be refused without this exception.
  const isToday = dueAt === startOfDay(Date.now());
  // Only fields with something to settle are replaced. A missing dueAt stays missing, null stays
  // null, and an empty list of reminders stays empty.
  return {
    ...given,
    ...(dueAt && !isToday && { dueAt: settle("计划完成时间", dueAt) }),
    ...(reminders && { reminders: reminders.map(({ triggerAt }) => ({ triggerAt: settle("提醒时间", triggerAt) })) }),
  };
}

/** `updatedAt` comes back with the next change, and tells whether somebody else was faster. */
const outcome = (value: object) => jsonOutcome(withWrittenTimes(value, { exact: ["updatedAt"] }));

const leftOf = ({ id, title }: PlanningTodo | PlanningCalendarEvent) => ({ id, name: title });

/** An agent takes a list for all there is. */
const noteOf = (omitted: number) =>
  omitted > 0 && { omitted: `另有 ${omitted} 条没有列出，可以缩小范围（日期、状态）再查` };

/** The tools with which agents keep the person's todos and calendar. */
export function createPlanningTools(ports: PlanningAgentPorts): AgentTool[] {
  const operations = createPlanningAgentOperations(ports);
  /** Where its person hears of it, when they are not at the computer. */
  function remindedIn({ reminders }: PlanningTodo | PlanningCalendarEvent): { remindsIn?: string } {
    // Asked anew at each call, so the answer fits the chat of the moment. Without a chat, or
    // without a pending reminder that has toldIn, no remindsIn is added.
    const chat = ports.orderedIn();
    const isReminded = chat && reminders.some(({ status, toldIn }) => status === "pending" && toldIn);
    return isReminded ? { remindsIn: `到时会在用户提出要求的这个${messagingPlatforms[chat.platform]}聊天里提醒` } : {};
  }
  // The input of a call holds only an ID, so the title is looked up for naming the subject. Its
  // values are of unknown type here, hence String.
  const todoOf = ({ id }: Readonly<Record<string, unknown>>) => `「${operations.getTodo(String(id)).title}」`;
  function eventOf({ id }: Readonly<Record<string, unknown>>): string {
    const { title, startAt } = operations.getEvent(String(id));
    return `「${title}」，${writeTime(startAt)}`;
  }
  return [
    defineAgentTool({
      server,
      name: "list_todos",
      effect: "reads",
      description: "列出当前 Agent 项目中的规划 Todo。规划 Todo 与任务图不同，适合记录用户待办和后续事项。",
      input: () => z.object({ status: status.optional(), dueBefore: until.optional(), limit }),
      async run(query) {
        const { items: todos, omitted } = operations.listTodos(query);
        // noteOf gives false when nothing is left out, and spreading false adds no field.
        return outcome({ ...noteOf(omitted), todos, ...operations.choices("todo") });
      },
    }),
    defineAgentTool({
      server,
      name: "get_todo",
      effect: "reads",
      description: "读取当前 Agent 项目中某个规划 Todo 的原始最新记录。更新前必须先读取，以获得 expectedUpdatedAt。",
      input: () => z.object({ id: idText }),
      run: async ({ id }) => outcome({ todo: operations.getTodo(id) }),
    }),
    defineAgentTool({
      server,
      name: "create_todo",
      description: "在当前 Agent 项目的规划中心创建 Todo。仅在用户目标确实需要记录规划待办时使用。",
      // An agent has no field for workspaceId or sessionId; both come with the ports.
      input: () =>
        z.object({
          title,
          notes,
          priority: priority.optional(),
          dueAt: dueAt.optional(),
          groupId: groupId.optional(),
          tagIds,
          reminders: reminders.optional(),
        } satisfies EveryField<TodoInput, "workspaceId" | "sessionId">),
      async run(input) {
        // Without a known record no past time is excused.
        const todo = operations.createTodo(withTimesAhead(input));
        return { ...outcome({ todo, ...remindedIn(todo) }), left: leftOf(todo) };
      },
    }),
    defineAgentTool({
      server,
      name: "update_todo",
      subjectOf: todoOf,
      description:
        "更新当前 Agent 项目的规划 Todo。必须先读取最新 Todo，并把其 updatedAt 作为 expectedUpdatedAt；冲突时重新读取，不要覆盖人工修改。",
      // Optional fields may be absent, and dueAt and groupId may also be null. There is no
      // reminders field here, unlike in create_todo.
      input: () =>
        z.object({
          id: idText,
          expectedUpdatedAt,
          title: title.optional(),
          notes,
          priority: priority.optional(),
          tagIds,
          dueAt: dueAt.nullish(),
          groupId: groupId.nullish(),
          status: status.optional(),
        } satisfies EveryField<TodoUpdate, "workspaceId">),
      async run(update) {
        const known = operations.getTodo(update.id);
        const todo = operations.updateTodo(withTimesAhead(update, known));
        return { ...outcome({ todo, ...remindedIn(todo) }), left: leftOf(todo) };
      },
    }),
    defineAgentTool({
      server,
      name: "list_calendar_events",
      effect: "reads",
      description:
        "列出当前 Riziro 工作区的本地日程，不填 from 则从今天开始。用户未明确要求同步外部日历时，日程默认指这里。",
      // A date in from means its first moment and a date in to its last one, so the same date in
      // both covers that day.
      input: () => z.object({ from: time.optional(), to: until.optional(), limit }),
      async run(query) {
        const { items: events, omitted } = operations.listEvents(query);
        return outcome({ ...noteOf(omitted), events, ...operations.choices("calendar") });
      },
    }),
    defineAgentTool({
      server,
      name: "get_calendar_event",
      effect: "reads",
      description: "读取当前 Riziro 工作区某个本地日程的最新记录；更新前必须先读取以获得 expectedUpdatedAt。",
      input: () => z.object({ id: idText }),
      run: async ({ id }) => outcome({ event: operations.getEvent(id) }),
    }),
    defineAgentTool({
      server,
      name: "create_calendar_event",
      description:
        "在当前 Riziro 工作区创建本地日程。除非用户明确要求 Google、Outlook 或其他外部日历，否则不要询问日历平台。",
      input: () =>
        z.object({
          title,
          notes,
          startAt: time,
          endAt: endAt.optional(),
          allDay: z.boolean().optional(),
          groupId: groupId.optional(),
          tagIds,
          reminders: reminders.optional(),
          todoId: idText.optional(),
        } satisfies EveryField<CalendarEventInput, "workspaceId">),
      async run(input) {
        const event = operations.createEvent(withTimesAhead(input));
        return { ...outcome({ event, ...remindedIn(event) }), left: leftOf(event) };
      },
    }),
    defineAgentTool({
      server,
      name: "update_calendar_event",
      subjectOf: eventOf,
      description: "更新当前 Riziro 工作区的本地日程；必须先读取最新日程并传入 expectedUpdatedAt，冲突时重新读取。",
      input: () =>
        z.object({
          id: idText,
          expectedUpdatedAt,
          title: title.optional(),
          notes,
          startAt: time.optional(),
          endAt: endAt.nullish(),
          allDay: z.boolean().optional(),
          groupId: groupId.nullish(),
          tagIds,
          reminders: reminders.optional().describe("不填则随开始时间一起移动"),
          todoId: idText.nullish(),
        } satisfies EveryField<PlanningUpdate<CalendarEventInput>, "workspaceId">),
      async run(update) {
        // The stored reminders excuse those that have gone off since; only newly added times must
        // lie ahead.
        const known = operations.getEvent(update.id);
        const event = operations.updateEvent(withTimesAhead(update, known));
        return { ...outcome({ event, ...remindedIn(event) }), left: leftOf(event) };
      },
    }),
    defineAgentTool({
      server,
      name: "delete_calendar_event",
      effect: "deletes",
      subjectOf: eventOf,
      description: "删除当前 Riziro 工作区的本地日程。仅在用户明确要求删除时使用。",
      input: () => z.object({ id: idText }),
      async run({ id }) {
        // The title is fetched before the deletion, as afterwards there is no record to take it
        // from. For the same reason what is left carries a name and no id.
        const { title: name } = operations.getEvent(id);
        return { ...jsonOutcome({ deleted: operations.deleteEvent(id) }), left: { name } };
      },
    }),
  ];
}
