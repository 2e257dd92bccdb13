/** What a phone says once it is let in, by whichever way it has come. */
import { randomUUID } from "node:crypto";
import { isRecord } from "@riziro/shared";
import type { CommandContext, Commands } from "./commands";

interface Line {
  commands: Commands;
  phone?: string;
  /** Whether the frame was handed on. */
  send(frame: string): boolean;
  /** What to tell a phone that comes back: it names the last event that it has seen. */
  resume(cursor: unknown, instanceId: unknown): object;
  restore(sessionIds: unknown, since: unknown): object;
  /** The phone has named a session. */
  follow?(sessionId: string): void;
}

export function createConversation({ commands, phone, send, ...line }: Line) {
  const context: CommandContext = { phone };
  const tell = (frame: object) => void send(JSON.stringify(frame));

  return async function hear(frame: unknown): Promise<void> {
    const { type, sessionId, ...said } = isRecord(frame) ? frame : {};
    const named = said._cmdId ?? said.requestId;
    const requestId = typeof named === "string" || typeof named === "number" ? named : null;
    if (type === "ping") return tell({ kind: "pong", serverTime: Date.now() });
    if (type === "resume_agent_events") {
      const summary = line.resume(said.cursor ?? null, said.serverInstanceId);
      return tell({ kind: "agent_events_resumed", requestId, ...summary });
    }
    if (type === "restore_agent_streams") {
      const restored = line.restore(said.sessionIds, said.sinceEventId);
      return tell({ kind: "agent_streams_restored", requestId, ...restored });
    }
    if (typeof sessionId === "string" && sessionId) line.follow?.(sessionId);
    const commandId = typeof requestId === "string" && requestId ? requestId : randomUUID();
    const heading = { requestId, commandId };
    if (send(await commands(frame, context, heading))) return;
    // The phone waits for an answer, and a line that is gone takes this one no more than the other.
    tell({ kind: "command_result", ...heading, ok: false, error: "内容太大，无法在外面读取" });
  };
}
