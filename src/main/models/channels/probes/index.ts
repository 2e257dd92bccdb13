/** Questions to providers before anybody relies on them: does the key work, which models are there, do they answer. */
import type { HttpClient } from "@riziro/desktop/network";
import type { ChannelModelsResult, ChannelProbeInput, ChannelTestResult } from "@riziro/shared/messages";
import {
  describeProvider,
  resolveAgentEndpoint,
  subscriptionOf,
  withoutKey,
  type SubscriptionProvider,
} from "@riziro/shared/providers";
import { AGENT_RUNTIMES, onlyProtocolOf } from "@riziro/shared/sessions";
import type { ChannelStore } from "../store/channel-store";
import { isSameAddress } from "../store/normalize-channel";
import { listModels, testModel } from "./model-questions";
import { openProviderLine, type ProviderLine } from "./provider-line";
import { resolveProbeTarget, type ProbeChannel, type ProbeTarget, type TargetRefusals } from "./target";

/**
 * Both methods report trouble as a result with `success: false`, so a caller need not catch
 * anything for a bad address, a refused key or a timeout.
 */
export interface ChannelProbes {
  test(input: ChannelProbeInput, signal: AbortSignal): Promise<ChannelTestResult>;
  fetchModels(input: ChannelProbeInput, signal: AbortSignal): Promise<ChannelModelsResult>;
}

interface ChannelProbePorts {
  http: HttpClient;
  store: ChannelStore;
  /**
   * The timeout texts name 15 seconds whatever is passed here, so a new default needs new texts as
   * well.
   */
  timeLimitMs?: number;
}

/**
 * One question, ready to run. The key is chosen after the target is resolved, because whether the
 * stored key may go out depends on the address that will really be asked, not on the typed one.
 */
interface Probe<Answer> {
  channel: ProbeChannel;
  keyFor(target: ProbeTarget): string;
  ask(line: ProviderLine): Promise<Answer>;
  texts: ProbeTexts;
  cancel?: AbortSignal;
}

interface ProbeTexts extends TargetRefusals {
  failed: string;
  failedWithoutReason: string;
  timedOut: string;
}

const testTexts: ProbeTexts = {
  failed: "连接测试失败：",
  failedWithoutReason: "连接测试失败，请检查端点、凭据或供应商响应",
  timedOut: "连接测试超时（15 秒），请重试",
  withoutEngine: (name) => `此供应商不支持 ${name} 内核测试`,
  unsupported: (provider) => `不支持的提供商: ${provider}`,
};

const catalogTexts: ProbeTexts = {
  failed: "拉取模型失败：",
  failedWithoutReason: "拉取模型失败，请检查端点、凭据或供应商响应",
  timedOut: "拉取模型超时（15 秒），请重试",
  withoutEngine: (name) => `此供应商不支持 ${name} 内核`,
  unsupported: (provider) => `不支持的供应商: ${provider}`,
};

