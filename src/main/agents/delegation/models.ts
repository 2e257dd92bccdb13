/*
 * Looks up a channel's usable models for a runtime and checks a wanted model against them;
 * whatever does not fit is thrown, headed by the place's purpose, so callers get no half-valid
 * result.
 */
import { usableModels } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { DelegationPorts } from "./ports";

interface ModelPlace {
  channelId: string | undefined;
  runtime: AgentRuntime;
  /** Heads what is said when it cannot be used. */
  purpose: string;
}

export function modelsOf(findChannel: DelegationPorts["findChannel"], { channelId, runtime, purpose }: ModelPlace) {
  if (!channelId) throw new Error(`${purpose}需要可用的 channelId`);
  const channel = findChannel(channelId);
  const models = usableModels(channel, runtime);
  // An empty list still passes here; it fails only when checkedModel looks for its model.
  if (!channel || !models) {
    throw new Error(`${purpose}引用的渠道不存在、未启用或未开放 Agent: ${channelId}`);
  }
  return { channelId, channelName: channel.name, provider: channel.provider, models };
}

export function checkedModel(
  findChannel: DelegationPorts["findChannel"],
  modelId: string,
  place: ModelPlace,
): { channelId: string; modelId: string } {
  const wanted = modelId.trim();
  if (!wanted) throw new Error(`${place.purpose}模型 ID 不能为空`);
  const { channelId, models } = modelsOf(findChannel, place);
  // Ids must match exactly once the blanks around them are gone: " m1 " finds "m1", "M1" does not.
  if (!models.some(({ id }) => id === wanted)) {
    throw new Error(`${place.purpose}模型不属于当前渠道或未启用: ${wanted}`);
  }
  return { channelId, modelId: wanted };
}
