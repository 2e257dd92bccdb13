/** What has happened to each task, in order: followers that come back go on where they were. */
import { readFile } from "node:fs/promises";
import { join, parse } from "node:path";
import { createLineLog, diskReason } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { ProtocolError } from "../protocol/protocol-error";
import type { TaskEvent } from "../protocol/task";
import { namesIn } from "./task-store";

export type TaskEventLog = Awaited<ReturnType<typeof openTaskEventLog>>;

export async function openTaskEventLog(folder: string) {
  const eventsOf = new Map<string, TaskEvent[]>();
  // Covers the events of all tasks, so an eventId must be unique across tasks and not just within
  // one.
  const known = new Map<string, TaskEvent>();

  for (const { name: taskId, ext } of (await namesIn(folder)).map((file) => parse(file))) {
    if (ext !== ".jsonl") continue;
    // A file that cannot be read counts as empty, and the log opens without its events.
    const text = await readFile(join(folder, taskId + ext), "utf8").catch(() => "");
    const events = text.split("\n").flatMap((line) => eventIn(line) ?? []);
    // Map.set returns the map, which is truthy, so the filter both keeps an event and remembers
    // it. A second line with the same eventId is dropped.
    const fresh = events.filter((event) => !known.has(event.eventId) && known.set(event.eventId, event));
    eventsOf.set(
      taskId,
      fresh.sort((one, other) => one.eventSequence - other.eventSequence),
    );
  }

  // Relies on each list being sorted, with the highest number last. A task without events gives 0,
  // so its first event becomes 1.
  const lastSequence = (taskId: string) => eventsOf.get(taskId)?.at(-1)?.eventSequence ?? 0;

  return {
    /** An event that is known already is not stored again. */
    append(given: Omit<TaskEvent, "eventSequence">): TaskEvent {
      const stored = known.get(given.eventId);
      if (stored) return stored;
      const { taskId } = given;
      const event = { ...given, eventSequence: lastSequence(taskId) + 1 };
      known.set(event.eventId, event);
      const events = eventsOf.get(taskId);
      if (events) events.push(event);
      else eventsOf.set(taskId, [event]);
      // When the disk refuses, the event still counts: it stays in memory, keeps its number and is
      // returned to the caller.
      try {
        createLineLog(join(folder, `${taskId}.jsonl`)).append([JSON.stringify(event)]);
      } catch (error) {
        console.error(`[DozerOdedid] 事件落盘失败 taskId=${taskId}:`, diskReason(error));
      }
      return event;
    },
    resumeAfter(taskId: string, lastEventSequence: number): TaskEvent[] {
      // With 3 as the last number, a cursor of 1 gives events 2 and 3, a cursor of 3 gives none,
      // and 4 is refused because no such event was ever handed out.
      if (lastEventSequence > lastSequence(taskId)) {
        const place = `taskId=${taskId} lastEventSequence=${lastEventSequence}`;
        throw new ProtocolError("VALIDATION_FAILED", `恢复游标越界：${place}`);
      }
      return (eventsOf.get(taskId) ?? []).filter(({ eventSequence }) => eventSequence > lastEventSequence);
    },
  };
}

function eventIn(line: string): TaskEvent | undefined {
  try {
    const event: unknown = JSON.parse(line);
    const isEvent = isRecord(event) && typeof event.eventId === "string" && typeof event.eventSequence === "number";
    return isEvent ? (event as unknown as TaskEvent) : undefined;
  } catch {
    return undefined; // blank, or torn by a crash
  }
}
