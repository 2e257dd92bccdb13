/*
 * Describes the planning operations to agents as nine tools, each with a schema for its input and
 * a run that wraps the result as JSON. The lists also return groups and tags, whose IDs the create
 * and update tools take. An update needs the updatedAt of a record read before, so the path is
 * list or get first, then update. Errors thrown by the operations are not caught here.
 */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import { idText, priority, reminders, status, time } from "../inputs";
import { createPlanningAgentOperations, type PlanningAgentPorts } from "./operations";

const server = "planning";
/**
 * Trimmed before it is measured, so a title of nothing but spaces is refused.
 */
const title = z.string().trim().min(1).max(500);
const milliseconds = "毫秒时间戳";
/**
 * The upper bound equals the most that the operations return, which is also what they use when it
 * is left out.
 */
const limit = z.int().min(1).max(500).optional();
const notes = z.string().optional();
const tagIds = z.array(idText).optional().describe("标签的 ID，见列表结果的 tags");
const groupId = idText.describe("分组的 ID，见列表结果的 groups");
const optionalTime = time.describe(milliseconds).optional();
/**
 * Unlike optionalTime it takes null too, so an update can tell "no time any more" from a field
 * that was left out.
 */
const clearableTime = time.describe(milliseconds).nullish();
/**
 * Required in both updates; the operations refuse a 0 as well, although they test for it
 * separately.
 */
const expectedUpdatedAt = time.describe("刚读到的记录的 updatedAt");

/** The tools with which agents keep the person's todos and calendar. */
export function createPlanningTools(ports: PlanningAgentPorts): AgentTool[] {
  // One set of operations serves all tools of the list, so they share the session and workspace
  // given here.
  const operations = createPlanningAgentOperations(ports);
  return [
    defineAgentTool({
      server,
      name: "list_todos",
      effect: "reads",
      description: "列出当前 Agent 项目中的规划 Todo。规划 Todo 与任务图不同，适合记录用户待办和后续事项。",
      input: () => z.object({ status: status.optional(), dueBefore: optionalTime, limit }),
      run: async (query) => jsonOutcome({ todos: operations.listTodos(query), ...operations.choices("todo") }),
    }),
    defineAgentTool({
      server,
      name: "get_todo",
      effect: "reads",
      description: "读取当前 Agent 项目中某个规划 Todo 的原始最新记录。更新前必须先读取，以获得 expectedUpdatedAt。",
      input: () => z.object({ id: idText }),
      run: async ({ id }) => jsonOutcome({ todo: operations.getTodo(id) }),
    }),
    defineAgentTool({
      server,
      name: "create_todo",
      description: "在当前 Agent 项目的规划中心创建 Todo。仅在用户目标确实需要记录规划待办时使用。",
      input: () =>
        z.object({
          title,
          notes,
          priority: priority.optional(),
          dueAt: optionalTime,
          groupId: groupId.optional(),
          tagIds,
          reminders: reminders.optional(),
        }),
      run: async (input) => jsonOutcome({ todo: operations.createTodo(input) }),
    }),
    defineAgentTool({
      server,
      name: "update_todo",
      description:
        "更新当前 Agent 项目的规划 Todo。必须先读取最新 Todo，并把其 updatedAt 作为 expectedUpdatedAt；冲突时重新读取，不要覆盖人工修改。",
      // Apart from id and expectedUpdatedAt, a field may be left out. Only dueAt and groupId take
      // null; to empty the notes the agent has to send an empty text.
      input: () =>
        z.object({
          id: idText,
          expectedUpdatedAt,
          title: title.optional(),
          notes,
          priority: priority.optional(),
          tagIds,
          dueAt: clearableTime,
          groupId: groupId.nullish(),
          status: status.optional(),
        }),
      run: async (update) => jsonOutcome({ todo: operations.updateTodo(update) }),
    }),
    defineAgentTool({
      server,
      name: "list_calendar_events",
      effect: "reads",
      description: "列出当前 Riziro 工作区的本地日程。用户未明确要求同步外部日历时，日程默认指这里。",
      input: () => z.object({ from: optionalTime, to: optionalTime, limit }),
      run: async (query) => jsonOutcome({ events: operations.listEvents(query), ...operations.choices("calendar") }),
    }),
    defineAgentTool({
      server,
      name: "get_calendar_event",
      effect: "reads",
      description: "读取当前 Riziro 工作区某个本地日程的最新记录；更新前必须先读取以获得 expectedUpdatedAt。",
      input: () => z.object({ id: idText }),
      run: async ({ id }) => jsonOutcome({ event: operations.getEvent(id) }),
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
          startAt: time.describe(milliseconds),
          endAt: optionalTime,
          allDay: z.boolean().optional(),
          groupId: groupId.optional(),
          tagIds,
          reminders: reminders.optional(),
          todoId: idText.optional(),
        }),
      run: async (input) => jsonOutcome({ event: operations.createEvent(input) }),
    }),
    defineAgentTool({
      server,
      name: "update_calendar_event",
      description: "更新当前 Riziro 工作区的本地日程；必须先读取最新日程并传入 expectedUpdatedAt，冲突时重新读取。",
      // The end can be removed with null but the start can only be moved, which keeps the rule of
      // the create tool that an event has one.
      input: () =>
        z.object({
          id: idText,
          expectedUpdatedAt,
          title: title.optional(),
          notes,
          startAt: optionalTime,
          endAt: clearableTime,
          allDay: z.boolean().optional(),
          groupId: groupId.nullish(),
          tagIds,
          reminders: reminders.optional().describe("不填则随开始时间一起移动"),
          todoId: idText.nullish(),
        }),
      run: async (update) => jsonOutcome({ event: operations.updateEvent(update) }),
    }),
    defineAgentTool({
      server,
      name: "delete_calendar_event",
      description: "删除当前 Riziro 工作区的本地日程。仅在用户明确要求删除时使用。",
      // Deleting asks for no expectedUpdatedAt, so an event that was changed after the agent read
      // it is deleted all the same.
      input: () => z.object({ id: idText }),
      run: async ({ id }) => jsonOutcome({ deleted: operations.deleteEvent(id) }),
    }),
  ];
}
