import { existsSync, readdirSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join } from "node:path";
import { userMessageTitleText } from "@riziro/shared/transcripts";
import { titleFromText } from "@riziro/shared/conversations";
import { createAgentPayloadCodec, createBlobStore } from "../blobs";
import { createLineLog, hasContent, leftRecords } from "../files";
import { namesIn } from "../files/disk-names";
import type { SessionStorePaths } from "../root";
import { isSessionUuid, sessionOfLog } from "./session-files";
import { emptySessionIndex, type AgentSessionIndex, type StoredAgentSession } from "./session-index";
import { indexRefusal, openSessionIndexFile } from "./session-index-file";
import { readStoredMessage } from "./stored-message";

const isSession = (value: object): value is StoredAgentSession =>
  "id" in value && typeof value.id === "string" && "title" in value && typeof value.title === "string";

/**
 * Makes a list that cannot be read again, so that no conversation stays locked away: every log is a session, known by
 * what is left of the list or else by the log itself. The files that could not be read are kept under other names. A
 * list that can be read gets what it lacks: a backup or a sync program may have put an older one in its place.
 */
export async function rebuildSessionIndex(
  paths: SessionStorePaths,
  /** The id of the workspace that holds a folder for a session, by the session's id. */
  homes: () => ReadonlyMap<string, string> = () => new Map(),
  /** The person wants it gone, and its log may still be there. */
  isBeingDeleted: (id: string) => boolean = () => false,
): Promise<AgentSessionIndex> {
  const file = openSessionIndexFile(paths.sessionsIndex);
  /** Undefined when it cannot be read. */
  function readList(): AgentSessionIndex | undefined {
    const { state, value } = file.read();
    return indexRefusal(paths.sessionsIndex, state) === undefined ? value : undefined;
  }
  const logs = (await namesIn(paths.sessionsDir)).flatMap((name) => sessionOfLog(name) ?? []);
  const before = readList();
  const missing = before ? unlisted(before, logs).filter(hasMessages(paths)) : logs;
  // Nearly always nothing is missing, and a long list takes time.
  if (before && missing.length === 0) return before;

  const found: StoredAgentSession[] = [];
  const remembered = leftRecords([`${paths.sessionsIndex}.bak`, paths.sessionsIndex], isSession);
  const workspaceIds = knownHomes(homes);
  for (const id of missing) {
    const workspaceId = workspaceIds.get(id);
    const session = remembered.get(id) ?? (await sessionFromLog(id, join(paths.sessionsDir, `${id}.jsonl`)));
    found.push({ ...(workspaceId && { workspaceId }), ...session });
  }
  // Looked at once more: somebody may have brought the list back meanwhile, or deleted a session.
  const now = readList();
  const list = now ?? emptySessionIndex();
  const listed = idsIn(list);
  const isLeft = (id: string) => !isBeingDeleted(id) && existsSync(join(paths.sessionsDir, `${id}.jsonl`));
  const added = found.filter(({ id }) => !listed.has(id) && isLeft(id));
  const whole = { ...list, sessions: [...list.sessions, ...added] };
  if (!now || added.length > 0) file.write(whole);
  return whole;
}

const idsIn = ({ sessions }: AgentSessionIndex) => new Set(sessions.map(({ id }) => id));

/** Beside a list that can be read, only what bears the name of a session is one, and no copy of a person's. */
function unlisted(list: AgentSessionIndex, logs: readonly string[]): string[] {
  const listed = idsIn(list);
  return logs.filter((id) => isSessionUuid(id) && !listed.has(id));
}

const hasMessages =
  ({ sessionsDir }: Pick<SessionStorePaths, "sessionsDir">) =>
  (id: string) =>
    hasContent(join(sessionsDir, `${id}.jsonl`));

/** The sessions whose conversations lie in the application's folder, whatever the list says. */
export function loggedSessions(paths: Pick<SessionStorePaths, "sessionsDir">): string[] {
  const names = existsSync(paths.sessionsDir) ? readdirSync(paths.sessionsDir) : [];
  return names.flatMap((name) => sessionOfLog(name) ?? []).filter(hasMessages(paths));
}

function knownHomes(homes: () => ReadonlyMap<string, string>): ReadonlyMap<string, string> {
  try {
    return homes();
  } catch {
    return new Map(); // the list of workspaces is lost too
  }
}

async function sessionFromLog(id: string, path: string): Promise<StoredAgentSession> {
  const { birthtimeMs, mtimeMs } = await stat(path);
  const updatedAt = Math.round(mtimeMs);
  const prompt = await firstPrompt(id, path).catch((error: unknown) => {
    console.error(`[session-store] 无法读取会话 ${id} 的消息:`, error); // no reason to take it out of sight
  });
  return {
    id,
    title: titleFromText(prompt ?? "") ?? "新 Agent 会话",
    createdAt: Math.round(Math.min(birthtimeMs || mtimeMs, mtimeMs)),
    updatedAt,
  };
}

async function firstPrompt(id: string, path: string): Promise<string | undefined> {
  const codec = createAgentPayloadCodec(createBlobStore(() => path));
  for await (const lines of createLineLog(path).readAll()) {
    for (const line of lines) {
      const { message } = readStoredMessage(codec, id, line);
      const text = message && userMessageTitleText(message).trim();
      if (text) return text;
    }
  }
  return undefined;
}
