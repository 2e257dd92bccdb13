import { request } from "./row";
import type { SDKMessagePage, SDKMessagePageRequest, SDKMessagePayload } from "./types/agent-message";
import type { ContextUsageReading } from "./types/agent-run";
import type {
  AgentFileChange,
  AgentForkRequest,
  AgentHandoff,
  AgentNavigationEntry,
  AgentSessionRecord,
  AgentSessionReferenceHit,
  AgentSessionReferenceQuery,
  AgentSessionSearchHit,
  FileWriter,
} from "./types/agent-session";
import type {
  EarlierFileRequest,
  RewindExecuteRequest,
  RewindPlan,
  RewindRecoverySummary,
  RewindRefineRequest,
  RewindRequest,
  RewindResult,
  RewindUndoRequest,
  RewindUndoResult,
} from "./types/rewind";

/** Agent sessions: their records, stored messages and search, and the way back to an earlier state. */
export const agentSessionMessages = {
  "agent:list-sessions": request<[includeArchived?: boolean], AgentSessionRecord[]>()
    .servedByCore("session", undefined, { answers: "session" })
    .as("listAgentSessions"),
  "agent:get-session-meta": request<[id: string], AgentSessionRecord | null>()
    .servedByCore("session", undefined, { answers: "session" })
    .as("getAgentSessionMeta"),
  "agent:create-session": request<
    [
      title?: string,
      channelId?: string,
      workspaceId?: string,
      modelId?: string,
      presetId?: string,
      reuseWorkspaceSession?: boolean,
    ],
    AgentSessionRecord
  >()
    .servedByCore("session-creation", undefined, { answers: "session" })
    .as("createAgentSession"),
  /** Answers null when the person has stopped the agent that wrote the document. */
  "agent:create-handoff-session": request<[input: { sessionId: string }], AgentHandoff | null>()
    .servedByCore("domain", "createHandoffSession")
    .sending((sessionId: string) => [{ sessionId }])
    .as("createAgentHandoffSession"),
  "agent:create-successor-session": request<[sessionId: string], AgentSessionRecord>()
    .servedByCore("session", undefined, { answers: "session" })
    .as("createSuccessorAgentSession"),
  /** Where the person has begun to write in the draft, that becomes a session like others, and there is a new draft. */
  "agent:ensure-project-draft-session": request<
    [workspaceId: string, channelId?: string, modelId?: string, writtenId?: string],
    AgentSessionRecord
  >()
    .servedByCore("session-creation", undefined, { answers: "session" })
    .as("ensureProjectDraftAgentSession"),
  "agent:update-title": request<[id: string, title: string], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session", about: "session" })
    .as("updateAgentSessionTitle"),
  "agent:regenerate-title": request<[id: string, channelId?: string, modelId?: string], AgentSessionRecord>()
    .servedByCore("session", undefined, { answers: "session" })
    .as("regenerateAgentSessionTitle"),
  "agent:update-session-model": request<[id: string, channelId: string, modelId: string], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("composer.agent.updateModel"),
  "agent:delete-session": request<[id: string], { requestId: string } | null>()
    .servedByCore("session")
    .scopedAt("deleteAgentSession", 1),
  "agent:toggle-pin": request<[id: string], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("togglePinAgentSession"),
  "agent:toggle-archive": request<[id: string], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("toggleArchiveAgentSession"),
  "agent:confirm-working-done": request<[id: string], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("clearAgentCompletionState"),
  "agent:set-completion-state": request<[id: string], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("setAgentCompletionState"),
  "agent:move-session-to-workspace": request<
    [input: { sessionId: string; targetWorkspaceId: string }],
    AgentSessionRecord
  >()
    .servedByCore("domain", "moveManagedSession", { answers: "session" })
    .as("moveAgentSessionToWorkspace"),
  /** `isCleared`: the person had cleared the beginning, which stays behind. A Core says nothing about that. */
  "agent:migrate-chat-to-agent": request<
    [conversationId: string, agentSessionId: string],
    { isCleared: boolean } | undefined
  >()
    .servedByCore("domain", "migrateChatToSession")
    .as("migrateChatToAgent"),
  "agent:fork-session": request<[input: AgentForkRequest], AgentSessionRecord>()
    .servedByCore("session", undefined, { answers: "session" })
    .as("forkAgentSession"),

  "agent:get-sdk-messages": request<[id: string, opts: SDKMessagePageRequest], SDKMessagePage>()
    .servedByCore("history")
    .as("getAgentSessionSDKMessages"),
  /** Answers the file that the person chose for it, or null. */
  "agent:export-markdown": request<[id: string], string | null>()
    .servedByCore("session")
    .as("exportAgentSessionAsMarkdown"),
  "agent:resolve-message-payload": request<
    [id: string, input: { messageUuid: string; expectedRevision: string }],
    SDKMessagePayload
  >()
    .servedByCore("history")
    .as("resolveAgentSessionMessagePayload"),
  "agent:get-context-usage-snapshot": request<[id: string], ContextUsageReading | null>()
    .servedByCore("session")
    .as("getAgentContextUsageSnapshot"),
  "agent:get-navigation-index": request<[id: string], AgentNavigationEntry[]>()
    .servedByCore("domain", "sessionNavigation")
    .as("getAgentNavigationIndex"),
  "agent:search-messages": request<[query: string], AgentSessionSearchHit[]>()
    .servedByCore("domain", "sessionMessageSearch")
    .as("searchAgentSessionMessages"),
  "agent:search-session-references": request<[input: AgentSessionReferenceQuery], AgentSessionReferenceHit[]>()
    .servedByCore("domain", "sessionReferenceSearch")
    .as("searchAgentSessionReferences"),
  "agent:get-turn-suggestion": request<[sessionId: string], string | null>()
    .servedByCore("session")
    .as("getTurnSuggestion"),
  "agent:clear-turn-suggestion": request<[sessionId: string], void>().servedByCore("session").as("clearTurnSuggestion"),

  /** Over all of its turns; null when nobody has watched them, since there is no git. */
  "agent:get-file-changes": request<[sessionId: string], AgentFileChange[] | null>()
    .servedByCore("session")
    .as("getAgentFileChanges"),
  /** The sessions whose agents have made what in the file is not committed. */
  "agent:get-file-writers": request<[sessionId: string, path: string], FileWriter[]>().as("getFileWriters"),
  /** The path of a copy, for looking at it and for saving it. */
  "agent:get-earlier-file": request<[wanted: EarlierFileRequest], string>()
    .servedByCore("session")
    .as("getEarlierFile"),
  "agent:rewind-prepare": request<[input: RewindRequest], { plan: RewindPlan }>()
    .servedByCore("session")
    .scopedAt("prepareRewind", 1),
  "agent:rewind-refine": request<[input: RewindRefineRequest], { plan: RewindPlan }>()
    .servedByCore("session")
    .scopedAt("refineRewind", 1),
  "agent:rewind-execute": request<[input: RewindExecuteRequest], RewindResult>()
    .servedByCore("session")
    .scopedAt("executeRewind", 1),
  "agent:rewind-undo": request<[input: RewindUndoRequest], RewindUndoResult>()
    .servedByCore("session")
    .scopedAt("undoRewind", 1),
  "agent:rewind-recoveries": request<[sessionId: string], RewindRecoverySummary[]>()
    .servedByCore("session")
    .scopedAt("listRewindRecoveries", 1),
};
