import type { CoreResourceScope } from "../core-target/scope";
import { push, request } from "./row";

export const agentRunMessages = {
  "agent:send-message": request<[input: unknown]>().as("sendAgentMessage"),
  "agent:stop": request<[sessionId: string, runId?: string, scope?: CoreResourceScope | null]>().as("stopAgent"),
  "agent:restore-active-streams": request<[sessionIds?: readonly string[]]>()
    .sending((sessionIds?: readonly string[]) => (sessionIds ? [[...sessionIds]] : []))
    .scoped("restoreActiveAgentStreams"),
  "agent:get-session-activity": request<[sessionId: string]>().as("getAgentSessionActivity"),
  "agent:get-pending-requests": request().as("getPendingRequests"),
  "agent:stream:event": push<[payload: unknown]>().as("onAgentStreamEvent"),
  "agent:stream:complete": push<[payload: unknown]>().as("onAgentStreamComplete"),
  "agent:stream:error": push<[payload: unknown]>().as("onAgentStreamError"),
  "agent:session-activity-invalidated": push<[payload: unknown]>().as("onAgentSessionActivityInvalidated"),
  "agent:session-released": push<[payload: unknown]>().as("onAgentSessionReleased"),

  "agent:queue-message": request<[input: unknown]>().as("queueAgentMessage"),
  "agent:cancel-queued-message": request<unknown[]>(),
  "agent:promote-queued-message": request<unknown[]>(),
  "agent:queued-message-status": push<[payload: unknown]>(),

  "agent:permission:respond": request<[response: unknown]>().as("respondPermission"),
  "agent:ask-user:respond": request<[response: unknown]>().as("respondAskUser"),
  "agent:exit-plan-mode:respond": request<[response: unknown]>().as("respondExitPlanMode"),
  "agent:update-session-permission-mode": request<[sessionId: string, mode: unknown, expectedRevision?: number]>()
    .as("composer.agent.updatePermissionMode")
    .as("updateSessionPermissionMode"),
  "agent:update-session-codex-fast-mode":
    request<[sessionId: string, enabled: boolean]>().as("updateSessionCodexFastMode"),
  "agent:update-session-openai-thinking": request<[sessionId: string, level: unknown]>()
    .as("composer.agent.updateOpenAIThinkingLevel")
    .as("updateSessionOpenAIThinkingLevel"),
  "agent:update-session-agent-effort": request<[sessionId: string, effort: unknown]>()
    .as("composer.agent.updateEffort")
    .as("updateSessionAgentEffort"),
  "agent:update-session-agent-runtime": request<[sessionId: string, runtime: unknown]>()
    .as("composer.agent.updateRuntime")
    .as("updateSessionAgentRuntime"),
  "agent:get-pi-reasoning-capability": request<[provider: string, modelId: string, baseUrl?: string]>()
    .as("composer.agent.getReasoningCapability")
    .as("getPiReasoningCapability"),

  "agent:get-runtime-capabilities": request<[runtime: unknown]>().as("getAgentRuntimeCapabilities"),
  "agent:get-task-output": request<[input: unknown]>().as("getTaskOutput"),
  "agent:stop-task": request<[input: unknown]>().as("stopTask"),
  "agent:list-session-processes": request<[input: unknown]>().as("listSessionProcesses"),
  "agent:get-session-process-count": request<[sessionId: string]>().as("getSessionProcessCount"),
  "agent:kill-process": request<[input: unknown]>().as("killProcess"),
  "agent:get-pi-harness-snapshot": request<unknown[]>(),
  "agent:continue-pi-harness-candidate": request<unknown[]>(),
  "agent:runtime-processes-changed": push<[payload: unknown]>().as("onRuntimeProcessesChanged"),
};
