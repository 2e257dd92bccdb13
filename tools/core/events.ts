/** What happens on the Core, in numbered frames. Who comes back gets what was missed, or hears that it was too much. */
import type { MemoryPage } from "@riziro/desktop/memory";
import type { CoreEvent, FrameFromCore, FrameToCore, NumberedEvent, ResumeAnswer } from "@riziro/shared/core";
import { messageCatalog, type PushName } from "@riziro/shared/messages";
import type { WebSocket } from "ws";

const MOST_KEPT = 5000;

export function createEvents(page: MemoryPage) {
  const run = crypto.randomUUID();
  const kept: NumberedEvent[] = [];
  const listeners = new Set<WebSocket>();
  let last = 0;

  const idOf = (number: number) => `${run}:${number}`;
  function tell(event: CoreEvent): void {
    const frame: NumberedEvent = { ...event, eventId: idOf(++last) };
    kept.push(frame);
    if (kept.length > MOST_KEPT) kept.shift();
    for (const socket of listeners) send(socket, frame);
  }

  page.on("agent:stream:event", ({ sessionId, payload }) => {
    // A desktop forms it from the event "run_completed".
    if (payload.kind !== "run_complete") tell({ kind: "agent_event", sessionId, payload });
  });
  for (const channel of Object.keys(messageCatalog) as PushName[]) {
    if (!channel.startsWith("chat:stream:")) continue;
    page.on(channel, (...[payload]: readonly unknown[]) => {
      const { conversationId } = payload as { conversationId: string };
      tell({ kind: "chat_event", conversationId, channel, payload });
    });
  }
  page.on("agent-workspaces:changed", () => tell({ kind: "workspace_event" }));
  page.on("automation:changed", () => tell({ kind: "automation_event" }));
  page.on("planning:changed", (change) => tell({ kind: "planning_event", payload: { type: "changed", ...change } }));
  page.on("planning:reminder-due", (reminders) =>
    tell({ kind: "planning_event", payload: { type: "reminders_due", reminders } }),
  );

  function resume(socket: WebSocket, cursor?: string): ResumeAnswer {
    listeners.add(socket);
    const [from, number] = cursor?.split(":") ?? [];
    const isKept = from === run && Number(number) >= last - kept.length;
    if (!isKept) return { requiresSnapshot: true, snapshot: { cursor: idOf(last) } };
    for (const event of kept.slice(kept.length - (last - Number(number)))) send(socket, { ...event, replay: true });
    return { requiresSnapshot: false, latestEventId: idOf(last) };
  }

  return {
    serve(socket: WebSocket): void {
      socket.on("close", () => listeners.delete(socket));
      socket.on("message", (data: Buffer) => {
        const frame = JSON.parse(data.toString()) as FrameToCore;
        if (frame.type === "ping") return send(socket, { kind: "pong" });
        const { commandId } = frame;
        if (frame.type !== "resume_agent_events") {
          return send(socket, { kind: "command_result", commandId, ok: false, error: "unsupported command" });
        }
        send(socket, { kind: "command_result", commandId, ok: true, data: resume(socket, frame.cursor) });
      });
    },
  };
}

const send = (socket: WebSocket, frame: FrameFromCore) => socket.send(JSON.stringify(frame));
