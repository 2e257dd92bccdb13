import type { PlanningStore } from "@riziro/storage/planning";

const OWNED = "CORE_PLANNING_OWNED: 任务/日程已由 Core 接管，请通过 Core 操作";

/** While another Core keeps the person's planning, nothing here may be read or written in its place. */
export function guardPlanningStore(store: PlanningStore, coreHasData: () => boolean): PlanningStore {
  const guarded = Object.entries(store).map(([name, operation]) => [
    name,
    (...args: never[]) => {
      if (!coreHasData() || name === "closePlanningDatabase")
        return (operation as (...given: never[]) => unknown)(...args);
      if (name === "claimDuePlanningReminders") return [];
      if (name === "nextPlanningReminderAt" || name === "settleWholeDays") return undefined;
      throw new Error(OWNED);
    },
  ]);
  return Object.fromEntries(guarded) as PlanningStore;
}
