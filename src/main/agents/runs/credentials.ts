import type { RunCredentials } from "@riziro/agent-core/contract";
import { describeFailure } from "@riziro/agent-core/errors";
import { HttpFailure } from "@riziro/desktop/network";
import { KeychainWaiting } from "@riziro/storage/secrets";
import { messageOf } from "@riziro/shared";
import type { AgentErrorCode } from "@riziro/shared/failures";
import { resolveProviderProtocol } from "@riziro/shared/protocols";
import { resolveAgentEndpoint, subscriptionOf } from "@riziro/shared/providers";
import { onlyProtocolOf, type AgentRuntime } from "@riziro/shared/sessions";
import type { RunChannel, RunChannels } from "./ports";
import { AgentRuntimeError } from "./turn/failure";

const OF_ACCOUNT: readonly AgentErrorCode[] = ["account_signed_out", "insufficient_credits"];

/** What a runtime needs to reach the channel's models with the channel's own key or login. */
export async function resolveChannelRunCredentials(
  { keyOf, routeOf, subscriptionCredentials, proxyAddress }: RunChannels,
  channel: RunChannel,
  runtime: AgentRuntime,
): Promise<RunCredentials> {
  const { provider, apiProtocol } = channel;
  const subscription = subscriptionOf(channel);
  let access: Omit<RunCredentials, "currentProxy">;
  try {
    const route = routeOf(channel.id, "root");
    access = route?.apiKey
      ? { provider, baseUrl: "", apiKey: "", apiProtocol, forceBearerAuth: true, ...route }
      : subscription
        ? await subscriptionCredentials(channel.id, subscription)
        : { provider, baseUrl: runEndpointOf(channel, runtime), apiKey: keyOf(channel.id), apiProtocol, ...route };
  } catch (error) {
    const failure = describeFailure(messageOf(error));
    if (OF_ACCOUNT.includes(failure.code)) throw new AgentRuntimeError(failure);
    // The login could not be renewed, and that is not for the person to mend.
    if (error instanceof HttpFailure) {
      throw new AgentRuntimeError({ ...describeFailure("Connection error."), message: error.message });
    }
    const isWaiting = error instanceof KeychainWaiting;
    throw new AgentRuntimeError({
      code: "api_key_decrypt_failed",
      title: subscription ? "无法使用订阅登录" : isWaiting ? "暂时无法读取 API Key" : "无法读取 API Key",
      message: isWaiting || subscription ? messageOf(error) : `请在设置中为渠道「${channel.name}」重新填写 API Key`,
      actions: isWaiting ? [] : [{ key: "s", label: "设置", action: "settings" }],
      canRetry: false,
    });
  }
  return { ...access, currentProxy: proxyAddress };
}

/** A channel may have an address of its own for Anthropic's protocol. */
function runEndpointOf({ provider, baseUrl, agentBaseUrl, apiProtocol }: RunChannel, runtime: AgentRuntime): string {
  const protocol = onlyProtocolOf(runtime) ?? resolveProviderProtocol(provider, baseUrl, apiProtocol);
  return (protocol === "anthropic-messages" && resolveAgentEndpoint(provider, baseUrl, agentBaseUrl)) || baseUrl;
}
