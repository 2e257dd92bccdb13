/*
 * Listens to the messages of a run, pairs each task call with its result by the id of the call,
 * and appends the events that follow from the pair to the graph of the session. A call waits in a
 * map until its result is heard. Recording then goes through a queue, and the end of the run waits
 * for that queue.
 */
import { eventsOfTaskCall, isTaskCall, type FinishedCall } from "@riziro/project-core";
import { createKeyedQueue } from "@riziro/session-store/work";
import type { TaskGraphs } from ".";
import type { TurnCompanion } from "../runs";

/** An agent that keeps the runtime's own list of steps has a graph all the same. */
export function createCallFollower(
  { load, append }: Pick<TaskGraphs, "load" | "append">,
  isWaitingForOthers: (sessionId: string) => boolean,
): TurnCompanion {
  // Shared by all runs that join. Recording loads the graph before it appends, so two at once for
  // one session would both build on the same old graph.
  const queue = createKeyedQueue();
  return {
    name: "任务图",
    join({ session: { id: sessionId } }) {
      const calls = new Map<string, Omit<FinishedCall, "result">>();
      let currentTaskId: string | undefined;

      async function record(call: FinishedCall): Promise<void> {
        const circumstances = {
          sessionId,
          timestamp: Date.now(),
          currentTaskId,
          isWaiting: isWaitingForOthers(sessionId),
        };
        const events = eventsOfTaskCall(call, await load(sessionId), circumstances);
        append(sessionId, ...events);
        // A call that yields no events leaves the current task as it was.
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
            // A failed result records nothing, and neither does the result of a tool that is not
            // about tasks, since its call was never put in the map.
            const call = block.type === "tool_result" && !block.is_error && calls.get(block.tool_use_id);
            if (!call || message.type !== "user") continue;
            // A result that is repeated finds no call any more and is not recorded twice.
            calls.delete(call.toolUseId);
            // Nobody waits for this here, so a failure is only logged and the run goes on.
            queue
              .run(sessionId, () => record({ ...call, result: message.tool_use_result }))
              .catch((error: unknown) => console.warn(`[任务图] 未能记录任务: sessionId=${sessionId}`, error));
          }
        },
        end: () => queue.settled(),
      };
    },
  };
}
