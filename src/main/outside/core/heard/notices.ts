/** What this desktop tells a person who looks elsewhere, of what has happened on a Core. */
import { isRecord } from "@riziro/shared";
import type { NumberedEvent } from "@riziro/shared/core";
import type { DuePlanningReminder, PlanningPlace } from "@riziro/shared/messages";

interface CoreNotice {
  title: string;
  body: string;
  place: PlanningPlace;
  /** Whoever looks at a window sees it there. */
  isOnScreen?: boolean;
}

const endOfRun: Readonly<Record<string, string>> = {
  success: "自动化任务已完成",
  stopped: "自动化任务已停止",
  error: "自动化任务未成功完成",
};
/** After a broken line some events come again. */
const MOST_REMEMBERED = 1024;

interface CoreNoticePorts {
  /** Answers whether the person wants to hear of it at all. */
  tellPerson(targetId: string, notice: CoreNotice): boolean;
  noticeOfReminders(due: readonly DuePlanningReminder[]): CoreNotice;
}

export function createCoreNotices({ tellPerson: tell, noticeOfReminders }: CoreNoticePorts) {
  const told = new Set<string>();
  return (targetId: string, event: NumberedEvent): void => {
    if (event.kind === "planning_event" && event.payload.type === "reminders_due") {
      for (const reminder of event.payload.reminders) {
        tell(targetId, { ...noticeOfReminders([reminder]), isOnScreen: true });
      }
      return;
    }
    // Of what has ended while nobody was connected, the person learns when they look.
    if (event.kind !== "automation_event" || event.replay || event.recovered || !isRecord(event.payload)) return;
    const { runId, automationName, status } = isRecord(event.payload.desktopTerminal)
      ? event.payload.desktopTerminal
      : {};
    const title = typeof status === "string" && Object.hasOwn(endOfRun, status) && endOfRun[status];
    if (typeof runId !== "string" || typeof automationName !== "string" || !title) return;
    const key = JSON.stringify([targetId, runId]);
    if (told.has(key) || !tell(targetId, { title, body: automationName, place: { section: "automations" } })) return;
    told.add(key);
    if (told.size > MOST_REMEMBERED) told.delete(told.values().next().value!);
  };
}
