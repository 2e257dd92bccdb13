/**
 * What a phone and a desktop say to each other on their line: one JSON object in each text frame. A phone proves itself
 * with its first frame, and then sends commands, which `src/main/outside/phone/commands` lists.
 */
import type { ConnectionProfile } from "./endpoint";

/** Whoever does not offer it is no phone of ours. */
export const PHONE_PROTOCOL = "riziro-remote.v1";
export const PHONE_PROTOCOL_VERSION = 1;

/** Stands for all phones that were connected with the token, where others have the id of their pairing. */
export const CONNECTED_BY_HAND = "by-hand";

/** Where the events that a phone can ask for begin and end; null when there are none. */
export interface EventSpan {
  oldestEventId: number | null;
  latestEventId: number | null;
}

export interface ReplaySummary extends EventSpan {
  fromEventId: number | null;
  toEventId: number | null;
  /** Events are missing: read the sessions anew. */
  requiresSnapshot: boolean;
}

export interface StreamSnapshot {
  sessionId: string;
  active: boolean;
  hasTerminalEvent: boolean;
  latestEventId: number | null;
  eventCount: number;
}

/** What a phone keeps after it was paired. */
export interface PairedPhone {
  bindingId: string;
  credential: string;
}

export type DesktopFrame =
  | { kind: "remote_hello"; protocolVersion: number; deviceId: string }
  | ({ kind: "paired"; profile: ConnectionProfile } & PairedPhone)
  | {
      kind: "hello";
      serverTime: number;
      /** Another one than before: events are counted from 1 again. */
      serverInstanceId: string;
      /** Null while there are none. */
      oldestAgentEventId: number | null;
      latestAgentEventId: number | null;
      protocolVersion: number;
      deviceId: string;
      profile: ConnectionProfile;
    }
  | { kind: "pong"; serverTime: number }
  | { kind: "command_result"; requestId: unknown; commandId: string; ok: boolean; error?: string }
  | { kind: "agent_event"; eventId: number; sessionId: string; payload: unknown }
  | ({ kind: "agent_events_resumed"; requestId: unknown } & ReplaySummary)
  | ({
      kind: "agent_streams_restored";
      requestId: unknown;
      sessions: StreamSnapshot[];
      replayed: number;
      requiresSnapshot: boolean;
    } & EventSpan)
  | { kind: "chat_event"; conversationId: string; channel: string; payload: unknown }
  | { kind: "connection_profile"; profile: ConnectionProfile };