export function createChannelProbes({ store, http, timeLimitMs = 15_000 }: ChannelProbePorts): ChannelProbes {
  // Works in two stages. Trouble in choosing the target or the key is told in its own words, since
  // nothing has been asked yet; trouble from then on gets the prefix of `texts.failed`.
  async function run<Answer>(probe: Probe<Answer>): Promise<Answer | ChannelTestResult> {
    const { texts, cancel } = probe;
    const timeLimit = AbortSignal.timeout(timeLimitMs);
    // Whichever comes first ends the request. Both signals stay at hand separately, since the
    // catch below has to tell them apart.
    const signal = cancel ? AbortSignal.any([cancel, timeLimit]) : timeLimit;
    let line: { target: ProbeTarget; key: string };
    try {
      const target = resolveProbeTarget(probe.channel, texts);
      line = { target, key: probe.keyFor(target) };
    } catch (error) {
      return { success: false, message: (error as Error).message };
    }
    try {
      // The `await` matters: without it a rejected answer would leave this function past the catch
      // below.
      return await probe.ask(openProviderLine(http, line.target, line.key, signal));
    } catch (error) {
      // The signals are consulted rather than the error, whose form depends on where the request
      // was broken off. Cancelling goes first, so it wins when the time limit has passed as well.
      if (cancel?.aborted) return { success: false, cancelled: true, message: "请求已取消" };
      if (timeLimit.aborted) return { success: false, message: texts.timedOut };
      // An error's text may repeat the key, so the key is taken out before the sentence reaches
      // the person. An empty text falls back to the general sentence.
      const reason = withoutKey(error instanceof Error ? error.message : "", line.key);
      return { success: false, message: reason ? texts.failed + reason : texts.failedWithoutReason };
    }
  }

  /** The typed key, or the stored one: that goes to the addresses which are stored with it, and nowhere else. */
  function keyFor({ apiKey, channelId, provider }: ChannelProbeInput, { baseUrl }: ProbeTarget): string {
    // A blank key without a channel is passed on as it is, so a new channel for a service without
    // keys can be asked.
    if (apiKey.trim() || !channelId) return apiKey;
    const stored = store.find(channelId);
    if (!stored) throw new Error("渠道不存在");
    // Who moves a channel to a service without keys leaves the key behind, and may ask that service anywhere.
    const leavesKey = provider !== stored.provider && describeProvider(provider)?.keyOptional;
    // Stands before the checks of subscription and address, which guard a stored secret: here none
    // is sent, so any address may be asked.
    if (leavesKey || stored.apiKey === "") return "";
    const subscription = subscriptionOf(stored);
    if (subscription) throw new Error(WITHOUT_KEY[subscription]);
    const agentAddress = resolveAgentEndpoint(stored.provider, stored.baseUrl, stored.agentBaseUrl);
    // A channel can have two addresses, its own and the one for agents, and the target may be
    // either. A channel stored for one host and probed at another is refused here, before its key
    // is fetched.
    if (![stored.baseUrl, agentAddress ?? ""].some((address) => isSameAddress(address, baseUrl))) {
      throw new Error("服务端点与已保存的不同，请重新填写 API Key 后再试");
    }
    return store.keyOf(stored);
  }

  return {
    async test(input, cancel) {
      const { modelId } = input;
      // Undefined asks for the catalog alone, while a blank ID is a mistake and ends before any
      // request.
      if (modelId !== undefined && !modelId.trim()) return { success: false, message: "测试模型 ID 不能为空" };
      async function ask(line: ProviderLine): Promise<ChannelTestResult> {
        const result = await (modelId === undefined ? testCatalog(line) : testModel(line, modelId));
        // The address may be another than the one that the person has typed.
        const { runtime } = input;
        // With the runtime `claude` a success reads "Claude 端点：模型 … 生成测试成功"; `pi` adds nothing.
        // Errors thrown by `ask` pass by this place and carry no such prefix.
        return runtime && onlyProtocolOf(runtime)
          ? { ...result, message: `${AGENT_RUNTIMES[runtime].name} 端点：${result.message}` }
          : result;
      }
      return run({ channel: input, keyFor: (target) => keyFor(input, target), ask, texts: testTexts, cancel });
    },

    async fetchModels(input, cancel) {
      const texts = catalogTexts;
      const answer = run({ channel: input, keyFor: (target) => keyFor(input, target), ask: listModels, texts, cancel });
      // A failure from `run` has no `models`, so the empty list stands in; an answer with models
      // overwrites it.
      return { models: [], ...(await answer) };
    },
  };
}

async function testCatalog(line: ProviderLine): Promise<ChannelTestResult> {
  const { success, message } = await listModels(line);
  return { success, message: success ? "模型目录可达（未验证模型生成）" : message };
}

/** What a subscription's channel stores is a login, which no provider takes for a key. */
const WITHOUT_KEY: Readonly<Record<SubscriptionProvider, string>> = {
  "openai-codex": "ChatGPT 订阅渠道不支持 API Key 连接测试",
  xai: "xAI 订阅 OAuth 不支持 API Key 连接测试，请使用 Pi Agent 实验模式",
};
