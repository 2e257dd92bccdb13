import type { PlanningCalendarEvent, PlanningTodo } from "@riziro/shared/messages";
import { assertHere } from "../files";
import { openPlanningDatabase, type PlanningDatabase } from "./database";
import { createEvents } from "./events";
import { createGroupsAndTags } from "./groups-and-tags";
import { copyPlanningDatabase, mergePlanningDatabase } from "./merge";
import { isDamage, mendPlanningDatabase } from "./mend";
import { createReminders } from "./reminders";
import { createTodos } from "./todos";
import { settleWholeDays } from "./whole-days";

export type PlanningItem = PlanningTodo | PlanningCalendarEvent;
export type PlanningStore = ReturnType<typeof createPlanningStore>;

/**
 * The person's todos and calendar, with their groups, tags and reminders. The file is opened when first needed, and never
 * while somebody else works with it: whoever opens a database changes it.
 */
export function createPlanningStore({ databasePath }: { databasePath(): string }) {
  let opened: PlanningDatabase | undefined;
  function database(): PlanningDatabase {
    assertHere(databasePath());
    return (opened ??= openPlanningDatabase(databasePath()));
  }
  function closePlanningDatabase(): void {
    opened?.close();
    opened = undefined;
  }

  /** An operation that meets damage is done again on what could be saved. A failed one has left nothing behind. */
  function mending<Operations extends Record<string, (...args: never[]) => unknown>>(operations: Operations) {
    const mended = Object.entries(operations).map(([name, operation]) => [
      name,
      (...args: never[]) => {
        try {
          return operation(...args);
        } catch (error) {
          if (!isDamage(error)) throw error;
          closePlanningDatabase();
          mendPlanningDatabase(databasePath());
          return operation(...args);
        }
      },
    ]);
    return Object.fromEntries(mended) as Operations;
  }

  const todos = createTodos(database);
  const events = createEvents(database);
  return {
    ...mending({
      ...todos,
      ...events,
      ...createGroupsAndTags(database),
      ...createReminders(database),
      /** The machine is in another time zone. */
      settleWholeDays: () => settleWholeDays(database()),
      /** Writes a whole copy to a new file. */
      copyPlanningTo(path: string): void {
        database();
        copyPlanningDatabase(databasePath(), path);
      },
      /** Takes in what another computer has more, or has changed later. `keep` gets what was changed here too. */
      mergePlanningFrom(
        path: string,
        renamed: ReadonlyMap<string, string>,
        keep: (replaced: [former: PlanningItem, now: PlanningItem][]) => void = () => {},
      ): number {
        const read = (id: string) => todos.getTodo(id) ?? events.getCalendarEvent(id);
        const count = mergePlanningDatabase(database(), path, { renamed, read, keep });
        settleWholeDays(database());
        return count;
      },
    }),
    closePlanningDatabase,
  };
}
