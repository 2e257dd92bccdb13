import type { EveryField } from "@riziro/shared";
import { addDays, daysBetween, startOfDay } from "@riziro/shared/calendar-day";
import type { CalendarEventInput, PlanningCalendarEvent } from "@riziro/shared/messages";
import { minutesBefore, triggerOf } from "@riziro/shared/reminder-times";
import { useAtomValue } from "jotai";
import { calendarGroupsAtom, planningTagsAtom, todosAtom } from "../../../state/planning/planning-lists";
import { NO_GROUP } from "../groups/group-options";
import { presentChoices } from "../present-choices";
import { remindersFor } from "./event-reminders";

const DEFAULT_LENGTH_MS = 60 * 60_000;
const SHORTEST_MS = 30 * 60_000;
export const NO_TODO = "__none__";

/** An event as its form has it. One of whole days ends with the midnight after the last of them. */
export interface CalendarEventDraft {
  title: string;
  notes: string;
  startAt: number;
  endAt: number;
  allDay: boolean;
  groupId: string;
  tagIds: string[];
  todoId: string;
  /** Minutes before the start. */
  reminders: number[];
}

export function newEventDraft(start?: number, end?: number): CalendarEventDraft {
  // Rounds up to a multiple of an hour since the epoch: 9:20 UTC gives 10:00 UTC, while exactly
  // 9:00 UTC stays.
  const startAt = start ?? Math.ceil(Date.now() / DEFAULT_LENGTH_MS) * DEFAULT_LENGTH_MS;
  return {
    title: "",
    notes: "",
    startAt,
    endAt: end ?? startAt + DEFAULT_LENGTH_MS,
    allDay: false,
    groupId: NO_GROUP,
    tagIds: [],
    todoId: NO_TODO,
    reminders: [],
  };
}

export function draftOf(event: PlanningCalendarEvent): CalendarEventDraft {
  const { title, notes = "", startAt, endAt, allDay, groupId = NO_GROUP, tags, todoId = NO_TODO } = event;
  // For an event stored without an end. A timed one gets a length of zero, which `isComplete`
  // accepts.
  const usualEnd = allDay ? addDays(startOfDay(startAt), 1) : startAt;
  return {
    title,
    notes,
    startAt,
    endAt: endAt ?? usualEnd,
    allDay,
    groupId,
    todoId,
    tagIds: tags.map(({ id }) => id),
    reminders: event.reminders.map(({ triggerAt }) => minutesBefore(event, triggerAt)),
  };
}

/**
 * The moments of the reminders are worked out from the draft's present start, so they move along
 * when the start does.
 */
export const inputOf = ({ groupId, todoId, title, reminders, ...draft }: CalendarEventDraft) =>
  ({
    ...draft,
    title: title.trim(),
    groupId: groupId === NO_GROUP ? null : groupId,
    todoId: todoId === NO_TODO ? null : todoId,
    reminders: reminders.map((minutes) => ({ triggerAt: triggerOf(draft, minutes) })),
  }) satisfies EveryField<CalendarEventInput, "workspaceId">;

/** Without what has been deleted since it was chosen. */
export function useEventDraft(draft: CalendarEventDraft): CalendarEventDraft {
  const present = presentChoices(draft, useAtomValue(calendarGroupsAtom), useAtomValue(planningTagsAtom));
  const isTodoThere = useAtomValue(todosAtom).some(({ id }) => id === draft.todoId);
  return { ...present, todoId: isTodoThere ? draft.todoId : NO_TODO };
}

export const isComplete = ({ title, startAt, endAt }: CalendarEventDraft) => title.trim() !== "" && endAt >= startAt;

const dayAfter = (time: number) => addDays(startOfDay(time), 1);

/** An end at midnight belongs to the day before it, so switching back and forth adds no day. */
export function withAllDay(draft: CalendarEventDraft, allDay: boolean): CalendarEventDraft {
  const { startAt, endAt } = draft;
  const reminders = remindersFor(allDay, draft.reminders);
  // A timed event gets at least 30 minutes: 9:00 to 9:00 becomes 9:00 to 9:30, and a later end is
  // kept.
  if (!allDay) return { ...draft, allDay, reminders, endAt: Math.max(endAt, startAt + SHORTEST_MS) };
  // From Monday 22:00 to Tuesday 0:00, `endAt - 1` still lies on Monday, so the end remains
  // Tuesday's midnight. The maximum is for an end at or before the start, which could otherwise
  // leave less than one day.
  return {
    ...draft,
    allDay,
    reminders,
    startAt: startOfDay(startAt),
    endAt: Math.max(dayAfter(startAt), dayAfter(endAt - 1)),
  };
}

export function withStart(draft: CalendarEventDraft, value: number): CalendarEventDraft {
  const startAt = draft.allDay ? startOfDay(value) : value;
  // The length is kept. Whole days are counted in days, not milliseconds, since a day on which the
  // clocks change is shorter or longer than 24 hours.
  const endAt = draft.allDay
    ? addDays(startAt, daysBetween(draft.startAt, draft.endAt))
    : startAt + draft.endAt - draft.startAt;
  return { ...draft, startAt, endAt };
}

/**
 * For whole days `value` lies on the last day: Friday is stored as Saturday's midnight, and
 * `shownEnd` leads back to Friday. An end before the start is not corrected here.
 */
export const withEnd = (draft: CalendarEventDraft, value: number): CalendarEventDraft => ({
  ...draft,
  endAt: draft.allDay ? dayAfter(value) : value,
});

/** The end as people read it: of whole days the last one. */
export const shownEnd = ({ allDay, startAt, endAt }: CalendarEventDraft) =>
  allDay ? Math.max(addDays(endAt, -1), startAt) : endAt;
