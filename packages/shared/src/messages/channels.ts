import type { CoreResourceScope } from "../core-target/scope";
import { request } from "./row";

export const channelMessages = {
  "channel:list": request<[options?: unknown]>().as("listChannels"),
  "channel:get-official-health": request().as("getOfficialModelHealth"),
  "channel:create": request<[input: unknown]>().as("createChannel"),
  "channel:update": request<[id: string, input: unknown]>().as("updateChannel"),
  "channel:delete": request<[id: string]>().as("deleteChannel"),
  "channel:decrypt-key": request<[channelId: string]>().as("decryptApiKey"),
  "channel:test": request<[channelId: string]>().as("testChannel"),
  "channel:fetch-models": request<[input: unknown]>().as("fetchModels"),
  "channel:test-direct": request<[input: unknown]>().as("testChannelDirect"),
  "channel:sync-from-server": request<[serverBaseUrl: string, accessToken: string]>().as("syncChannelsFromServer"),
  "channel:codex-login": request<[input: unknown, scope?: CoreResourceScope | null]>().as("loginCodexOAuth"),
  "channel:cancel-request": request<[requestId: string]>().as("cancelChannelRequest"),
  "channel:codex-login-cancel": request().as("cancelCodexOAuthLogin"),
  "channel:codex-models": request().as("listCodexModels"),
  "channel:get-commercial-mode": request().as("getCommercialMode"),
  "channel:get-build-target": request().as("getBuildTarget"),
  "channel:xai-login": request<[input: unknown, scope?: CoreResourceScope | null]>().as("loginXaiOAuth"),
  "channel:xai-login-cancel": request().as("cancelXaiOAuthLogin"),
  "channel:xai-models": request().as("listXaiModels"),
  "channel:get-account-capabilities": request<[force?: boolean]>().as("getAccountCapabilities"),
  "channel:get-plan-quota": request<[channelId: string]>().as("getChannelPlanQuota"),

  "proxy:get-settings": request().as("getProxySettings"),
  "proxy:update-settings": request<[config: unknown]>().as("updateProxySettings"),
  "proxy:detect-system": request().as("detectSystemProxy"),
};
