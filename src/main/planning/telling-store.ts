/** Whoever writes into the person's planning, a page, an agent or a goal: this says what has become different. */
import type { PlanningStore } from "@riziro/session-store/planning";
import type { PlanningChange, PlanningScope } from "@riziro/shared/messages";

/**
 * One entry of a PlanningChange's resources; NonNullable strips the undefined of an optional list,
 * so that its element type can be taken.
 */
type Resource = NonNullable<PlanningChange["resources"]>[number];
/** By what the operation has answered, and what it was given. */
type Effect<Operation extends (...args: never[]) => unknown> = (
  answer: ReturnType<Operation>,
  ...args: Parameters<Operation>
) => readonly Resource[] | false | undefined;

const groupsOf = (scope: PlanningScope): Resource => (scope === "todo" ? "todo_groups" : "calendar_groups");
const itemsOf = (scope: PlanningScope): Resource => (scope === "todo" ? "todos" : "calendar_events");
const items: readonly Resource[] = ["todos", "calendar_events"];

/**
 * An operation that is missing here is handed on unwrapped by tellChanges, so a new write must be
 * entered or nobody hears of it. A falsy result tells nothing: an update that answers with no
 * record passes that answer on through &&.
 */
const effects: { [Name in keyof PlanningStore]?: Effect<PlanningStore[Name]> } = {
  createTodo: () => ["todos", "reminders"],
  updateTodo: (todo) => todo && ["todos", "reminders"],
  deleteTodo: (isGone) => isGone && [...items, "reminders"],
  touchTodoSession: () => ["todos"],
  createCalendarEvent: () => ["calendar_events", "reminders"],
  updateCalendarEvent: (event) => event && ["calendar_events", "reminders"],
  deleteCalendarEvent: (isGone) => isGone && ["calendar_events", "reminders"],
  createPlanningGroup: ({ scope }) => [groupsOf(scope)],
  updatePlanningGroup: (group) => group && [groupsOf(group.scope), itemsOf(group.scope)],
  deletePlanningGroup: (_, scope) => [groupsOf(scope), itemsOf(scope)],
  createPlanningTag: () => ["tags"],
  updatePlanningTag: (tag) => tag && ["tags", ...items],
  deletePlanningTag: () => ["tags", ...items],
  acknowledgePlanningReminder: () => ["reminders", ...items],
  snoozePlanningReminder: () => ["reminders", ...items],
  settleWholeDays: () => [...items, "reminders"],
  // The answer is a count: 0 gives false and stays silent, 1 or more names all six resources.
  joinPlanningFrom: (joined) => joined > 0 && [...items, "todo_groups", "calendar_groups", "tags", "reminders"],
};

/**
 * Builds a new object from the store's own enumerable entries and leaves the store as it is.
 * Operations are called without their object, so they must not depend on "this".
 */
export function tellChanges(store: PlanningStore, changed: (resources: readonly Resource[]) => void): PlanningStore {
  const telling = Object.entries(store).map(([name, operation]) => {
    const effectOf = effects[name as keyof PlanningStore] as Effect<typeof operation> | undefined;
    const write = (...args: never[]) => {
      const answer = (operation as (...given: never[]) => never)(...args);
      // Reached only when the operation has not thrown, so a failed write tells nothing.
      const resources = effectOf!(answer, ...(args as never));
      if (resources) changed(resources);
      return answer;
    };
    return [name, effectOf ? write : operation];
  });
  return Object.fromEntries(telling) as PlanningStore;
}
