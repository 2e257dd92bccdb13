/** A conversation that is cut takes along the tasks of the part that goes, and gets them back with it. */
import { isDelegatedTask } from "./delegated-tasks";
import { isTaskGraphEvent, type TaskGraphEvent } from "./task-events";

const CUT = "history_cut";
const RESTORED = "history_restored";
const common = { taskId: "history" };

/** What was noted after `since` belongs to the part that goes. */
export const historyCutEvent = (since: number, timestamp: number): TaskGraphEvent => ({
  ...common,
  type: CUT,
  timestamp,
  payload: { since },
});
export const historyRestoredEvent = (timestamp: number): TaskGraphEvent => ({
  ...common,
  type: RESTORED,
  timestamp,
  payload: {},
});
export const isHistoryEvent = ({ type }: TaskGraphEvent) => type === CUT || type === RESTORED;

/** Of a whole log, what the conversation stands on now, and whether it can still get a part back. */
export function standingTaskEvents(log: Iterable<unknown>): { events: TaskGraphEvent[]; isCut: boolean } {
  let events: TaskGraphEvent[] = [];
  const lost: TaskGraphEvent[][] = [];
  for (const event of log) {
    if (!isTaskGraphEvent(event)) continue;
    if (event.type === CUT) {
      const { keep = [], lose = [] } = Object.groupBy(events, stays(events, Number(event.payload.since)));
      lost.push(lose);
      events = keep;
    } else if (event.type === RESTORED) {
      events = [...events, ...(lost.pop() ?? [])].sort((one, other) => one.timestamp - other.timestamp);
    } else events.push(event);
  }
  return { events, isCut: lost.length > 0 };
}

/** How a child gets on with what was ordered before is no part of the conversation. */
function stays(events: readonly TaskGraphEvent[], since: number) {
  const isEarlier = ({ timestamp }: TaskGraphEvent) => timestamp <= since;
  const known = new Set(events.filter(isEarlier).map(({ taskId }) => taskId));
  return (event: TaskGraphEvent) =>
    isEarlier(event) || (isDelegatedTask({ id: event.taskId }) && known.has(event.taskId)) ? "keep" : "lose";
}
