/** Ties the runtime's own session to the session's record. A record that cannot be written never ends a turn. */
import { appendFile } from "node:fs/promises";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { messageOf } from "@riziro/shared";
import type { SessionPatch, StoredAgentSession } from "../../../workplace/sessions";
import type { RunsPorts } from "../ports";

export interface RuntimeSessionBinder extends Pick<AgentQueryRequest, "onSessionId"> {
  /** What the runtime goes on with, as the turn found it. */
  readonly resume: AgentQueryRequest["resume"];
  /** For a further query of the turn: it goes on where the last one has ended. */
  catchUp(): void;
  forgetLostSession(): void;
}

export function createRuntimeSessionBinder(
  sessions: RunsPorts["sessions"],
  session: StoredAgentSession,
  errorsLogPath: string,
): RuntimeSessionBinder {
  const { id } = session;
  const write = (patch: SessionPatch) => sessions.updateSession(id, patch, { touchUpdatedAt: false, isSoon: true });

  return {
    get resume() {
      const { sdkSessionId, piSessionFile } = session;
      return sdkSessionId ? { runtimeSessionId: sdkSessionId, file: piSessionFile } : undefined;
    },
    catchUp: () => void (session = sessions.getSession(id) ?? session),

    onSessionId(runtimeSessionId, file) {
      try {
        const known = sessions.getSession(id);
        const isNewFile = file !== undefined && file !== known?.piSessionFile;
        if (!known || (runtimeSessionId === known.sdkSessionId && !isNewFile)) return;
        write({ sdkSessionId: runtimeSessionId, ...(isNewFile && { piSessionFile: file }) });
      } catch (error) {
        console.error("[Agent 编排] 保存 SDK session_id 失败:", error);
      }
    },

    forgetLostSession() {
      try {
        write({ sdkSessionId: undefined });
      } catch (error) {
        console.error(
          "[Agent 编排] ⚠️ 清除失效 sdkSessionId 失败！下次打开此会话可能仍触发 session-not-found 恢复:",
          error,
        );
        const line = `[${new Date().toISOString()}] session-not-found 恢复时清除 sdkSessionId 失败: ${messageOf(error)}\n`;
        appendFile(errorsLogPath, line).catch(() => {});
      }
    },
  };
}
