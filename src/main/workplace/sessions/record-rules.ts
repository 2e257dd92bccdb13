import { stricterPermissionMode, type PermissionMode } from "@riziro/shared/permissions";
import { canSwitchAgentRuntime, normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { SessionPatch, StoredAgentSession } from "./interface";

export function patchedRecord(session: StoredAgentSession, patch: SessionPatch, updatedAt: number): StoredAgentSession {
  const { archivedAt, ...merged } = { ...session, ...patch } as StoredAgentSession;
  // That a run was stopped is no sign of life; every other change fetches a session from the archive.
  const isRevived = !("archived" in patch) && Object.keys(patch).some((field) => field !== "stoppedByUser");
  const isArchived = merged.archived && !(session.archived && isRevived);
  return {
    ...merged,
    id: session.id,
    revision: (session.revision ?? 0) + 1,
    updatedAt,
    agentRuntime: normalizeAgentRuntime(patch.agentRuntime ?? session.agentRuntime),
    agentRuntimeLocked:
      !canSwitchAgentRuntime(session) ||
      patch.agentRuntimeLocked === true ||
      !canSwitchAgentRuntime({ ...merged, agentRuntimeLocked: false }),
    ...(session.archived && isRevived && { archived: false }),
    ...(isArchived && { archivedAt: archivedAt ?? Date.now() }),
  };
}

/** Without all that a runtime remembers of it: the next turn begins anew, and is told the history. */
export function withoutRuntime(session: StoredAgentSession): StoredAgentSession {
  const kept = { ...session, agentRuntimeLocked: !canSwitchAgentRuntime(session) };
  for (const field of RUNTIME_FIELDS) delete kept[field];
  return kept;
}

const RUNTIME_FIELDS = [
  "sdkSessionId",
  "piSessionFile",
  "piEntryBindings",
  "piFileCheckpoints",
  "forkSourceSdkSessionId",
  "forkSourceDir",
  "resumeAtMessageUuid",
  "pendingRewindNotice",
] as const;

/** The strictest mode on the way up to the session that nobody delegated. A broken chain allows only reading. */
export function permissionCapOf(
  session: StoredAgentSession,
  find: (id: string) => StoredAgentSession | undefined,
  modeOf: (session: StoredAgentSession) => PermissionMode,
): PermissionMode | undefined {
  const seen = new Set([session.id]);
  let cap: PermissionMode | undefined;
  for (let child = session; child.sourceDelegationId;) {
    const parentId = child.parentSessionId ?? child.sourceSessionId;
    const parent = parentId ? find(parentId) : undefined;
    if (!parent || seen.has(parent.id)) return "plan";
    seen.add(parent.id);
    cap = stricterPermissionMode(cap, modeOf(parent));
    child = parent;
  }
  return cap;
}

/** The open sessions that are due for the archive. Each workspace keeps its newest, however old they are. */
export function idleSessions(
  open: readonly StoredAgentSession[],
  { days, keep, now }: { days: number; keep: number; now: number },
): StoredAgentSession[] {
  if (!Number.isFinite(days) || days <= 0) return [];
  const isTopLevel = (session: StoredAgentSession) => !session.parentSessionId && !session.explorationParentSessionId;
  const used = open.filter(({ draft }) => !draft);
  const newestFirst = used.filter(isTopLevel).sort((a, b) => b.updatedAt - a.updatedAt || b.createdAt - a.createdAt);
  const count = Number.isFinite(keep) ? Math.max(0, Math.floor(keep)) : 0;
  const byWorkspace = Map.groupBy(newestFirst, ({ workspaceId }) => workspaceId ?? "");
  const kept = new Set([...byWorkspace.values()].flatMap((sessions) => sessions.slice(0, count)));
  return used.filter(
    (session) =>
      session.updatedAt < now - days * 86_400_000 &&
      !kept.has(session) &&
      !(session.pinned && isTopLevel(session)) &&
      // Nobody has seen its result yet. An automation's results stand in its history, and nobody opens all of them.
      (!session.completedButUnconfirmed || (session.sourceAutomationId && !session.automationGraduated)),
  );
}
