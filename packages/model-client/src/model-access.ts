import type { ChannelApiProtocol } from "@riziro/shared/providers";
import { chooseProtocol, type ChosenProtocol, type ModelAccess } from "./protocols";

/** A channel as the client needs it. */
export interface ModelChannel {
  readonly id: string;
  readonly name: string;
  readonly provider: string;
  readonly baseUrl: string;
  readonly enabled: boolean;
  readonly apiProtocol?: ChannelApiProtocol | undefined;
  readonly credentialMode?: string | undefined;
  readonly models: readonly { readonly id: string; readonly enabled: boolean }[];
}

export interface ChannelPorts {
  findChannel(id: string): ModelChannel | undefined;
  /** The key in clear. */
  keyOf(channelId: string): string;
}

export type OpenedModel = ModelAccess & ChosenProtocol;

/** How the host itself reaches a model, for replies and titles. Throws a sentence for the user when it cannot. */
export function openModel({ findChannel, keyOf }: ChannelPorts, channelId: string, modelId: string): OpenedModel {
  const channel = findChannel(channelId);
  if (!channel) throw new Error("所选渠道已不存在，请重新选择模型");
  if (!channel.enabled) throw new Error(`渠道「${channel.name}」已停用，请在设置中启用它或选择其他模型`);
  if (!channel.models.some(({ id, enabled }) => id === modelId && enabled)) {
    throw new Error(`渠道「${channel.name}」没有启用模型 ${modelId}，请重新选择模型`);
  }
  const { provider, baseUrl, apiProtocol, credentialMode } = channel;
  if (provider === "xai" && credentialMode === "oauth") {
    throw new Error("xAI 订阅登录的渠道不支持 Chat 模式，请使用 API Key 渠道");
  }
  return { ...chooseProtocol(provider, baseUrl, apiProtocol), baseUrl, apiKey: keyOf(channelId), modelId };
}
