import { addDays } from "@riziro/shared/calendar-day";
import { atom } from "jotai";
import { todaysEventsAtom, todosAtom } from "./planning-lists";
import { todayAtom } from "./today";

export const openTodoCountAtom = atom((get) => get(todosAtom).filter(({ status }) => status === "open").length);

export const todaysEventCountAtom = atom((get) => {
  const today = get(todayAtom);
  const tomorrow = addDays(today, 1);
  // An event that ended exactly at today's start is out, while one without length at that moment
  // is stretched by 1 and counts.
  return get(todaysEventsAtom).filter(
    ({ startAt, endAt = startAt + 1 }) => startAt < tomorrow && Math.max(endAt, startAt + 1) > today,
  ).length;
});
