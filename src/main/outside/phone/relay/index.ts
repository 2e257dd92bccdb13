/**
 * Phones that come through the relay of the team account. Their line has no memory of its own: whoever has missed
 * something reads the sessions anew.
 */
import { isRecord, parseJson } from "@riziro/shared";
import type { Commands } from "../commands";
import { createConversation } from "../conversation";
import type { EventFeed } from "../events";
import { createRelayConnection, type RelayPorts, type Send } from "./connection";

interface RelayVisits extends Omit<RelayPorts, "opened" | "heard" | "closed"> {
  events: EventFeed;
  commands: Commands;
  /** The sessions whose agents are at work. */
  running(): string[];
}

/**
 * The line's settings go straight to the connection, while `open` holds what belongs to the
 * current line. It is undefined between lines, so frames and news arriving then are dropped, not
 * queued.
 */
export function createRelay({ events, commands, running, ...line }: RelayVisits) {
  let open: { send: Send; hear(frame: unknown): Promise<void>; unfollow(): void } | undefined;

  // Names the running sessions that the phone asked about, or all running ones when it sent no
  // list. Asked for `at-work` and `idle` while only `at-work` runs, it names `at-work` alone.
  function restore(asked: unknown): object {
    const span = events.span();
    const sessions = running()
      .filter((id) => !Array.isArray(asked) || asked.includes(id))
      .map((sessionId) => ({
        sessionId,
        active: true,
        hasTerminalEvent: false,
        eventCount: 0,
        latestEventId: span.latestEventId,
      }));
    return { sessions, replayed: 0, requiresSnapshot: true, ...span };
  }

  const connection = createRelayConnection({
    ...line,
    // The connection has already sent `relay_auth` when it calls this, so `hello` is the second
    // frame. Following the events starts only afterwards, so none goes out ahead of `hello`.
    opened(send) {
      const { oldestEventId, latestEventId } = events.span();
      const numbers = { latestAgentEventId: latestEventId, oldestAgentEventId: oldestEventId };
      send(
        JSON.stringify({
          kind: "hello",
          serverTime: Date.now(),
          serverInstanceId: events.instanceId(),
          ...numbers,
        }),
      );
      const resume = () => ({ requiresSnapshot: true, ...events.span() });
      open = {
        send,
        hear: createConversation({ commands, send, resume, restore }),
        unfollow: events.follow((frame) => void send(frame)),
      };
    },
    heard(text) {
      const frame = parseJson(text);
      if (isRecord(frame) && typeof frame.type === "string") void open?.hear(frame);
    },
    // Without the unfollow, each renewed line would leave a listener behind that sends into a dead
    // one.
    closed() {
      open?.unfollow();
      open = undefined;
    },
  });
  // A frame that the connection refuses, such as one over 256 KiB, is dropped without word to the
  // caller.
  return { ...connection, tell: (frame: object) => void open?.send(JSON.stringify(frame)) };
}
