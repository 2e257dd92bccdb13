import { isRecord } from "@riziro/shared";
import { messagingPlatforms, type MessagingPlatform } from "@riziro/shared/bots";
import type { ChatPlace, DuePlanningReminder, PlanningPlace } from "@riziro/shared/messages";
import { writeTime } from "@riziro/shared/written-times";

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

const LATE_MS = 5 * 60_000;

/** For who has asked for it in a chat. The computer may have slept at its time. */
export function textOfReminder({ targetTitle, triggerAt, snoozedUntil = triggerAt }: DuePlanningReminder): string {
  const isLate = Date.now() - snoozedUntil > LATE_MS;
  return `⏰ 提醒：${targetTitle}${isLate ? `（原定 ${writeTime(snoozedUntil)}，当时电脑没有运行）` : ""}`;
}

/** A database can come from another computer. */
export function chatOfReminder({ toldIn = "" }: DuePlanningReminder): ChatPlace | undefined {
  try {
    const chat: unknown = JSON.parse(toldIn);
    if (!isRecord(chat) || !Object.hasOwn(messagingPlatforms, String(chat.platform))) return undefined;
    return { platform: chat.platform as MessagingPlatform, botId: String(chat.botId), chatId: String(chat.chatId) };
  } catch {
    return undefined;
  }
}
