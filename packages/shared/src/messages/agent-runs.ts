import type { AgentRuntime } from "../sessions";
import { push, request } from "./row";
import type { AnswerTo, PendingRequests, RequestIds } from "./types/agent-request";
import type {
  AgentJoinRequest,
  AgentSendRequest,
  AgentStreamEnvelope,
  KillProcessRequest,
  ReasoningCapability,
  RestoredStream,
  SessionProcess,
  TaskOutput,
  TaskOutputRequest,
} from "./types/agent-run";
import type { AgentSessionRecord, PermissionMode } from "./types/agent-session";
import type { HarnessTaskView } from "./types/task-graph";

/** Turns of agents: sending, stopping, what streams back, the questions a run asks, and its processes. */
export const agentRunMessages = {
  "agent:send-message": request<[input: AgentSendRequest], void>()
    .servedByCore("session-submission")
    .as("sendAgentMessage"),
  "agent:stop": request<[sessionId: string, runId?: string], string>().servedByCore("session").scopedAt("stopAgent", 2),
  "agent:restore-active-streams": request<[sessionIds?: readonly string[]], RestoredStream[]>()
    .servedByCore("domain", "core_snapshot")
    .sending((sessionIds?: readonly string[]) => (sessionIds ? [[...sessionIds]] : []))
    .as("restoreActiveAgentStreams"),
  "agent:get-session-activity": request<[sessionId: string], boolean>()
    .servedByCore("session")
    .as("getAgentSessionActivity"),
  "agent:get-pending-requests": request<[], PendingRequests>().servedByCore("session").as("getPendingRequests"),
  "agent:stream:event": push<[envelope: AgentStreamEnvelope]>().servedByCore("session").as("onAgentStreamEvent"),
  "agent:session-activity-invalidated": push<[hint: { sessionId: string }]>()
    .servedByCore("session")
    .as("onAgentSessionActivityInvalidated"),
  "agent:session-released": push<[sessionId: string]>().servedByCore("session").as("onAgentSessionReleased"),

  "agent:queue-message": request<[input: AgentJoinRequest], string>()
    .servedByCore("session-submission")
    .as("queueAgentMessage"),

  "agent:permission:respond": request<[response: RequestIds & AnswerTo["permission"]], void>()
    .servedByCore("session")
    .as("respondPermission"),
  "agent:ask-user:respond": request<[response: RequestIds & AnswerTo["question"]], void>()
    .servedByCore("session")
    .as("respondAskUser"),
  "agent:exit-plan-mode:respond": request<[response: RequestIds & AnswerTo["plan"]], void>()
    .servedByCore("session-plan")
    .as("respondExitPlanMode"),
  "agent:update-session-permission-mode": request<
    [sessionId: string, mode: PermissionMode, expectedRevision?: number],
    AgentSessionRecord
  >()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("composer.agent.updatePermissionMode"),
  "agent:update-session-codex-fast-mode": request<[sessionId: string, enabled: boolean], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("updateSessionCodexFastMode"),
  "agent:update-session-openai-thinking": request<[sessionId: string, level: string], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("composer.agent.updateOpenAIThinkingLevel"),
  "agent:update-session-agent-effort": request<[sessionId: string, effort?: string | null], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("composer.agent.updateEffort"),
  "agent:update-session-agent-runtime": request<[sessionId: string, runtime: AgentRuntime], AgentSessionRecord>()
    .servedByCore("session-change", undefined, { answers: "session" })
    .as("composer.agent.updateRuntime"),
  "agent:get-pi-reasoning-capability": request<
    [provider: string, modelId: string, baseUrl?: string],
    ReasoningCapability | null
  >().as("composer.agent.getReasoningCapability"),

  "agent:get-task-output": request<[input: TaskOutputRequest], TaskOutput>()
    .servedByCore("session")
    .as("getTaskOutput"),
  "agent:stop-task": request<[input: { sessionId: string; taskId: string; type: string }], void>()
    .servedByCore("session")
    .as("stopTask"),
  "agent:list-session-processes": request<[input: { sessionId: string }], SessionProcess[]>()
    .servedByCore("session")
    .as("listSessionProcesses"),
  "agent:get-session-process-count": request<[sessionId: string], number>()
    .servedByCore("session")
    .as("getSessionProcessCount"),
  "agent:kill-process": request<[input: KillProcessRequest], { ok: boolean; message: string }>()
    .servedByCore("session", undefined, { about: "session" })
    .as("killProcess"),
  "agent:get-pi-harness-snapshot": request<[sessionId: string], HarnessTaskView | null>()
    .servedByCore("session")
    .as("getPiHarnessSnapshot"),
  "agent:continue-pi-harness-candidate": request<[sessionId: string, taskId: string], void>()
    .servedByCore("session")
    .as("continuePiHarnessCandidate"),
  "agent:runtime-processes-changed": push<[change: { sessionId: string }]>()
    .servedByCore("session")
    .as("onRuntimeProcessesChanged"),
};
