import type { CoreTargetSnapshot } from "../core-target/target";
import { push, request } from "./row";

export const coreTargetMessages = {
  "core-target:list": request<[], CoreTargetSnapshot>().as("listCoreTargets"),
  "core-target:channels": request().as("listCoreChannels"),
  "core-target:create-channel": request<[input: unknown]>().as("createCoreChannel"),
  "core-target:update-channel": request<[id: string, input: unknown]>().as("updateCoreChannel"),
  "core-target:delete-channel": request<[id: string]>().as("deleteCoreChannel"),
  "core-target:fetch-models": request<[input: unknown]>().as("fetchCoreChannelModels"),
  "core-target:test-channel": request<[input: unknown]>().as("testCoreChannel"),
  "core-target:test": request<[input: unknown]>().as("testCoreTarget"),
  "core-target:add": request<[input: unknown]>().as("addCoreTarget"),
  "core-target:update": request<[id: string, input: unknown]>().as("updateCoreTarget"),
  "core-target:save-endpoint": request<[id: string, input: unknown]>().as("saveCoreEndpoint"),
  "core-target:select-endpoint": request<[id: string, endpointId: string]>().as("selectCoreEndpoint"),
  "core-target:test-endpoint": request<[id: string, endpointId: string]>().as("testCoreEndpoint"),
  "core-target:catalog-cache": request().as("getCoreCatalogCache"),
  "core-target:remove-endpoint": request<[id: string, endpointId: string]>().as("removeCoreEndpoint"),
  "core-target:select": request<[id: string], CoreTargetSnapshot>().as("selectCoreTarget"),
  "core-target:remove": request<[id: string]>().as("removeCoreTarget"),

  "core-connection:state": request().as("getCoreConnectionState"),
  "core-connection:retry-local": request<unknown[]>(),
  "core-connection:set-sharing": request<[enabled: boolean]>().as("setCoreSharing"),
  "core-connection:invite": request<[ttlSeconds?: number, bindingTtlSeconds?: number]>().as("createCoreInvitation"),
  "core-connection:pair": request<[invitation: string, tunnelUrl?: string]>().as("pairCoreInvitation"),
  "core-connection:pair-and-select":
    request<[invitation: string, tunnelUrl?: string]>().as("pairAndSelectCoreInvitation"),
  "core-connection:revoke": request<[id: string]>().as("revokeCoreBinding"),

  "execution-environment:list": request().as("listEnvironments"),
  "execution-environment:create": request<[input: unknown]>().as("createEnvironment"),
  "execution-environment:update": request<[input: unknown]>().as("updateEnvironment"),
  "execution-environment:delete": request<[id: string]>().as("deleteEnvironment"),
  "execution-environment:open": request<[id: string]>().as("openEnvironment"),

  "core-target:changed": push<[snapshot: CoreTargetSnapshot]>().as("onCoreTargetChanged"),
};
