import type { CoreResourceScope } from "../core-target/scope";
import { push, request } from "./row";

export const agentSessionMessages = {
  "agent:list-sessions": request<[includeArchived?: boolean]>().as("listAgentSessions"),
  "agent:get-session-meta": request<[id: string]>().as("getAgentSessionMeta"),
  "agent:create-session":
    request<
      [
        title?: string,
        channelId?: string,
        workspaceId?: string,
        modelId?: string,
        presetId?: string,
        reuseWorkspaceSession?: boolean,
      ]
    >().as("createAgentSession"),
  "agent:create-handoff-session": request<[input: { sessionId: string }]>()
    .sending((sessionId: string) => [{ sessionId }])
    .scoped("createAgentHandoffSession"),
  "agent:ensure-project-draft-session": request<[workspaceId: string, channelId?: string, modelId?: string]>().as(
    "ensureProjectDraftAgentSession",
  ),
  "agent:generate-title": request<[input: unknown]>().as("generateAgentTitle"),
  "agent:update-title": request<[id: string, title: string]>().as("updateAgentSessionTitle"),
  "agent:regenerate-title":
    request<[id: string, channelId?: string, modelId?: string]>().as("regenerateAgentSessionTitle"),
  "agent:update-session-model": request<[id: string, channelId: string, modelId: string]>()
    .as("updateAgentSessionModel")
    .as("composer.agent.updateModel"),
  "agent:delete-session": request<[id: string, scope?: CoreResourceScope | null]>().as("deleteAgentSession"),
  "agent:toggle-pin": request<[id: string]>().as("togglePinAgentSession"),
  "agent:toggle-archive": request<[id: string]>().as("toggleArchiveAgentSession"),
  "agent:get-archived-counts": request().scoped("getArchivedCounts"),
  "agent:confirm-working-done": request<[id: string]>().as("clearAgentCompletionState"),
  "agent:set-completion-state": request<[id: string]>().as("setAgentCompletionState"),
  "agent:update-interruption-state": request<[input: unknown]>().as("updateAgentInterruptionState"),
  "agent:move-session-to-workspace": request<[input: unknown]>().scoped("moveAgentSessionToWorkspace"),
  "agent:migrate-chat-to-agent":
    request<[conversationId: string, agentSessionId: string]>().scoped("migrateChatToAgent"),
  "agent:fork-session": request<[input: unknown]>().as("forkAgentSession"),
  "agent:has-pi-fork-entry": request<[id: string, messageId: string]>().as("hasAgentSessionPiForkEntry"),
  "agent:find-orphan-sessions": request().as("findOrphanSessions"),
  "agent:title-updated": push<[payload: unknown]>().as("onAgentTitleUpdated"),
  "agent:session-updated": push<[payload: unknown]>().as("onAgentSessionUpdated"),

  "agent:get-sdk-messages": request<[id: string, opts?: unknown]>().scoped("getAgentSessionSDKMessages"),
  "agent:resolve-message-payload": request<[id: string, input: unknown]>().scoped("resolveAgentSessionMessagePayload"),
  "agent:get-context-usage-snapshot": request<[id: string]>().as("getAgentContextUsageSnapshot"),
  "agent:get-navigation-index": request<[id: string]>().scoped("getAgentNavigationIndex"),
  "agent:search-messages": request<[query: string]>().scoped("searchAgentSessionMessages"),
  "agent:search-session-references": request<[input: unknown]>().scoped("searchAgentSessionReferences"),
  "agent:get-turn-suggestion": request<[sessionId: string]>().as("getTurnSuggestion"),
  "agent:clear-turn-suggestion": request<[sessionId: string]>().as("clearTurnSuggestion"),

  "agent:rewind-session": request<[input: unknown]>().as("rewindSession"),
  "agent:rewind-prepare": request<[input: unknown, scope?: CoreResourceScope | null]>().as("prepareRewind"),
  "agent:rewind-refine": request<[input: unknown, scope?: CoreResourceScope | null]>().as("refineRewind"),
  "agent:rewind-execute": request<[input: unknown, scope?: CoreResourceScope | null]>().as("executeRewind"),
  "agent:rewind-undo": request<[input: unknown, scope?: CoreResourceScope | null]>().as("undoRewind"),
  "agent:rewind-recoveries":
    request<[sessionId: string, scope?: CoreResourceScope | null]>().as("listRewindRecoveries"),
  "agent:rewind-submit": request<[input: unknown, scope?: CoreResourceScope | null]>().as("submitAfterRewind"),

  "agent:set-quoteable-selection": request<[enabled: boolean]>().as("setQuoteableSelection"),
  "agent:quote-selection-request": push().as("onAgentQuoteSelection"),
};
