import type { DesktopRuntime, Release } from "@riziro/desktop";
import type { PlanningStore } from "@riziro/storage/planning";
import type { DuePlanningReminder } from "@riziro/shared/messages";

/** Timers stand still while the machine sleeps, and clocks are set: nobody waits longer than this without a look. */
const LONGEST_WAIT_MS = 60_000;

interface ReminderSchedulerPorts {
  store: Pick<PlanningStore, "claimDuePlanningReminders" | "nextPlanningReminderAt">;
  presence: Pick<DesktopRuntime["presence"], "onPower">;
  due(reminders: DuePlanningReminder[]): void;
}

/** Tells of reminders when their time has come. Between them it sleeps. */
export function createReminderScheduler({ store, presence, due }: ReminderSchedulerPorts) {
  let timer: NodeJS.Timeout | undefined;
  let ignorePower: Release | undefined;

  function look(): void {
    clearTimeout(timer);
    let wait = LONGEST_WAIT_MS;
    try {
      const found = store.claimDuePlanningReminders();
      if (found.length > 0) due(found);
      const next = store.nextPlanningReminderAt();
      if (next !== undefined) wait = Math.min(Math.max(next - Date.now(), 0), LONGEST_WAIT_MS);
    } catch (error) {
      console.error("[任务/日程] 检查提醒失败:", error);
    }
    timer = setTimeout(look, wait);
    timer.unref();
  }

  return {
    start(): void {
      ignorePower ??= presence.onPower((event) => event === "resumed" && look());
      look();
    },
    /** The reminders have changed. */
    renew: () => void (timer && look()),
    stop(): void {
      clearTimeout(timer);
      timer = undefined;
      ignorePower?.();
      ignorePower = undefined;
    },
  };
}
