/**
 * How a session works from now on. The mode holds at once, a thinking level and the fast mode from the next turn on;
 * engine and effort are refused while a turn runs.
 */
import { diskReason } from "@riziro/storage/files";
import { stricterPermissionMode, type PermissionMode } from "@riziro/shared/permissions";
import { normalizeAgentSessionRecord, type AgentRuntime, type AgentSessionRecord } from "@riziro/shared/sessions";
import type { SessionPatch } from "../../../workplace/sessions";
import type { RunsPorts } from "../ports";
import { readEffort, readPermissionMode, readRuntime } from "../request/inputs";
import type { Turns } from "../turn";

export interface SessionChoices {
  /** `expectedRevision`: refused when the session has changed since. Not while it runs. */
  setPermissionMode(sessionId: string, mode: PermissionMode, expectedRevision?: number | null): AgentSessionRecord;
  setRuntime(sessionId: string, runtime: AgentRuntime): AgentSessionRecord;
  /** A session has one level, whichever control it was chosen with last. */
  setEffort(sessionId: string, level: string | null | undefined): AgentSessionRecord;
  setThinkingLevel(sessionId: string, level: string | null | undefined): AgentSessionRecord;
  setFastMode(sessionId: string, isOn: boolean): AgentSessionRecord;
}

export function createSessionChoices(
  sessions: Pick<RunsPorts["sessions"], "updateSession">,
  ownerOf: Turns["ownerOf"],
): SessionChoices {
  const change = (sessionId: string, patch: SessionPatch, expectedRevision?: number) =>
    normalizeAgentSessionRecord(sessions.updateSession(sessionId, patch, { touchUpdatedAt: false, expectedRevision }));
  function changeBetweenTurns(sessionId: string, what: string, patch: SessionPatch) {
    if (!(ownerOf(sessionId)?.isWaiting ?? true)) throw new Error(`Agent 正在运行，请在本轮结束后再切换${what}`);
    return change(sessionId, patch);
  }

  return {
    setPermissionMode(sessionId, sent, expectedRevision) {
      const permissionMode = readPermissionMode(sent);
      const owner = ownerOf(sessionId);
      // A running turn changes the record behind the page's back, and that must never keep a person from reining it in.
      const revision = owner ? undefined : (expectedRevision ?? undefined);
      try {
        const session = change(sessionId, { permissionMode, permissionModeSource: "user" }, revision);
        owner?.setPermissionMode(permissionMode);
        return session;
      } catch (cause) {
        // Nor must a disk that takes nothing. More freedom, though, is given only once it is stored.
        const reason = diskReason((cause as Error).cause ?? cause);
        const before = owner?.permissionMode();
        if (!owner || stricterPermissionMode(permissionMode, before) !== permissionMode) {
          throw (cause as Error).cause ? new Error(`${reason}，权限模式没有改变`, { cause }) : cause;
        }
        owner.setPermissionMode(permissionMode);
        throw new Error(
          `${reason}，所选模式没能保存。正在运行的这一轮已经改用它；下一轮仍按原来的模式运行，请在解决后再选一次`,
          { cause },
        );
      }
    },
    setRuntime: (id, runtime) => changeBetweenTurns(id, "内核", { agentRuntime: readRuntime(runtime) }),
    setEffort: (id, level) =>
      changeBetweenTurns(id, "推理强度", { agentEffort: readEffort(level), openAIThinkingLevel: undefined }),
    setThinkingLevel: (id, level) => change(id, { openAIThinkingLevel: readEffort(level), agentEffort: undefined }),
    setFastMode: (id, isOn) => change(id, { codexFastMode: isOn === true }),
  };
}
