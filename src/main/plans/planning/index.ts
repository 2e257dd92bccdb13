/** Todos, events and reminders, in one SQLite database. A reminder is shown only when the database has claimed it. */
import type { DesktopRuntime, DesktopWindow, PageMessages, Release } from "@riziro/desktop";
import { createPlanningStore } from "@riziro/storage/planning";
import type { PlanningPlace, TodoActivation } from "@riziro/shared/messages";
import type { ChatNotices } from "../../outside/messengers";
import type { Sessions } from "../../workplace/sessions";
import { createPlanningTools } from "./agent/tools";
import { registerPlanningHandlers } from "./handlers";
import { mergePlanning } from "./merge";
import { chatOfReminder, noticeOfReminders, textOfReminder } from "./reminder-notice";
import { createReminderScheduler } from "./reminder-scheduler";
import { tellChanges } from "./telling-store";

export interface PlanningPorts {
  databasePath: string;
  windows: Pick<DesktopRuntime["messages"], "sendToAll">;
  presence: Pick<DesktopRuntime["presence"], "onPower" | "onTimeZone">;
  sessions: Pick<Sessions, "getSession" | "createSession" | "getWorkspace">;
  planningWindow: { open(source: DesktopWindow): Promise<void>; isItself(window: DesktopWindow): Promise<boolean> };
  /** For sessions of the Core with which the planning window works. The other one may have to go over to that. */
  showWindowBeside(planningWindow: DesktopWindow): Promise<{ window: DesktopWindow; targetId: string } | undefined>;
  /** While they look elsewhere. A click leads to the place. */
  tellPerson(notice: { title: string; body: string; place: PlanningPlace }): void;
  /** In which reminders are wanted, and told. */
  chats(): Pick<ChatNotices, "orderedIn" | "tell">;
}

export type Planning = ReturnType<typeof createPlanning>;

/** Who ends Riziro for the night wants to know of tomorrow morning, and not of what is due in three months. */
const COMING_MS = 24 * 3_600_000;

/** The person's todos and calendar, kept by them and their agents together. */
export function createPlanning(ports: PlanningPorts) {
  const { databasePath, windows, presence, sessions } = ports;
  const store = tellChanges(createPlanningStore({ databasePath: () => databasePath }), (change) => {
    windows.sendToAll("planning:changed", change);
    if (change.resources.includes("reminders")) reminders.renew();
  });
  const reminders = createReminderScheduler({
    store,
    presence,
    due(found) {
      windows.sendToAll("planning:reminder-due", found);
      ports.tellPerson(noticeOfReminders(found));
      for (const reminder of found) {
        const chat = chatOfReminder(reminder);
        if (chat) ports.chats().tell(chat, textOfReminder(reminder));
      }
    },
  });

  let ignoreTimeZone: Release | undefined;
  function startReminders(): void {
    ignoreTimeZone ??= presence.onTimeZone(() => store.settleWholeDays());
    reminders.start();
  }

  async function showActivation(window: DesktopWindow, activation: TodoActivation): Promise<void> {
    if (!(await ports.planningWindow.isItself(window))) return;
    const beside = await ports.showWindowBeside(window);
    beside?.window.send("planning:todo-agent-session-ready", activation, beside.targetId);
  }

  /** What Riziro is to remind of soon, in a few words for the person: there can be many. */
  function coming(): string[] {
    const now = Date.now();
    // Otherwise a Core does it.
    const isHere = ignoreTimeZone !== undefined;
    const soon = isHere ? store.listActivePlanningReminders(now + COMING_MS) : [];
    const ahead = soon.filter(({ triggerAt, snoozedUntil = triggerAt }) => snoozedUntil > now);
    const [first, ...others] = new Set(ahead.map(({ targetTitle }) => targetTitle));
    if (first === undefined) return [];
    return [others.length === 0 ? `提醒「${first}」` : `${ahead.length} 条提醒`];
  }

  return {
    store,
    showActivation,
    startReminders,
    coming(): string[] {
      try {
        return coming();
      } catch (error) {
        // Nobody is kept from leaving by that.
        console.error("[任务/日程] 读取将到的提醒失败:", error);
        return [];
      }
    },
    close(): void {
      ignoreTimeZone?.();
      ignoreTimeZone = undefined;
      reminders.stop();
      store.closePlanningDatabase();
    },
    merge: (packed: string, context: Parameters<typeof mergePlanning>[2]) => mergePlanning(store, packed, context),
    registerHandlers: (messages: PageMessages) =>
      registerPlanningHandlers(messages, { ...ports, store, showActivation }),
    toolsFor: ({ sessionId }: { sessionId: string }) =>
      createPlanningTools({
        store,
        sessionId,
        orderedIn: () => ports.chats().orderedIn(sessionId),
        workspaceId: sessions.getSession(sessionId)?.workspaceId ?? undefined,
      }),
  };
}
