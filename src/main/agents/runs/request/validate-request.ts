/*
 * Decides whether a turn may be asked for, from records that the caller has already looked up. The
 * checks go from session to workspace, channel and model, and the first that fails is returned,
 * not thrown; undefined means that nothing stands in the way. Later checks rely on the earlier
 * ones having passed.
 */
import { channelSupportsAgentRuntime, runtimesOfProvider } from "@riziro/shared/providers";
import { normalizeAgentRuntime, type AgentSessionRecord } from "@riziro/shared/sessions";
import type { RunChannel } from "../ports";
import type { RunRequest } from "./run-request";

export class TurnRefusal extends Error {
  constructor(
    readonly code: string,
    readonly reason: string,
  ) {
    super(`${code}: ${reason}`);
  }
}

/** Why no turn can be asked of this session, on this channel. */
export function refusalOf(
  { sessionId, workspaceId, agentRuntime, channelId, modelId }: RunRequest,
  session: AgentSessionRecord | undefined,
  workspaceExists: boolean,
  channel: RunChannel | undefined,
): TurnRefusal | undefined {
  const refuse = (code: string, reason: string) => new TurnRefusal(code, reason);
  if (!session) return refuse("AGENT_SESSION_NOT_FOUND", `Agent 会话不存在: ${sessionId}`);
  // A null workspace in the session counts as none and matches a request that names none. A
  // request that leaves out the session's workspace is refused.
  if (workspaceId !== (session.workspaceId ?? undefined)) {
    return refuse("AGENT_SESSION_WORKSPACE_MISMATCH", "Agent 会话与工作区归属不匹配");
  }
  const runtime = normalizeAgentRuntime(session.agentRuntime);
  // A request may leave the runtime out; the channel is checked against the session's own either
  // way.
  if (agentRuntime && agentRuntime !== runtime) {
    return refuse("AGENT_SESSION_RUNTIME_MISMATCH", "请求内核与会话绑定不一致，请使用对应内核的新会话");
  }
  if (!workspaceExists) {
    const advice = `会话所属工作区已不存在（workspaceId=${workspaceId}），已拒绝执行；请重新选择项目或新建会话`;
    return refuse("AGENT_WORKSPACE_NOT_FOUND", advice);
  }
  if (!channel) return refuse("AGENT_CHANNEL_NOT_FOUND", `Agent 渠道不存在: ${channelId ?? ""}`);
  if (!channel.enabled) return refuse("AGENT_CHANNEL_DISABLED", `Agent 渠道已停用: ${channelId}`);
  if (!channelSupportsAgentRuntime(channel, runtime) || !runtimesOfProvider(channel.provider).includes(runtime)) {
    return refuse("AGENT_CHANNEL_RUNTIME_DISABLED", "当前渠道未启用此 Agent 内核，请重新选择渠道");
  }
  // No default is picked: a request without a `modelId` ends as a model that is not in the
  // channel.
  const model = channel.models.find(({ id }) => id === modelId);
  if (!model) return refuse("AGENT_MODEL_NOT_IN_CHANNEL", `所选模型不属于当前 Agent 渠道: ${modelId ?? ""}`);
  if (!model.enabled) return refuse("AGENT_MODEL_DISABLED", `所选 Agent 模型已停用: ${modelId}`);
  return undefined;
}
