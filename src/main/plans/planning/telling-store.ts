/** Whoever writes into the person's planning, a page, an agent or a goal: this says what has become different. */
import type { PlanningStore } from "@riziro/storage/planning";
import type { PlanningChange, PlanningScope } from "@riziro/shared/messages";

/**
 * The non-optional element type of a change's resources. `Change` below makes that list required,
 * so whoever is told can rely on it being there.
 */
type Resource = NonNullable<PlanningChange["resources"]>[number];
type Change = PlanningChange & { resources: Resource[] };
/** By what the operation has answered, and what it was given. */
type Effect<Operation extends (...args: never[]) => unknown> = (
  answer: ReturnType<Operation>,
  ...args: Parameters<Operation>
) => Change | readonly Resource[] | false | undefined;

const groupsOf = (scope: PlanningScope): Resource => (scope === "todo" ? "todo_groups" : "calendar_groups");
const itemsOf = (scope: PlanningScope): Resource => (scope === "todo" ? "todos" : "calendar_events");
const items: readonly Resource[] = ["todos", "calendar_events"];

const effects: { [Name in keyof PlanningStore]?: Effect<PlanningStore[Name]> } = {
  createTodo: (todo) => ({ resources: ["todos", "reminders"], item: { todo } }),
  updateTodo: (todo) => todo && { resources: ["todos", "reminders"], item: { todo } },
  deleteTodo: (isGone, deletedId) => isGone && { resources: [...items, "reminders"], item: { deletedId } },
  touchTodoSession: () => ["todos"],
  createCalendarEvent: (event) => ({ resources: ["calendar_events", "reminders"], item: { event } }),
  updateCalendarEvent: (event) => event && { resources: ["calendar_events", "reminders"], item: { event } },
  deleteCalendarEvent: (isGone, deletedId) =>
    isGone && { resources: ["calendar_events", "reminders"], item: { deletedId } },
  createPlanningGroup: ({ scope }) => [groupsOf(scope)],
  updatePlanningGroup: (group) => group && [groupsOf(group.scope), itemsOf(group.scope)],
  deletePlanningGroup: (_, scope) => [groupsOf(scope), itemsOf(scope)],
  createPlanningTag: () => ["tags"],
  updatePlanningTag: (tag) => tag && ["tags", ...items],
  deletePlanningTag: () => ["tags", ...items],
  acknowledgePlanningReminder: () => ["reminders", ...items],
  snoozePlanningReminder: () => ["reminders", ...items],
  settleWholeDays: () => [...items, "reminders"],
  mergePlanningFrom: (joined) => joined > 0 && [...items, "todo_groups", "calendar_groups", "tags", "reminders"],
};

export function tellChanges(store: PlanningStore, changed: (change: Change) => void): PlanningStore {
  // Object.entries sees own enumerable properties only, and the wrapped operations are called
  // without `this`. The store must therefore be a plain object of functions that don't depend on
  // `this`.
  const telling = Object.entries(store).map(([name, operation]) => {
    const effectOf = effects[name as keyof PlanningStore] as Effect<typeof operation> | undefined;
    const write = (...args: never[]) => {
      // The operation runs before its effect is worked out, so one that throws tells nothing. The
      // answer is judged at once: were it a promise, the promise itself would be judged, and
      // `deleteTodo` would look successful whatever came of it.
      const answer = (operation as (...given: never[]) => never)(...args);
      const effect = effectOf!(answer, ...(args as never));
      // An effect is either a whole change with its item or a bare list of resources. A list has
      // no `resources` key, so it is copied into a fresh change.
      if (effect) changed("resources" in effect ? effect : { resources: [...effect] });
      return answer;
    };
    // An operation without an effect is handed on as it is.
    return [name, effectOf ? write : operation];
  });
  return Object.fromEntries(telling) as PlanningStore;
}
