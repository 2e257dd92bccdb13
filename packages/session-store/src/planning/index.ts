import { openPlanningDatabase, type PlanningDatabase } from "./database";
import { createEvents } from "./events";
import { createGroupsAndTags } from "./groups-and-tags";
import { createReminders } from "./reminders";
import { createTodos } from "./todos";

export { isTime } from "./checks";

export type PlanningStore = ReturnType<typeof createPlanningStore>;

/** The person's todos and calendar, with their groups, tags and reminders. The file is opened when first needed. */
export function createPlanningStore({ databasePath }: { databasePath(): string }) {
  let opened: PlanningDatabase | undefined;
  const database = () => (opened ??= openPlanningDatabase(databasePath()));
  return {
    ...createTodos(database),
    ...createEvents(database),
    ...createGroupsAndTags(database),
    ...createReminders(database),
    closePlanningDatabase(): void {
      opened?.close();
      opened = undefined;
    },
  };
}
