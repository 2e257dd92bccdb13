/** Tells a client what happens to a task, from where it has left off until the task's end. */
import type { ServerResponse } from "node:http";
import type { TaskGateway } from "../gateway/gateway";
import { ProtocolError } from "../protocol/protocol-error";
import { isLastEvent, type TaskEvent } from "../protocol/task";

const SSE_HEARTBEAT_INTERVAL_MS = 15_000;
/** Who reads so slowly is cut off, and can go on with the last event that arrived. */
const MOST_UNREAD_BYTES = 32 * 1024 * 1024;

interface EventStream {
  taskId: string;
  /** The last event that the client has, as it says. */
  after: string;
  /** The person may revoke a pairing at any time. */
  isStillAllowed(): boolean;
}

export function streamTaskEvents(
  response: ServerResponse,
  gateway: Pick<TaskGateway, "resumeEvents" | "onTaskEvent">,
  { taskId, after, isStillAllowed }: EventStream,
): void {
  if (!/^\d{1,15}$/.test(after)) throw new ProtocolError("VALIDATION_FAILED", "after 必须是非负整数事件序列");
  const cursor = Number(after);
  const missed = gateway.resumeEvents(taskId, cursor);
  const hasEnded = gateway.resumeEvents(taskId, 0).some(isLastEvent);

  function write(frame: string): void {
    if (response.writableEnded) return;
    if (!isStillAllowed() || response.writableLength > MOST_UNREAD_BYTES) response.destroy();
    else response.write(frame);
  }
  function tell(event: TaskEvent): void {
    write(`id: ${event.eventSequence}\nevent: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
    if (isLastEvent(event)) response.end();
  }

  response.writeHead(200, {
    "content-type": "text/event-stream; charset=utf-8",
    "cache-control": "no-cache",
    connection: "keep-alive",
  });
  response.flushHeaders();
  missed.forEach(tell);
  if (hasEnded) return void response.end();
  const unfollow = gateway.onTaskEvent(taskId, tell);
  const heartbeat = setInterval(() => write(": heartbeat\n\n"), SSE_HEARTBEAT_INTERVAL_MS).unref();
  response.once("close", () => {
    clearInterval(heartbeat);
    unfollow();
  });
}
