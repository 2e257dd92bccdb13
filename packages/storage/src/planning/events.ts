import type {
  CalendarEventInput,
  CalendarEventQuery,
  PlanningCalendarEvent,
  PlanningUpdate,
} from "@riziro/shared/messages";
import { assertTime, checkedTitle, textOrNull } from "./checks";
import type { PlanningDatabase } from "./database";
import { assertGroup, assertTags, assertTodo, CONFLICT, laterThan, relatedTo, replaceTags } from "./records";
import { addReminders, assertReminders, moveReminders, replaceReminders } from "./reminders";
import { assertUnchanged } from "./todos";
import { zoneNow } from "./whole-days";

type EventRow = Omit<PlanningCalendarEvent, "allDay" | "group" | "tags" | "reminders"> & { allDay: number };

const columns = `id, title, notes, start_at AS startAt, end_at AS endAt, all_day AS allDay, calendar_group_id AS groupId,
  workspace_id AS workspaceId, todo_id AS todoId, created_at AS createdAt, updated_at AS updatedAt`;
const NO_GROUP = "日程分组不存在";

export function createEvents(database: () => PlanningDatabase) {
  function complete(rows: readonly EventRow[]): PlanningCalendarEvent[] {
    const relatedOf = relatedTo(database(), "calendar_event", rows);
    return rows.map((row) => ({ ...row, allDay: row.allDay === 1, ...relatedOf(row) }));
  }

  const rowOf = (id: string) =>
    database().get<EventRow>(`SELECT ${columns} FROM calendar_events WHERE id = :id`, { id });

  function getCalendarEvent(id: string): PlanningCalendarEvent | undefined {
    const row = rowOf(id);
    return row && complete([row])[0];
  }

  return {
    getCalendarEvent,

    /** Those that touch the window, by their start. */
    listCalendarEvents: ({ from, to, limit }: CalendarEventQuery = {}): PlanningCalendarEvent[] =>
      complete(
        database().all<EventRow>(
          `SELECT ${columns} FROM calendar_events
           WHERE coalesce(end_at, start_at) >= :from AND start_at <= :to ORDER BY start_at, created_at LIMIT :limit`,
          { from: from ?? 0, to: to ?? Number.MAX_SAFE_INTEGER, limit: limit ?? -1 },
        ),
      ),

    createCalendarEvent(input: CalendarEventInput): PlanningCalendarEvent {
      const title = checkedTitle("日程", input.title);
      const { startAt, endAt, allDay = false, groupId, tagIds, reminders } = input;
      assertSpan(startAt, endAt);
      assertReminders(reminders);
      assertTags(database(), tagIds);
      assertGroup(database(), "calendar", groupId, NO_GROUP);
      assertTodo(database(), input.todoId);
      const id = crypto.randomUUID();
      database().transaction(() => {
        database().run(
          `INSERT INTO calendar_events
             (id, title, notes, start_at, end_at, all_day, time_zone, calendar_group_id, workspace_id, todo_id,
              created_at, updated_at)
           VALUES (:id, :title, :notes, :startAt, :endAt, :allDay, :timeZone, :groupId, :workspaceId, :todoId,
              :now, :now)`,
          {
            id,
            title,
            startAt,
            endAt: endAt ?? null,
            allDay: Number(allDay),
            timeZone: zoneNow(),
            now: Date.now(),
            notes: textOrNull(input.notes),
            groupId: groupId || null,
            workspaceId: input.workspaceId || null,
            todoId: input.todoId || null,
          },
        );
        if (tagIds) replaceTags(database(), "calendar_event", id, tagIds);
        if (reminders) addReminders(database(), "calendar_event", id, reminders);
      });
      return getCalendarEvent(id)!;
    },

    /** Undefined when there is no such event. */
    updateCalendarEvent(update: PlanningUpdate<CalendarEventInput>): PlanningCalendarEvent | undefined {
      const { id, expectedUpdatedAt, tagIds, reminders } = update;
      const before = rowOf(id);
      if (!before) return undefined;
      assertUnchanged(before, expectedUpdatedAt);
      const startAt = update.startAt ?? before.startAt;
      const endAt = update.endAt === undefined ? before.endAt : update.endAt;
      assertSpan(startAt, endAt);
      assertTags(database(), tagIds);
      assertGroup(database(), "calendar", update.groupId, NO_GROUP);
      assertTodo(database(), update.todoId);
      assertReminders(reminders);
      database().transaction(() => {
        const changed = database().run(
          `UPDATE calendar_events SET title = :title, notes = :notes, start_at = :startAt, end_at = :endAt,
             all_day = :allDay, time_zone = :timeZone, calendar_group_id = :groupId, workspace_id = :workspaceId, todo_id = :todoId,
             updated_at = :updatedAt
           WHERE id = :id AND (:expected IS NULL OR updated_at = :expected)`,
          {
            id,
            startAt,
            endAt: endAt ?? null,
            expected: expectedUpdatedAt ?? null,
            title: update.title === undefined ? before.title : checkedTitle("日程", update.title),
            notes: textOrNull(update.notes === undefined ? before.notes : update.notes),
            allDay: Number(update.allDay ?? before.allDay),
            timeZone: zoneNow(),
            groupId: (update.groupId === undefined ? before.groupId : update.groupId) || null,
            workspaceId: (update.workspaceId === undefined ? before.workspaceId : update.workspaceId) || null,
            todoId: (update.todoId === undefined ? before.todoId : update.todoId) || null,
            updatedAt: laterThan(before.updatedAt),
          },
        );
        if (changed === 0) throw new Error(CONFLICT);
        if (tagIds) replaceTags(database(), "calendar_event", id, tagIds);
        if (reminders) replaceReminders(database(), "calendar_event", id, reminders);
        else if (startAt !== before.startAt) moveReminders(database(), "calendar_event", id, startAt - before.startAt);
      });
      return getCalendarEvent(id);
    },

    deleteCalendarEvent: (id: string): boolean =>
      database().transaction(() => {
        database().run("DELETE FROM planning_reminders WHERE target_type = 'calendar_event' AND target_id = :id", {
          id,
        });
        return database().run("DELETE FROM calendar_events WHERE id = :id", { id }) > 0;
      }),
  };
}

function assertSpan(startAt: number, endAt: number | null | undefined): void {
  assertTime("日程 startAt", startAt);
  if (endAt == null) return;
  assertTime("日程 endAt", endAt);
  if (endAt < startAt) throw new Error("日程 endAt 不能早于 startAt");
}
