/*
 * Turns an agent's task tool calls into task graph events, by pairing each call in an assistant
 * message with its result in a later user message. A finished pair is queued under its session and
 * recorded against the graph as loaded at that moment. Completions that come while the session
 * waits for others are held in a map that outlives the turn, and are tried again when a turn ends
 * or the next begins.
 */
import { eventsOfTaskCall, isTaskCall, type FinishedCall, type TaskGraphEvent } from "@riziro/project-core";
import { createKeyedQueue } from "@riziro/storage/work";
import type { TaskGraphs } from ".";
import type { TurnCompanion } from "../runs";

/** An agent that keeps the runtime's own list of steps has a graph all the same. */
export function createCallFollower(
  { load, append }: Pick<TaskGraphs, "load" | "append">,
  isWaitingForOthers: (sessionId: string) => boolean,
): TurnCompanion {
  const queue = createKeyedQueue();
  /** By session and task: what is done only when the others are done too. */
  const heldBack = new Map<string, Map<string, TaskGraphEvent>>();
  const isCompletion = ({ type, payload }: TaskGraphEvent) =>
    type === "task_status_changed" && payload["newStatus"] === "completed";

  function releaseHeldBack(sessionId: string): void {
    const events = heldBack.get(sessionId);
    // Runs at both ends of a turn, so leaving early only puts the release off until the next of
    // these.
    if (!events || isWaitingForOthers(sessionId)) return;
    // Held events get the time of their release, as the log then shows when the task counted as
    // done. They are dropped only after the append, so one that throws leaves them held.
    append(sessionId, ...[...events.values()].map((event) => ({ ...event, timestamp: Date.now() })));
    heldBack.delete(sessionId);
  }

  return {
    name: "任务图",
    begin({ session: { id: sessionId } }) {
      const calls = new Map<string, Omit<FinishedCall, "result">>();
      let currentTaskId: string | undefined;
      releaseHeldBack(sessionId);

      async function record(call: FinishedCall): Promise<void> {
        const circumstances = { sessionId, timestamp: Date.now(), currentTaskId };
        const events = eventsOfTaskCall(call, await load(sessionId), circumstances);
        const held = heldBack.get(sessionId) ?? new Map<string, TaskGraphEvent>();
        heldBack.set(sessionId, held);
        const told = events.filter((event) => {
          const isHeld = isCompletion(event) && isWaitingForOthers(sessionId);
          // One event is held for each task, the latest. Any event that passes, except
          // task_updated, drops it: a task set back to in_progress would otherwise be completed on
          // release by the older event.
          if (isHeld) held.set(event.taskId, event);
          else if (event.type !== "task_updated") held.delete(event.taskId);
          return !isHeld;
        });
        append(sessionId, ...told);
        // Later calls of this turn are read with the task touched last. A call that yields no
        // events leaves it as it was.
        currentTaskId = events[0]?.taskId ?? currentTaskId;
      }

      return {
        hear(message) {
          if (message._partial || message.parent_tool_use_id) return;
          if (message.type !== "assistant" && message.type !== "user") return;
          const { content } = message.message;
          for (const block of typeof content === "string" ? [] : content) {
            if (block.type === "tool_use" && isTaskCall(block.name)) {
              calls.set(block.id, { toolName: block.name, toolUseId: block.id, input: block.input });
            }
            // A result counts only if its call was heard in this turn and it is no error, so a
            // failed call changes nothing in the graph.
            const call = block.type === "tool_result" && !block.is_error && calls.get(block.tool_use_id);
            if (!call || message.type !== "user") continue;
            calls.delete(call.toolUseId);
            // Recording loads the graph and then appends to it, so calls of one session take turns
            // and the second sees what the first has written.
            queue
              .run(sessionId, () => record({ ...call, result: message.tool_use_result }))
              .catch((error: unknown) => console.warn(`[任务图] 未能记录任务: sessionId=${sessionId}`, error));
          }
        },
        async end() {
          // Calls still in the queue may yet hold back a completion or drop one, so they are
          // finished before the release.
          await queue.settled();
          releaseHeldBack(sessionId);
        },
      };
    },
  };
}
