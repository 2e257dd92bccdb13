import type { HttpClient } from "@riziro/desktop/network";
import type { ChannelApiProtocol } from "@riziro/shared/protocols";
import { describeProvider } from "@riziro/shared/providers";
import { chooseProtocol, type ChosenProtocol, type ModelAccess, type ProtocolAdapter } from "./protocols";
import { serviceLine } from "./service-line";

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

/** The way to models that leads through somebody else, who knows the key. */
export interface ModelRoute {
  /** Address and key in the place of the channel's own, where they are given. */
  baseUrl?: string;
  apiKey?: string;
  through(http: HttpClient): HttpClient;
}

export interface ChannelPorts {
  findChannel(id: string): ModelChannel | undefined;
  /** The key in clear. */
  keyOf(channelId: string): string;
  /** Undefined for a channel whose own key opens it. Throws a sentence for the user when the way is closed. */
  routeOf(channelId: string, path: ProtocolAdapter["accountPath"]): ModelRoute | undefined;
}

export type OpenedModel = ModelAccess & ChosenProtocol & { route?: ModelRoute | undefined };

/** What carries the requests to this model. */
export const clientFor = ({ route }: OpenedModel, http: HttpClient): HttpClient =>
  serviceLine(route?.through(http) ?? http);

/** How the host itself reaches a model, for replies and titles. Throws a sentence for the user when it cannot. */
export function openModel(
  { findChannel, keyOf, routeOf }: ChannelPorts,
  channelId: string,
  modelId: string,
): OpenedModel {
  const channel = findChannel(channelId);
  if (!channel) throw new Error("所选渠道已不存在，请重新选择模型");
  if (!channel.enabled) throw new Error(`渠道「${channel.name}」已停用，请在设置中启用它或选择其他模型`);
  if (!channel.models.some(({ id, enabled }) => id === modelId && enabled)) {
    throw new Error(`渠道「${channel.name}」没有启用模型 ${modelId}，请重新选择模型`);
  }
  const { provider, baseUrl, apiProtocol, credentialMode } = channel;
  const { login, shortName } = describeProvider(provider) ?? {};
  if (login === "chosen" && credentialMode === "oauth") {
    throw new Error(`${shortName} 订阅登录的渠道不支持 Chat 模式，请使用 API Key 渠道`);
  }
  const protocol = chooseProtocol(provider, baseUrl, apiProtocol);
  const route = routeOf(channelId, protocol.adapter.accountPath);
  return { ...protocol, baseUrl, apiKey: route?.apiKey ?? keyOf(channelId), modelId, route };
}
