/**
 * Earlier versions kept what pi remembers of all sessions in one folder, and a Core on this machine does so too. Each
 * transcript goes to its session, and with it from then on: when it is continued, moved, packed and deleted.
 */
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { createLineLog, putInPlace } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "./interface";

async function transcriptsIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
  const files = entries.filter((entry) => entry.isFile() && entry.name.endsWith(".jsonl"));
  return files.map(({ parentPath, name }) => join(parentPath, name));
}

/** By the name that each gives itself in its first line. */
async function byOwnName(files: readonly string[]): Promise<Map<string, string[]>> {
  const found = new Map<string, string[]>();
  for (const file of files) {
    try {
      for await (const [line = ""] of createLineLog(file).readAll()) {
        const header: unknown = JSON.parse(line);
        const id = isRecord(header) && header["type"] === "session" && header["id"];
        if (typeof id === "string") found.set(id, [...(found.get(id) ?? []), file]);
        break;
      }
    } catch {
      // The file cannot be read, or was never whole.
    }
  }
  return found;
}

/** Answers where each lies now, by its session. */
export async function takeInTranscripts(
  sharedDir: string,
  sessions: readonly StoredAgentSession[],
  ownFolderOf: (session: StoredAgentSession) => string,
): Promise<Map<string, string>> {
  const taken = new Map<string, string>();
  const files = await transcriptsIn(sharedDir);
  if (files.length === 0) return taken;
  const named = await byOwnName(files);
  for (const session of sessions) {
    const { id, sdkSessionId = "", piSessionFile = "", agentRuntime } = session;
    const found = normalizeAgentRuntime(agentRuntime) === "pi" ? named.get(sdkSessionId) : undefined;
    // Of several, only the one that the session names is not guessed. Its folder may have moved since.
    const recorded = piSessionFile.split(/[\\/]/).at(-1);
    const file = found?.length === 1 ? found[0] : found?.find((one) => basename(one) === recorded);
    if (!file) continue;
    try {
      const own = join(ownFolderOf(session), basename(file));
      if (await putInPlace(file, own)) taken.set(id, own);
    } catch (error) {
      console.warn(`[Agent 会话] 没能把 Pi session 文件放到会话里 (${id}):`, error);
    }
  }
  return taken;
}
