/**
 * Phones that come through the relay of the team account. Their line has no memory of its own: whoever has missed
 * something reads the sessions anew.
 */
import { randomUUID } from "node:crypto";
import { isRecord, parseJson } from "@riziro/shared";
import type { CommandContext, Commands } from "../commands";
import type { EventFeed } from "../events";
import { createRelayConnection, type RelayPorts, type Send } from "./connection";

/**
 * The three callbacks are left out because the relay supplies them itself; the other ports of the
 * connection pass through it untouched.
 */
export interface RelayVisits extends Omit<RelayPorts, "opened" | "heard" | "closed"> {
  events: EventFeed;
  commands: Commands;
  /** The sessions whose agents are at work. */
  running(): string[];
}

export function createRelay({ events, commands, running, ...line }: RelayVisits) {
  // Shared by the commands of one line and replaced when the next one opens, so nothing kept in it
  // outlives its line.
  let context: CommandContext = {};
  let sendNow: Send | undefined;
  let unfollow: (() => void) | undefined;

  async function hear(text: string, send: Send): Promise<void> {
    const frame = parseJson(text);
    // A text that is no record with a type gets no answer at all.
    if (!isRecord(frame) || typeof frame.type !== "string") return;
    const tell = (answer: object) => void send(JSON.stringify(answer));
    // The phone finds its answer by this value, so it goes back as it came; null says that it sent
    // none.
    const requestId = frame._cmdId ?? frame.requestId ?? null;
    const span = events.span();
    if (frame.type === "ping") return tell({ kind: "pong", serverTime: Date.now() });
    if (frame.type === "resume_agent_events") {
      return tell({ kind: "agent_events_resumed", requestId, requiresSnapshot: true, ...span });
    }
    if (frame.type === "restore_agent_streams") {
      const atWork = running();
      const asked = Array.isArray(frame.sessionIds) ? frame.sessionIds : atWork;
      // Starts from the sessions at work, so an ID that isn't running drops out: with a and b at
      // work, asking for b and x gives b alone. The count stays 0, as nothing is replayed here.
      const sessions = atWork
        .filter((id) => asked.includes(id))
        .map((sessionId) => ({
          ...{ sessionId, active: true, hasTerminalEvent: false, eventCount: 0 },
          latestEventId: span.latestEventId,
        }));
      const restored = { sessions, replayed: 0, requiresSnapshot: true };
      return tell({ kind: "agent_streams_restored", requestId, ...restored, ...span });
    }
    // The command needs a text as its ID even if the phone gave none: a requestId of 7 is sent
    // back as 7, while the command runs under a new UUID.
    const commandId = typeof requestId === "string" && requestId ? requestId : randomUUID();
    const heading = { requestId, commandId };
    // A falsy result means that the answer did not go out, so a short refusal follows under the
    // same heading.
    if (send(await commands(frame, context, heading))) return;
    // The phone waits for an answer, and a line that is gone takes this one no more than the other.
    tell({ kind: "command_result", ...heading, ok: false, error: "内容太大，无法在外面读取" });
  }

  const connection = createRelayConnection({
    ...line,
    opened(send) {
      context = {};
      sendNow = send;
      const { oldestEventId, latestEventId } = events.span();
      const numbers = { latestAgentEventId: latestEventId, oldestAgentEventId: oldestEventId };
      send(
        JSON.stringify({
          ...{ kind: "hello", serverTime: Date.now(), serverInstanceId: events.instanceId() },
          ...numbers,
        }),
      );
      // The hello goes first, so the phone knows the range of event numbers before the first event
      // reaches it. The follower has to be ended in closed before another line opens, since only
      // the latest one is remembered.
      unfollow = events.follow((frame) => void send(frame));
    },
    heard: (text, send) => void hear(text, send),
    closed() {
      sendNow = undefined;
      unfollow?.();
    },
  });
  // With no line open the frame is dropped, not kept for later.
  return { ...connection, tell: (frame: object) => void sendNow?.(JSON.stringify(frame)) };
}
