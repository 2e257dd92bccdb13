/** What is settled about a turn before it may own its session. Nothing is stored or told here. */
import { randomUUID } from "node:crypto";
import type { AgentPresetPolicy } from "@riziro/shared/presets";
import { normalizeAgentRuntime, type AgentRuntime } from "@riziro/shared/sessions";
import { decidePptCapability } from "@riziro/shared/decks";
import type { SessionFolders, StoredAgentSession } from "../../../workplace/sessions";
import type { ModelChoice, RunChannel, RunsPorts } from "../ports";
import { writtenMessageOf, type RunRequest } from "../request/run-request";
import { buildTaskContext, type TaskContext } from "../request/task-context";
import { refusalOf, TurnRefusal } from "../request/validate-request";

export interface RunContext {
  request: RunRequest & { uuid: string; modelId: string; startedAt: number };
  context: TaskContext;
  session: StoredAgentSession;
  runtime: AgentRuntime;
  channel: RunChannel;
  /** What the session goes on with, whatever this turn asks. */
  chosen: ModelChoice;
  /** Frozen for the turn: a change of the preset holds from the next one on. */
  policy: AgentPresetPolicy;
  folders: SessionFolders;
}

/** What the request leaves open is taken from the session. */
export function resolveRunContext({ sessions, channels, presets }: RunsPorts, given: RunRequest): RunContext {
  if (sessions.isBeingDeleted(given.sessionId)) {
    throw new TurnRefusal("AGENT_SESSION_DELETING", "会话正在删除，无法发送消息");
  }
  const found = sessions.getSession(given.sessionId);
  const channelId = given.channelId ?? found?.channelId ?? undefined;
  const channel = channelId ? channels.findChannel(channelId) : undefined;
  const usualModel = found?.channelId === channelId ? found?.modelId : undefined;
  const request = {
    ...given,
    channelId,
    modelId: given.modelId ?? usualModel ?? channel?.models.find(({ enabled }) => enabled)?.id ?? "",
    workspaceId: given.workspaceId ?? found?.workspaceId ?? undefined,
    uuid: given.uuid ?? randomUUID(),
    startedAt: given.startedAt ?? Date.now(),
  };
  const workspaceExists = !found?.workspaceId || sessions.getWorkspace(found.workspaceId) !== undefined;
  const refusal = refusalOf(request, found, workspaceExists, channel);
  if (refusal) throw refusal;

  const session = found!;
  const runtime = normalizeAgentRuntime(session.agentRuntime);
  const active = session.pptCapabilityActive === true;
  const userMessage = writtenMessageOf(request);
  const policy = presets.policyOf(session, {
    pptCapabilityActive: decidePptCapability({ userMessage, active, hasActiveDeckProject: active }).active,
    permissionModeOverride: request.permissionModeOverride,
  });
  const folders = sessions.prepareFolders(session.id);
  const chosen = { channelId: channel!.id, modelId: request.modelId };
  return { request, context: buildTaskContext(request), session, runtime, channel: channel!, chosen, policy, folders };
}

/** For a turn that begins: another model may be asked than the session's own. */
export function withRoutedModel({ channels, routeModel }: RunsPorts, resolved: RunContext): RunContext {
  const { session, runtime, chosen, request } = resolved;
  const { channelId, modelId } = routeModel(session.id, chosen, runtime);
  const channel = channelId === chosen.channelId ? resolved.channel : channels.findChannel(channelId);
  const routed = { ...request, channelId, modelId };
  return channel && !refusalOf(routed, session, true, channel) ? { ...resolved, channel, request: routed } : resolved;
}
