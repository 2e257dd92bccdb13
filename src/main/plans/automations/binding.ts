/** Whether a session can serve an automation that is bound to it. */
import type { Automation, Channel } from "@riziro/shared/messages";
import { usableModels } from "@riziro/shared/providers";
import { DEFAULT_AGENT_RUNTIME } from "@riziro/shared/sessions";
import type { StoredAgentSession } from "../../workplace/sessions";

type Binding = Pick<Automation, "workspaceId" | "channelId" | "modelId" | "agentRuntime" | "presetId">;
type Target = Pick<StoredAgentSession, "workspaceId" | "channelId" | "modelId" | "agentRuntime" | "presetId">;
type BoundChannel = Pick<Channel, "enabled" | "provider" | "agentRuntimes"> & {
  models: readonly { id: string; enabled: boolean }[];
};

/** Undefined when it can; else the reason why not. */
export function whyNotBound(
  binding: Binding,
  session: Target | undefined,
  channel: BoundChannel | undefined,
  expectedPresetId: string | undefined,
): string | undefined {
  // A missing runtime means the default on both sides, here and for the session below, so "not
  // set" agrees with the default written out.
  const { workspaceId, channelId, modelId, agentRuntime = DEFAULT_AGENT_RUNTIME, presetId } = binding;
  if (!session) return "绑定会话不存在或不可访问";
  if (session.workspaceId !== workspaceId) return "绑定会话工作区不匹配";
  if (session.channelId !== channelId) return "绑定会话渠道不匹配";
  if ((session.agentRuntime ?? DEFAULT_AGENT_RUNTIME) !== agentRuntime) return "绑定会话 Agent runtime 不匹配";
  // A session without a preset passes as having the expected one only if the binding names none
  // either. With "p" expected, a binding without presetId fits such a session; a binding that
  // names "p" does not.
  const sessionPreset = session.presetId ?? (presetId ? undefined : expectedPresetId);
  if (expectedPresetId && sessionPreset !== expectedPresetId) return "绑定会话预设不匹配";

  const usable = usableModels(channel, agentRuntime);
  if (!usable) return "目标会话渠道未启用或不支持当前 Agent runtime";
  // Takes null and undefined too, and finds no model for them, so a session without a model is
  // refused.
  const isOffered = (id: string | null | undefined) => usable.some((model) => model.id === id);
  if (!isOffered(session.modelId)) return "目标会话模型不可用";
  // A binding without a model goes along with the session's, which has just been found usable.
  return modelId && (modelId !== session.modelId || !isOffered(modelId))
    ? "定时任务模型与目标会话模型不匹配"
    : undefined;
}
