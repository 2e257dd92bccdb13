import type { CoreResourceScope } from "../core-target";
import { push, request } from "./row";
import type {
  AccountCapabilities,
  Channel,
  ChannelChanges,
  ChannelCreateInput,
  ChannelLoginPrompt,
  ChannelModel,
  ChannelModelsResult,
  ChannelProbeInput,
  ChannelTestResult,
  PlanQuotaResult,
  ProxySettings,
  SystemProxyResult,
} from "./types/channel";

/** Ways to model providers, and the network proxy. */
export const channelMessages = {
  "channel:list": request<[options?: { localOnly?: boolean }], Channel[]>().as("listChannels"),
  "channel:get-official-health": request<[], unknown[]>().as("getOfficialModelHealth"),
  "channel:create": request<[input: ChannelCreateInput], Channel>().as("createChannel"),
  "channel:update": request<[id: string, input: ChannelChanges], Channel>().as("updateChannel"),
  "channel:delete": request<[id: string], void>().as("deleteChannel"),
  "channel:fetch-models": request<[input: ChannelProbeInput], ChannelModelsResult>().as("fetchModels"),
  "channel:test-direct": request<[input: ChannelProbeInput], ChannelTestResult>().as("testChannelDirect"),
  "channel:codex-login": request<[target: string | ChannelCreateInput, scope?: CoreResourceScope | null], Channel>().as(
    "loginCodexOAuth",
  ),
  "channel:cancel-request": request<[requestId: string], void>().as("cancelChannelRequest"),
  "channel:codex-login-cancel": request<[], void>().as("cancelCodexOAuthLogin"),
  "channel:codex-models": request<[], ChannelModel[]>().as("listCodexModels"),
  "channel:get-commercial-mode": request<[], boolean>().as("getCommercialMode"),
  "channel:xai-login": request<[target: string | ChannelCreateInput, scope?: CoreResourceScope | null], Channel>().as(
    "loginXaiOAuth",
  ),
  "channel:xai-login-cancel": request<[], void>().as("cancelXaiOAuthLogin"),
  "channel:xai-models": request<[], ChannelModel[]>().as("listXaiModels"),
  "channel:login-prompt": push<[prompt: ChannelLoginPrompt]>().as("onChannelLoginPrompt"),
  "channel:get-account-capabilities": request<[force?: boolean], AccountCapabilities>().as("getAccountCapabilities"),
  "channel:get-plan-quota": request<[channelId: string], PlanQuotaResult>().as("getChannelPlanQuota"),

  "proxy:get-settings": request<[], ProxySettings>().as("getProxySettings"),
  "proxy:update-settings": request<[changes: Partial<ProxySettings>]>()
    .as("updateProxySettings")
    .changing("proxy:get-settings"),
  "proxy:detect-system": request<[], SystemProxyResult>().as("detectSystemProxy"),
  /** Whether the saved settings lead anywhere. */
  "proxy:test": request<[], { success: boolean; message: string }>().as("testProxy"),
};
