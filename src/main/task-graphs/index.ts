/** The tasks of each session and how they hang together, kept as a log of events beside its messages. */
import { createLineLog } from "@riziro/session-store/files";
import { foldTaskGraphEvents, type TaskGraphEvent } from "@riziro/project-core";
import type { TaskGraph } from "@riziro/shared/messages";
import type { Sessions } from "../sessions";

export interface TaskGraphs {
  /** Empty for a session that has none. Lines that cannot be understood are passed over. */
  load(sessionId: string): Promise<TaskGraph>;
  /** Stored when this returns: all of them, or none. */
  append(sessionId: string, ...events: TaskGraphEvent[]): void;
  /** Gives a fork the events up to this time. */
  fork(sourceId: string, targetId: string, cutAt: number): Promise<void>;
}

/** `changed` is told when there is something new to show. */
export function createTaskGraphs(
  { companionPathsOf }: Pick<Sessions, "companionPathsOf">,
  changed: (sessionId: string) => void = () => {},
): TaskGraphs {
  const logOf = (sessionId: string) => createLineLog(companionPathsOf(sessionId).graph);
  return {
    async load(sessionId) {
      let graph = foldTaskGraphEvents([]);
      for await (const lines of logOf(sessionId).readAll()) graph = foldTaskGraphEvents(lines.map(parse), graph);
      return graph;
    },
    append(sessionId, ...events) {
      if (events.length === 0) return;
      logOf(sessionId).append(events.map((event) => JSON.stringify(event)));
      changed(sessionId);
    },
    async fork(sourceId, targetId, cutAt) {
      for await (const lines of logOf(sourceId).readAll()) {
        const kept = lines.filter(
          (line) => ((parse(line) as TaskGraphEvent | undefined)?.timestamp ?? Infinity) <= cutAt,
        );
        if (kept.length > 0) logOf(targetId).append(kept);
      }
    },
  };
}

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
