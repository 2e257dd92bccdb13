/*
 * Stores calendar events together with their tags and reminders, and reads them back in the shape
 * that callers see. A write first checks the reminders, then does the rest in one transaction:
 * input is merged with the stored row and checked, the row is written, and tags and reminders
 * follow under its id. The result is read back after the commit, so create, update and lookup
 * answer through the same conversion.
 */
import { withoutAbsent } from "@riziro/shared";
import type {
  CalendarEventInput,
  CalendarEventQuery,
  PlanningCalendarEvent,
  PlanningUpdate,
} from "@riziro/shared/messages";
import { assertTime, checkedTitle, textOrNull } from "./checks";
import type { PlanningDatabase } from "./database";
import {
  assertGroup,
  assertTags,
  assertTodo,
  assertUnchanged,
  laterThan,
  relatedTo,
  replaceTags,
  rowsOf,
} from "./records";
import { addReminders, assertReminders, moveReminders, replaceReminders, type ForChat } from "./reminders";
import { zoneNow } from "./whole-days";

/**
 * A row as the table holds it: `allDay` is 0 or 1, and `timeZone` is for storage alone, as
 * `complete` takes it out before an event is handed on.
 */
interface EventRow extends Omit<PlanningCalendarEvent, "allDay" | "group" | "tags" | "reminders"> {
  allDay: number;
  timeZone?: string;
}

const events = rowsOf<EventRow>("calendar_events", {
  id: "id",
  title: "title",
  notes: "notes",
  startAt: "start_at",
  endAt: "end_at",
  allDay: "all_day",
  timeZone: "time_zone",
  groupId: "calendar_group_id",
  workspaceId: "workspace_id",
  todoId: "todo_id",
  createdAt: "created_at",
  updatedAt: "updated_at",
});

/** The fields that people write, as they are stored. What the input leaves out stays, and null clears. */
function written(database: PlanningDatabase, input: Partial<CalendarEventInput>, before: Partial<EventRow> = {}) {
  // Later keys win, so an update is judged as the whole event it would become. With a stored span
  // of 100 to 200, an update that gives only `startAt` 300 is refused, because the stored end now
  // lies before it.
  const given = { ...before, ...withoutAbsent(input) };
  const { notes, startAt = NaN, endAt, allDay = false, groupId, workspaceId, todoId } = given;
  assertSpan(startAt, endAt);
  assertTags(database, input.tagIds);
  assertGroup(database, "calendar", input.groupId, "日程分组不存在");
  assertTodo(database, input.todoId);
  // A stored title is kept without a new check unless the input brings one; on creation a missing
  // title goes to `checkedTitle`, which throws. `Number` brings the stored 0 or 1 and the boolean
  // of an input to the same form. Empty ids become null, and the time zone is set anew by each
  // write, even one that changes only the notes.
  return {
    title: before.title !== undefined && input.title === undefined ? before.title : checkedTitle("日程", input.title),
    notes: textOrNull(notes),
    startAt,
    endAt: endAt ?? null,
    allDay: Number(allDay),
    timeZone: zoneNow(),
    groupId: groupId || null,
    workspaceId: workspaceId || null,
    todoId: todoId || null,
  };
}

/**
 * Gives the old row and the new fields one shape, with `allDay` as a boolean, for `moveReminders`.
 */
const startOf = ({ startAt, allDay }: Pick<EventRow, "startAt" | "allDay">) => ({ startAt, allDay: allDay === 1 });

/**
 * Takes a function and not a connection, and asks it again for each use, so nothing here holds on
 * to a database.
 */
export function createEvents(database: () => PlanningDatabase) {
  // Tags, group and reminders are looked up once for the whole list and not row by row.
  function complete(rows: readonly EventRow[]): PlanningCalendarEvent[] {
    const relatedOf = relatedTo(database(), "calendar_event", rows);
    return rows.map(({ timeZone: _, ...row }) => ({ ...row, allDay: row.allDay === 1, ...relatedOf(row) }));
  }

  function getCalendarEvent(id: string): PlanningCalendarEvent | undefined {
    const row = events.get(database(), id);
    return row && complete([row])[0];
  }

  return {
    getCalendarEvent,

    /** Those that touch the window, by their start. */
    listCalendarEvents: ({ from, to, limit }: CalendarEventQuery = {}): PlanningCalendarEvent[] =>
      complete(
        events.list(
          database(),
          `WHERE coalesce(end_at, start_at) >= :from AND start_at <= :to ORDER BY start_at, created_at LIMIT :limit`,
          { from: from ?? 0, to: to ?? Number.MAX_SAFE_INTEGER, limit: limit ?? -1 },
        ),
      ),

    createCalendarEvent(input: CalendarEventInput & ForChat): PlanningCalendarEvent {
      const { tagIds, reminders, toldIn } = input;
      assertReminders(reminders);
      const id = crypto.randomUUID();
      const now = Date.now();
      database().transaction(() => {
        events.insert(database(), { ...written(database(), input), id, createdAt: now, updatedAt: now });
        if (tagIds) replaceTags(database(), "calendar_event", id, tagIds);
        if (reminders) addReminders(database(), "calendar_event", id, reminders, { toldIn });
      });
      return getCalendarEvent(id)!;
    },

    /** Undefined when there is no such event. */
    updateCalendarEvent(update: PlanningUpdate<CalendarEventInput> & ForChat): PlanningCalendarEvent | undefined {
      const { id, expectedUpdatedAt, tagIds, reminders, toldIn } = update;
      assertReminders(reminders);
      database().transaction(() => {
        // Read under the write lock that the transaction takes at its beginning, so no other
        // connection can change the event between `assertUnchanged` and the update.
        const before = events.get(database(), id);
        // This leaves only the callback: an empty transaction is committed, and the lookup at the
        // end answers undefined.
        if (!before) return;
        assertUnchanged(before, expectedUpdatedAt);
        const fields = written(database(), update, before);
        const updatedAt = laterThan(before.updatedAt);
        events.update(database(), { ...fields, id, createdAt: before.createdAt, updatedAt });
        // An absent list leaves the tags alone, while an empty one is still truthy and replaces
        // them with none.
        if (tagIds) replaceTags(database(), "calendar_event", id, tagIds);
        // Reminders that are given replace the old ones and need no moving; only those that stay
        // have to follow a new start.
        if (reminders) replaceReminders(database(), "calendar_event", id, reminders, toldIn);
        else if (fields.startAt !== before.startAt) {
          moveReminders(database(), "calendar_event", id, { from: startOf(before), to: startOf(fields) });
        }
      });
      return getCalendarEvent(id);
    },

    deleteCalendarEvent: (id: string): boolean =>
      database().transaction(() => {
        // Reminders point at their event by type and id, so they are deleted by both, in one
        // transaction with the event.
        database().run("DELETE FROM planning_reminders WHERE target_type = 'calendar_event' AND target_id = :id", {
          id,
        });
        return database().run("DELETE FROM calendar_events WHERE id = :id", { id }) > 0;
      }),
  };
}

/**
 * Null or undefined means no end, and an end equal to the start is allowed: 1000 to 1000 passes,
 * 1000 to 999 throws. The times are checked before they are compared, since a comparison with NaN
 * is false and would let it through.
 */
function assertSpan(startAt: number, endAt: number | null | undefined): void {
  assertTime("日程 startAt", startAt);
  if (endAt == null) return;
  assertTime("日程 endAt", endAt);
  if (endAt < startAt) throw new Error("日程 endAt 不能早于 startAt");
}
