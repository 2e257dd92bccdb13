/** A session as a rewind finds it. */
import { createHash } from "node:crypto";
import { setImmediate as breathe } from "node:timers/promises";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { SessionRevision } from "@riziro/shared/messages";
import type { StoredAgentSession } from "../../workplace/sessions";
import type { RewindPorts } from "./ports";
import { RewindError } from "./rewind-error";

export interface SessionView {
  record: StoredAgentSession;
  messages: SDKMessage[];
  /** SHA-256 of the list's JSON text. */
  digest: string;
  revision: SessionRevision;
}

export async function readSession({ sessions }: RewindPorts, sessionId: string): Promise<SessionView> {
  const record = sessions.getSession(sessionId);
  if (!record) throw new RewindError("SESSION_NOT_FOUND", `Agent 会话不存在: ${sessionId}`);
  // Long texts stay where they lie: their hashes stand for them, and a saved log keeps them alive.
  const { messages } = await sessions.readPage(sessionId, { tail: Number.MAX_SAFE_INTEGER });
  const hash = createHash("sha256");
  for await (const piece of jsonPiecesOf(messages)) hash.update(piece);
  const digest = hash.digest("hex");
  return { record, messages, digest, revision: revisionOf(digest, record) };
}

export function revisionOf(digest: string, record: StoredAgentSession): SessionRevision {
  return { session: Number.parseInt(digest.slice(0, 12), 16), files: 0, state: record.revision ?? 0 };
}

/** Only the messages count: a new title or a read mark changes nothing of what a rewind will do. */
export function checkRevision({ revision }: SessionView, expected: SessionRevision | undefined): void {
  if (expected && expected.session !== revision.session) throw new RewindError("PLAN_STALE", "会话在此期间有了变化");
}

/** The list's JSON text, with pauses: a long history must not hold up other sessions' streams. */
export async function* jsonPiecesOf(messages: readonly SDKMessage[]): AsyncIterable<Buffer> {
  yield Buffer.from("[");
  for (const [place, message] of messages.entries()) {
    yield Buffer.from((place > 0 ? "," : "") + JSON.stringify(message));
    if (place % 100 === 99) await breathe();
  }
  yield Buffer.from("]");
}
