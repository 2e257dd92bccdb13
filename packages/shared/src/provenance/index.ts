import { isRecord } from "../foreign-input";

/** Who can set off a run, and who can write a message. */
export const ACTOR_TYPES = ["user", "agent", "automation", "external", "system", "unknown"] as const;
export type ActorType = (typeof ACTOR_TYPES)[number];

/** For an agent the id is that of its session, for somebody outside that of the asking agent. */
export interface Actor {
  type: ActorType;
  id?: string;
}

const MESSAGE_SOURCE_TYPES = ["session", "run", "automation", "task", "request", "message"] as const;
export type MessageSourceType = (typeof MESSAGE_SOURCE_TYPES)[number];

/** Which message a stored line belongs to, who wrote it, and the run, task and source that led to it. */
export interface MessageProvenance {
  schemaVersion: 1;
  /** All parts of one streamed message share it. */
  messageId: string;
  author: Actor;
  runId: string;
  taskId?: string;
  triggerId?: string;
  source?: { type: MessageSourceType; id: string };
}

/** Every reader takes the field `_provenance` through this; what is no provenance counts as absent. */
export function normalizeMessageProvenance(value: unknown): MessageProvenance | undefined {
  if (!isRecord(value) || value.schemaVersion !== 1) return undefined;
  const { messageId, runId, author, taskId, triggerId, source } = value;
  if (!isId(messageId) || !isId(runId)) return undefined;

  if (!isRecord(author) || !isOneOf(ACTOR_TYPES, author.type)) return undefined;
  if (author.id !== undefined && !isId(author.id)) return undefined;

  if (source !== undefined && !isSource(source)) return undefined;
  return {
    schemaVersion: 1,
    messageId,
    author: { type: author.type, ...(author.id !== undefined && { id: author.id }) },
    runId,
    ...(isId(taskId) && { taskId }),
    ...(isId(triggerId) && { triggerId }),
    ...(source && { source: { type: source.type, id: source.id } }),
  };
}

/** Messages from before there was a provenance have an unknown author. */
export function resolveMessageAuthorForDisplay(provenance: unknown): Actor {
  return normalizeMessageProvenance(provenance)?.author ?? { type: "unknown" };
}

function isSource(value: unknown): value is NonNullable<MessageProvenance["source"]> {
  return isRecord(value) && isOneOf(MESSAGE_SOURCE_TYPES, value.type) && isId(value.id);
}

function isId(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function isOneOf<Value extends string>(values: readonly Value[], value: unknown): value is Value {
  return (values as readonly unknown[]).includes(value);
}
