import { writeFileSync } from "node:fs";
import path from "node:path";
import { createPlanningStore } from "@riziro/storage/planning";
import { layoutOf } from "@riziro/storage/root";
import type { Automation } from "@riziro/shared/messages";

const HOUR_MS = 3_600_000;

interface StoredPlanning {
  events?: number;
  todos?: number;
  automations?: readonly Partial<Automation>[];
}

/** Gives a home these plans, spread over a year around today. */
export function storePlanning(home: string, { events = 0, todos = 0, automations = [] }: StoredPlanning): void {
  const layout = layoutOf(path.join(home, ".riziro"));
  const store = createPlanningStore({ databasePath: () => layout.planningDatabasePath });
  const now = Date.now();
  // With a count of 4 the moments lie 182.5 and 91.25 days back, now, and 91.25 days ahead. A
  // count of 0 gives an empty list, so nothing is divided by it.
  const momentsOf = (count: number) =>
    Array.from({ length: count }, (_, number) => now + (number / count - 0.5) * 365 * 24 * HOUR_MS);
  for (const [number, startAt] of momentsOf(events).entries()) {
    store.createCalendarEvent({ title: `日程 ${number}`, startAt, endAt: startAt + HOUR_MS });
  }
  for (const [number, dueAt] of momentsOf(todos).entries()) {
    const { id } = store.createTodo({ title: `待办 ${number}`, ...(number % 3 !== 0 && { dueAt }) });
    // Some were never done.
    if (dueAt < now && number % 10 !== 0) store.updateTodo({ id, status: "completed" });
  }
  store.closePlanningDatabase();
  const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
  // The given fields come last and override these defaults, the id included.
  const stored = automations.map((automation, number): Automation => ({
    id: `task-${number}`,
    name: `任务 ${number}`,
    prompt: "写日报",
    active: true,
    scheduleType: "daily",
    timeOfDay: ["09:00"],
    timeZone,
    dayOfWeek: [],
    dayOfMonth: [],
    channelId: "none",
    workspaceId: "none",
    permissionMode: "auto",
    createdAt: now,
    updatedAt: now,
    nextRunAt: now + 24 * HOUR_MS,
    runCount: 0,
    runHistory: [],
    ...automation,
  }));
  writeFileSync(layout.automationsPath, JSON.stringify({ version: 4, automations: stored, triggers: [] }));
}
