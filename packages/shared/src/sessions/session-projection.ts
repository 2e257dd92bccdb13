import type { EveryField } from "../fields";
import { DEFAULT_PERMISSION_MODE } from "../permissions";
import type { PresetReference } from "../presets";
import { normalizeAgentRuntime } from "./agent-runtimes";
import { canSwitchAgentRuntime } from "./runtime-choice";
import type { AgentSessionRecord, AgentSessionRuntimeState } from "./session-record";

/**
 * The session as windows and Cores get it: every field is there, in this order, and nothing of what the engines keep.
 */
export function normalizeAgentSessionRecord(session: AgentSessionRecord & AgentSessionRuntimeState) {
  return {
    schemaVersion: 1 as const,
    id: session.id,
    revision: Math.max(0, session.revision ?? 0),
    title: session.title,
    createdAt: session.createdAt,
    updatedAt: session.updatedAt,
    channelId: session.channelId ?? null,
    modelId: session.modelId ?? null,
    agentRuntime: normalizeAgentRuntime(session.agentRuntime),
    agentRuntimeLocked: !canSwitchAgentRuntime(session),
    permissionMode: session.permissionMode ?? DEFAULT_PERMISSION_MODE,
    ...(session.permissionModeSource && { permissionModeSource: session.permissionModeSource }),
    presetId: session.presetId ?? null,
    presetReference: session.presetReference ? copyReference(session.presetReference) : null,
    openAIThinkingLevel: session.openAIThinkingLevel ?? null,
    codexFastMode: session.codexFastMode ?? false,
    agentEffort: session.agentEffort ?? null,
    attachedDirectories: session.attachedDirectories ?? [],
    attachedFiles: session.attachedFiles ?? [],
    workspaceId: session.workspaceId ?? null,
    // Sessions that belong to another one stand beneath it, not among the pinned.
    pinned: Boolean(session.pinned && !session.parentSessionId && !session.explorationParentSessionId),
    archived: session.archived ?? false,
    ...(session.emptiedAt !== undefined && { emptiedAt: session.emptiedAt }),
    draft: session.draft ?? false,
    parentSessionId: session.parentSessionId ?? null,
    rootSessionId: session.rootSessionId ?? null,
    sourceDelegationId: session.sourceDelegationId ?? null,
    explorationParentSessionId: session.explorationParentSessionId ?? null,
    explorationSourceMessageId: session.explorationSourceMessageId ?? null,
    explorationSourceLabel: session.explorationSourceLabel ?? null,
    delegationRole: session.delegationRole ?? null,
    delegationStatus: session.delegationStatus ?? null,
    delegationDepth: session.delegationDepth ?? null,
    sourceAutomationId: session.sourceAutomationId ?? null,
    sourceSessionId: session.sourceSessionId ?? null,
    sourceRunId: session.sourceRunId ?? null,
    delegationRelation: session.delegationRelation ?? null,
    delegationPlacement: session.delegationPlacement ?? null,
    automationGraduated: session.automationGraduated ?? false,
    completedButUnconfirmed: session.completedButUnconfirmed ?? false,
    stoppedByUser: session.stoppedByUser ?? false,
    lastInterruptReason: session.lastInterruptReason ?? null,
    lastInterruptLabel: session.lastInterruptLabel ?? null,
    lastInterruptAt: session.lastInterruptAt ?? null,
  } satisfies EveryField<
    AgentSessionRecord,
    "archivedAt" | "emptiedAt" | "permissionModeSource" | "pptCapabilityActive"
  > &
    Record<string, unknown>;
}

function copyReference({ presetId, presetScope, workspaceSlug, presetVersion }: PresetReference): PresetReference {
  return { presetId, presetScope, ...(workspaceSlug && { workspaceSlug }), ...(presetVersion && { presetVersion }) };
}
