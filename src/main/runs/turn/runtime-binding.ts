/** Ties the runtime's own session to the session's record. A record that cannot be written never ends a turn. */
import { appendFile } from "node:fs/promises";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import type { SessionPatch, StoredAgentSession } from "../../sessions";
import type { RunsPorts } from "../ports";
import { messageOf } from "./failure";

export interface RuntimeSessionBinder extends Pick<AgentQueryRequest, "onSessionId" | "onPiEntryBindings"> {
  /** What the runtime goes on with, as the turn found it. */
  readonly resume: AgentQueryRequest["resume"];
  forgetLostSession(): void;
  /** Written with the turn's end, because pi's bindings of all sessions lie in one file. */
  finalPatch(): SessionPatch;
}

export function createRuntimeSessionBinder(
  sessions: RunsPorts["sessions"],
  { id, sdkSessionId, piSessionFile, resumeAtMessageUuid }: StoredAgentSession,
  errorsLogPath: string,
): RuntimeSessionBinder {
  let bindings: Record<string, string> | undefined;
  const write = (patch: SessionPatch) => sessions.updateSession(id, patch, { touchUpdatedAt: false });

  return {
    resume: sdkSessionId
      ? { runtimeSessionId: sdkSessionId, piSessionFile, atMessage: resumeAtMessageUuid }
      : undefined,

    onSessionId(runtimeSessionId, file) {
      try {
        const known = sessions.getSession(id);
        const isNewFile = file !== undefined && file !== known?.piSessionFile;
        if (!known || (runtimeSessionId === known.sdkSessionId && !isNewFile && !known.resumeAtMessageUuid)) return;
        if (isNewFile) bindings = undefined;
        write({
          sdkSessionId: runtimeSessionId,
          // Gone back to once, it would cut off this turn the next time.
          resumeAtMessageUuid: undefined,
          ...(isNewFile && { piSessionFile: file, piEntryBindings: {} }),
        });
      } catch (error) {
        console.error("[Agent 编排] 保存 SDK session_id 失败:", error);
      }
    },

    onPiEntryBindings: (added) => void Object.assign((bindings ??= {}), added),

    forgetLostSession() {
      try {
        write({ sdkSessionId: undefined, resumeAtMessageUuid: undefined });
      } catch (error) {
        console.error(
          "[Agent 编排] ⚠️ 清除失效 sdkSessionId 失败！下次打开此会话可能仍触发 session-not-found 恢复:",
          error,
        );
        const line = `[${new Date().toISOString()}] session-not-found 恢复时清除 sdkSessionId 失败: ${messageOf(error)}\n`;
        appendFile(errorsLogPath, line).catch(() => {});
      }
    },

    finalPatch: () =>
      bindings ? { piEntryBindings: { ...sessions.getSession(id)?.piEntryBindings, ...bindings } } : {},
  };
}
