/** What this desktop tells a person who looks elsewhere, of what has happened on a Core. */
import { isRecord } from "@riziro/shared";
import type { NumberedEvent } from "@riziro/shared/core";
import { goalAttentionNotice, type AgentGoal } from "@riziro/shared/goals";
import type { DuePlanningReminder, PlanningPlace } from "@riziro/shared/messages";

interface CoreNotice {
  title: string;
  body: string;
  place: PlanningPlace;
  /** Whoever looks at a window of this target sees it there. */
  shownWith?: string;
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
  /** The session has the Core's own name. */
  tellOfGoal(targetId: string, sessionId: string, notice: Pick<CoreNotice, "title" | "body">): void;
  noticeOfReminders(due: readonly DuePlanningReminder[]): CoreNotice;
}

export function createCoreNotices({ tellPerson: tell, tellOfGoal, noticeOfReminders }: CoreNoticePorts) {
  const told = new Set<string>();
  return (targetId: string, event: NumberedEvent): void => {
    if (event.kind === "planning_event" && event.payload.type === "reminders_due") {
      for (const reminder of event.payload.reminders) {
        tell(targetId, { ...noticeOfReminders([reminder]), shownWith: targetId });
      }
      return;
    }
    // Of what has ended while nobody was connected, the person learns when they look.
    if (event.replay || event.recovered) return;
    if (event.kind === "agent_event") {
      const { payload } = event;
      const goal = payload.kind === "riziro_event" && payload.event.type === "goal_state" && payload.event.state;
      const notice = hasMoved(goal) && goalAttentionNotice(goal);
      if (notice) tellOfGoal(targetId, event.sessionId, notice);
      return;
    }
    if (event.kind !== "automation_event" || !isRecord(event.payload)) return;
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

/** Its status is new: the last change in its log has made this revision. */
function hasMoved(goal: unknown): goal is AgentGoal {
  if (!isRecord(goal) || !Array.isArray(goal.lifecycle)) return false;
  const last: unknown = goal.lifecycle.at(-1);
  return isRecord(last) && last.revision === goal.revision;
}
