import { readdirSync } from "node:fs";
import { join } from "node:path";
import type { ConversationMessage } from "@riziro/shared/conversations";
import type { PayloadCodec } from "../blobs";
import { errorCode, PathOutsideError, resolveInside } from "../files";
import { assertConversationId } from "./conversation-list";
import { createMessageLines } from "./message-lines";
import { createMessageLog, type MessageLog } from "./message-log";

/** What lies in the folder of conversations. Every id is checked before it becomes part of a path. */
export interface ConversationFiles {
  log(id: string): MessageLog;
  logPath(id: string): string;
  discardedPath(id: string): string;
  /** Of all conversations that have a log. */
  ids(): string[];
}

/** So many trees of conversations stay in memory. */
const KNOWN_LOGS = 8;

export function createConversationFiles(
  conversationsDir: string,
  codec: PayloadCodec<ConversationMessage>,
): ConversationFiles {
  /** The last used one last. */
  const logs = new Map<string, MessageLog>();

  function pathOf(...names: string[]): string {
    const path = join(conversationsDir, ...names);
    try {
      return resolveInside(conversationsDir, path);
    } catch (error) {
      if (errorCode(error) === "ENOENT") return path; // no folder yet, so no links either
      if (!(error instanceof PathOutsideError)) throw error;
      const fault = error.code === "symlink-escape" ? "对话文件符号链接越界" : "对话文件路径越界";
      throw new Error(fault, { cause: error });
    }
  }

  const logPath = (id: string) => pathOf(`${assertConversationId(id)}.jsonl`);

  return {
    logPath,
    discardedPath: (id) => pathOf("discarded", `${assertConversationId(id)}.jsonl`),

    log(id) {
      const path = logPath(id);
      const log = logs.get(path) ?? createMessageLog(path, createMessageLines(codec, id));
      logs.delete(path);
      logs.set(path, log);
      const [oldest] = logs.keys();
      if (logs.size > KNOWN_LOGS && oldest !== undefined) logs.delete(oldest);
      return log;
    },

    ids() {
      try {
        const names = readdirSync(conversationsDir).filter((name) => name.endsWith(".jsonl"));
        return names.map((name) => name.slice(0, -".jsonl".length));
      } catch (error) {
        if (errorCode(error) === "ENOENT") return [];
        throw error;
      }
    },
  };
}
