/** How much of a plan is left, asked of the provider that sells it. */
import type { HttpClient } from "@riziro/desktop/network";
import type { PlanQuotaResult } from "@riziro/shared/messages";
import { quotaServiceOf, withoutKey } from "@riziro/shared/providers";
import type { ChannelStore } from "../store/channel-store";
import type { Subscriptions } from "../subscriptions";
import { QUOTA_SERVICES, type Quota, type QuotaService } from "./services";

export interface QuotaPorts {
  store: Pick<ChannelStore, "find" | "keyOf">;
  subscriptions: Pick<Subscriptions, "credentialsOf">;
  http: HttpClient;
}

const TIME_LIMIT_MS = 15_000;
const MAXIMUM_BYTES = 256 * 1024;

/** Never throws: what went wrong is the answer's message. */
export async function getChannelPlanQuota(ports: QuotaPorts, channelId: string): Promise<PlanQuotaResult> {
  const { store, subscriptions, http } = ports;
  let provider = "custom";
  let key = "";
  let channelUpdatedAt: number | undefined;
  try {
    const channel = store.find(channelId);
    if (!channel) throw new Error("渠道不存在");
    ({ provider } = channel);
    if (channel.serverManaged) throw new Error("Riziro 代管渠道不支持查询第三方订阅额度");
    const name = quotaServiceOf(channel);
    if (!name) throw new Error("当前渠道不支持订阅 Plan 额度查询");
    try {
      key =
        name === "openai-codex" ? (await subscriptions.credentialsOf(channelId, name)).apiKey : store.keyOf(channel);
    } catch {
      // The channel has no key then, which is said next.
    }
    if (!key) throw new Error("无法读取渠道 API Key");
    // A renewal changes the channel.
    channelUpdatedAt = store.find(channelId)?.updatedAt;
    const quota = await askAll(http, QUOTA_SERVICES[name], channel.baseUrl, key);
    return { supported: true, provider: name, ...quota, updatedAt: Date.now(), channelUpdatedAt };
  } catch (error) {
    const message = withoutKey(error instanceof Error ? error.message : "", key) || "订阅额度查询失败";
    return { supported: false, provider, windows: [], updatedAt: Date.now(), message, channelUpdatedAt };
  }
}

/** The first address that knows a quota counts. That one could not be asked says more than that another knows none. */
async function askAll(http: HttpClient, service: QuotaService, baseUrl: string, key: string): Promise<Quota> {
  const headers = { accept: "application/json", authorization: service.takesBareKey ? key : `Bearer ${key}` };
  async function ask(url: string): Promise<unknown> {
    const answer = await http.send({ url, headers, signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    const { text } = await answer.readText(MAXIMUM_BYTES);
    if (answer.status < 200 || answer.status > 299)
      throw new Error(`${service.subject}查询失败: HTTP ${answer.status}`);
    try {
      return JSON.parse(text);
    } catch {
      throw new Error(`${service.subject}响应格式错误`);
    }
  }

  const answers = await Promise.allSettled([...new Set(service.addresses(URL.parse(baseUrl)))].map(ask));
  const failures: unknown[] = answers.flatMap((answer) => (answer.status === "rejected" ? [answer.reason] : []));
  for (const answer of answers) {
    try {
      if (answer.status === "fulfilled") return service.read(answer.value);
    } catch (error) {
      failures.push(error);
    }
  }
  throw failures[0];
}
