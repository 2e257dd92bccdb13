import type { ChannelProbeInput, ChannelTestResult } from "@riziro/shared/messages";
import { chatProtocolOf, resolveProviderProtocol } from "@riziro/shared/protocols";
import {
  describeProvider,
  isProviderId,
  normalizeAddress,
  resolveAgentEndpoint,
  servedRuntimes,
} from "@riziro/shared/providers";
import { AGENT_RUNTIMES, onlyProtocolOf, type AgentRuntime } from "@riziro/shared/sessions";
import type { ChannelFormValues } from "../form/form-values";

/** One request of a test: each engine may go another way to the provider, and so may Chat. */
interface TestRun {
  runtime: AgentRuntime | null;
  probe: Omit<ChannelProbeInput, "requestId" | "channelId">;
}

export function planTest(values: ChannelFormValues): TestRun[] {
  const { provider, baseUrl, agentBaseUrl, credentialMode, apiProtocol } = values;
  const modelId = values.models.find(({ enabled }) => enabled)?.id;
  const served = servedRuntimes({ ...values, agentRuntimes: [...values.agentRuntimes] });
  const runtimes = values.agentRuntimes.filter((runtime) => served.includes(runtime));
  const protocol = resolveProviderProtocol(provider, baseUrl, apiProtocol);
  const usesAgentEndpoint = (runtime: AgentRuntime | null) =>
    runtime !== null && (onlyProtocolOf(runtime) ?? protocol) === "anthropic-messages";
  const asksChat =
    runtimes.length === 0 || (runtimes.some((runtime) => !onlyProtocolOf(runtime)) && !sharesWay(values));
  return [...runtimes, ...(asksChat ? [null] : [])].map((runtime) => ({
    runtime,
    probe: {
      provider,
      baseUrl: baseUrl.trim(),
      apiKey: values.apiKey.trim(),
      ...(runtime && { runtime }),
      ...(describeProvider(provider)?.hasApiChoice && credentialMode === "api-key" && { apiProtocol }),
      ...(modelId !== undefined && { modelId }),
      ...(usesAgentEndpoint(runtime) && agentBaseUrl.trim() && { agentBaseUrl: agentBaseUrl.trim() }),
    },
  }));
}

/** Whether agents that speak several protocols ask where Chat does. The channel may have an address of its own for them. */
function sharesWay({ provider, baseUrl, agentBaseUrl, apiProtocol }: ChannelFormValues): boolean {
  const address = normalizeAddress(baseUrl);
  if (!address || !isProviderId(provider)) return true;
  if (resolveProviderProtocol(provider, baseUrl, apiProtocol) !== "anthropic-messages") return true;
  const endpoint = normalizeAddress(resolveAgentEndpoint(provider, baseUrl, agentBaseUrl) ?? "");
  return endpoint === address && chatProtocolOf(provider, baseUrl, apiProtocol).protocol === "anthropic-messages";
}

/** Whether a test of the form as it was says the same of it as it is. One without a model never spoke of any. */
export function isStillTested(before: ChannelFormValues, now: ChannelFormValues): boolean {
  const hadModel = before.models.some(({ enabled }) => enabled);
  const tested = hadModel ? now : { ...now, models: before.models };
  return JSON.stringify(planTest(before)) === JSON.stringify(planTest(tested));
}

export function combineTestResults(runs: readonly TestRun[], results: readonly ChannelTestResult[]): ChannelTestResult {
  const success = results.every((result) => result.success);
  // Every sentence gets the name of its run here; the host's own name for one of them would stand twice.
  const messages = results.map(({ success, message }, place) => {
    const { runtime, probe } = runs[place]!;
    if (success && probe.modelId === undefined) return "连接正常，也读到了模型列表";
    return runtime ? message.replace(`${AGENT_RUNTIMES[runtime].name} 端点：`, "") : message;
  });
  const asksChat = runs.some(({ runtime }) => runtime === null);
  const saySame = messages.length > 1 && new Set(messages).size === 1;
  return {
    success,
    cancelled: results.some(({ cancelled }) => cancelled),
    // What is wrong for all in the same way needs to be said only once.
    message:
      !success && saySame
        ? messages[0]!
        : messages.map((message, place) => `${testedWith(runs[place]!, asksChat)}：${message}`).join("；"),
  };
}

/** `asksChat`: a run of its own does. */
function testedWith({ runtime }: TestRun, asksChat: boolean): string {
  if (runtime === null) return "Chat";
  const { name } = AGENT_RUNTIMES[runtime];
  return asksChat || onlyProtocolOf(runtime) ? name : `${name} / Chat`;
}
