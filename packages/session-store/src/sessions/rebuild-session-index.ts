import { readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import { promptTextOf } from "@riziro/shared/agent-messages";
import { titleFromText } from "@riziro/shared/conversations";
import { createAgentPayloadCodec, createBlobStore } from "../blobs";
import { createLineLog, errorCode } from "../files";
import type { SessionStorePaths } from "../root";
import { sessionOfLog } from "./session-files";
import { emptySessionIndex, type AgentSessionIndex, type StoredAgentSession } from "./session-index";
import { indexRefusal, openSessionIndexFile } from "./session-index-file";
import { readStoredMessage } from "./stored-message";

/** What the composer adds to the words of a prompt. */
const ATTACHED = /<(attached_files|quoted_file)\b[^>]*>[^]*?<\/\1>/g;

/**
 * Makes a list that cannot be read again out of the sessions' logs, so that no conversation stays locked away. The
 * files that could not be read are kept under other names. A list that can be read is left as it is.
 */
export async function rebuildSessionIndex(paths: SessionStorePaths): Promise<AgentSessionIndex> {
  const file = openSessionIndexFile(paths.sessionsIndex);
  const found: StoredAgentSession[] = [];
  if (isLost()) {
    for (const name of await namesIn(paths.sessionsDir)) {
      const id = sessionOfLog(name);
      if (id) found.push(await sessionFromLog(id, join(paths.sessionsDir, name)));
    }
  }
  // Looked at once more: somebody else may have brought the list back meanwhile.
  if (isLost()) file.write({ ...emptySessionIndex(), sessions: found });
  return file.read().value;

  function isLost(): boolean {
    return indexRefusal(paths.sessionsIndex, file.read().state) !== undefined;
  }
}

async function sessionFromLog(id: string, path: string): Promise<StoredAgentSession> {
  const { birthtimeMs, mtimeMs } = await stat(path);
  const updatedAt = Math.round(mtimeMs);
  return {
    id,
    title: titleFromText((await firstPrompt(id, path)) ?? "") ?? "新 Agent 会话",
    createdAt: Math.round(Math.min(birthtimeMs || mtimeMs, mtimeMs)),
    updatedAt,
  };
}

async function firstPrompt(id: string, path: string): Promise<string | undefined> {
  const codec = createAgentPayloadCodec(createBlobStore(() => path));
  for await (const lines of createLineLog(path).readAll()) {
    for (const line of lines) {
      const { message } = readStoredMessage(codec, id, line);
      const text = message && promptTextOf(message)?.replace(ATTACHED, "").trim();
      if (text) return text;
    }
  }
  return undefined;
}

async function namesIn(folder: string): Promise<string[]> {
  try {
    return await readdir(folder);
  } catch (error) {
    if (errorCode(error) === "ENOENT") return [];
    throw error;
  }
}
