import type { DuePlanningReminder, PlanningPlace } from "@riziro/shared/messages";

/** In one notice, which says how many there are. */
const MOST_TITLES = 5;

export function noticeOfReminders(due: readonly DuePlanningReminder[]): {
  title: string;
  body: string;
  place: PlanningPlace;
} {
  const [{ targetType, targetId }] = due as [DuePlanningReminder];
  const isTodo = targetType === "todo";
  const isSingle = due.length === 1;
  return {
    title: isSingle ? (isTodo ? "Todo 提醒" : "日程提醒") : `${due.length} 条提醒到期`,
    body: due
      .slice(0, MOST_TITLES)
      .map(({ targetTitle }) => targetTitle)
      .join("、"),
    place: isTodo ? { section: "todos", ...(isSingle && { id: targetId }) } : { section: "calendar" },
  };
}
