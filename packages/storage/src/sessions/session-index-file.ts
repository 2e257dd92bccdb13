/*
 * Describes how the session list and the engines' states are encoded, checked and started as JSON
 * documents, and tells when a list must not be used. The list is put together record by record, so
 * that a caller's textOf can reuse texts it has, yet it looks like JSON indented by two spaces.
 * indexRefusal judges the state a read has given and, for a missing list, also what lies beside it
 * on disk.
 */
import { existsSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { createJsonDocument, encodedAlone, errorCode, separated, type JsonDocument } from "../files";
import { getPiStatePath, isPiStateDocument, type PiStateDocument } from "./pi-state";
import {
  emptySessionIndex,
  isValidSessionIndex,
  type AgentSessionIndex,
  type StoredAgentSession,
} from "./session-index";

/** `textOf` may know a record's text already: a change of one session must not cost what all of them hold. */
export function openSessionIndexFile(path: string, textOf = textOfSession): JsonDocument<AgentSessionIndex> {
  return createJsonDocument({
    path,
    isRebuilt: true,
    // Fields this program does not know are written back too; the sessions come last, wherever
    // they stood before.
    encode({ sessions, ...rest }) {
      const others = Object.entries(rest).flatMap(([name, value]) => {
        const text = JSON.stringify(value, null, 2)?.replaceAll("\n", "\n  ");
        return text === undefined ? [] : `  ${JSON.stringify(name)}: ${text},\n`;
      });
      const start = `{\n${others.join("")}  "sessions": [`;
      if (sessions.length === 0) return `${start}]\n}`;
      return [Buffer.from(start), ...separated(sessions.map(textOf), ","), Buffer.from("\n  ]\n}")];
    },
    initial: emptySessionIndex,
    parse(stored) {
      if (!isValidSessionIndex(stored)) throw new Error("no session index");
      return stored;
    },
  });
}

/** A line of its own in the list. */
export const textOfSession = (session: StoredAgentSession): Uint8Array =>
  encodedAlone(`\n${JSON.stringify(session, null, 2)}`.replaceAll("\n", "\n    "));

export function openPiStateFile(indexPath: string): JsonDocument<PiStateDocument> {
  return createJsonDocument({
    path: getPiStatePath(indexPath),
    isCompact: true,
    initial: () => ({ version: 1, states: {} }),
    parse(stored) {
      if (!isPiStateDocument(stored)) throw new Error("no pi state");
      return stored;
    },
  });
}

/** Why the list cannot be used although there is, or was, one. */
export function indexRefusal(path: string, state: ReturnType<JsonDocument<unknown>["read"]>["state"]) {
  if (state === "damaged") return `Agent 会话索引损坏且无可用备份，已阻止覆盖，请先恢复: ${path}`;
  // A new root has no list either; only traces of earlier sessions make its absence a loss.
  if (state === "missing" && hasHistory(path)) {
    return `Agent 会话索引缺失，但历史数据仍存在，已阻止覆盖，请恢复索引: ${path}`;
  }
  return undefined;
}

function hasHistory(indexPath: string): boolean {
  const piState = getPiStatePath(indexPath);
  if ([piState, `${piState}.tmp`, `${piState}.bak`].some((path) => existsSync(path))) return true;
  try {
    return readdirSync(join(dirname(indexPath), "agent-sessions")).some((name) => name.endsWith(".jsonl"));
  } catch (error) {
    // No folder means no logs. After any other error nobody can tell, so it is passed on instead
    // of being taken for an empty history.
    if (errorCode(error) === "ENOENT") return false;
    throw error;
  }
}
