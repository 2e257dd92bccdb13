/** Ties the runtime's own session to the session's record. A record that cannot be written never ends a turn. */
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import type { SessionPatch, StoredAgentSession } from "../../sessions";
import type { RunsPorts } from "../ports";

export interface RuntimeSessionBinder extends Pick<AgentQueryRequest, "onSessionId" | "onPiEntryBindings"> {
  /** What the runtime goes on with, as the turn found it. */
  readonly resume: AgentQueryRequest["resume"];
  forgetLostSession(): void;
  /** What is written with the turn's end, because every write costs the whole list of sessions. */
  finalPatch(): SessionPatch;
}

export function createRuntimeSessionBinder(
  sessions: RunsPorts["sessions"],
  session: StoredAgentSession,
): RuntimeSessionBinder {
  const { id, sdkSessionId, piSessionFile, resumeAtMessageUuid } = session;
  let bindings: Record<string, string> | undefined;

  function write(patch: SessionPatch, failure: string): void {
    try {
      sessions.updateSession(id, patch, { touchUpdatedAt: false });
    } catch (error) {
      console.error(`[Agent 编排] ${failure}`, error);
    }
  }

  return {
    resume: sdkSessionId
      ? { runtimeSessionId: sdkSessionId, piSessionFile, atMessage: resumeAtMessageUuid }
      : undefined,
    onSessionId(runtimeSessionId, file) {
      const known = sessions.getSession(id);
      const isNewFile = file !== undefined && file !== known?.piSessionFile;
      if (!known || (runtimeSessionId === known.sdkSessionId && !isNewFile)) return;
      if (isNewFile) bindings = undefined;
      const patch = { sdkSessionId: runtimeSessionId, ...(isNewFile && { piSessionFile: file, piEntryBindings: {} }) };
      write(patch, "保存 SDK session_id 失败:");
    },
    onPiEntryBindings: (added) => void Object.assign((bindings ??= {}), added),
    forgetLostSession: () =>
      write(
        { sdkSessionId: undefined, resumeAtMessageUuid: undefined },
        "⚠️ 清除失效 sdkSessionId 失败！下次打开此会话可能仍触发 session-not-found 恢复:",
      ),
    finalPatch: () =>
      bindings ? { piEntryBindings: { ...sessions.getSession(id)?.piEntryBindings, ...bindings } } : {},
  };
}
