/** Deletions that were promised and are not done. They lie on the disk, so a crash only postpones them. */
import { createJsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { SessionPlace } from "../interface";

export interface DeletionRequest {
  id: string;
  /** The one that somebody asked to delete. */
  sessionId: string;
  /** That session first, and every child behind its parent. */
  sessionIds: string[];
  workspaceId?: string;
  /** Noted before their records go, which are all that knows under which names a runtime has filed them. */
  places?: SessionPlace[];
  requestedAt: number;
  reason: string;
  attempts: number;
}

export type DeletionQueue = ReturnType<typeof createDeletionQueue>;

export function createDeletionQueue(path: string) {
  const file = createJsonDocument({ path, initial: () => ({ version: 1, requests: [] }), parse });
  let loaded: { requests: readonly DeletionRequest[]; ids: Set<string> } | undefined;

  const load = (requests: readonly DeletionRequest[]) =>
    (loaded = { requests, ids: new Set(requests.flatMap(({ sessionIds }) => sessionIds)) });
  const current = () => loaded ?? load(file.read().value.requests);

  return {
    requests: () => current().requests,
    /** Somebody else may have written the file meanwhile. */
    readAgain: () => void (loaded = undefined),
    names: (sessionId: string) => current().ids.has(sessionId),
    store(requests: DeletionRequest[]): void {
      // No older version may stay as a backup: it could bring back a deletion that was given up.
      file.write({ version: 1, requests }, { dropsSecret: true });
      load(requests);
    },
  };
}

function parse(stored: unknown): { version: number; requests: DeletionRequest[] } {
  if (!isRecord(stored) || !Array.isArray(stored.requests)) throw new Error("requests 不是数组");
  const requests = (stored.requests as unknown[])
    .filter(isRequest)
    .map(({ places, ...request }) => ({ ...request, ...(isListOfPlaces(places) && { places }) }));
  const dropped = stored.requests.length - requests.length;
  if (dropped > 0) console.warn(`[Agent 会话] 删除队列含 ${dropped} 条非法记录，已忽略`);
  return { version: 1, requests };
}

function isRequest(value: unknown): value is DeletionRequest {
  if (!isRecord(value) || !Array.isArray(value.sessionIds)) return false;
  const { id, sessionId, sessionIds, workspaceId = "", requestedAt, reason, attempts } = value;
  return (
    [id, sessionId, workspaceId, reason, ...(sessionIds as unknown[])].every((text) => typeof text === "string") &&
    [requestedAt, attempts].every((count) => typeof count === "number")
  );
}

const isListOfPlaces = (value: unknown): value is SessionPlace[] =>
  Array.isArray(value) && value.every((place) => isRecord(place) && typeof place["id"] === "string");
