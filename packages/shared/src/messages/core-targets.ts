import type { CoreSharing } from "../core/invitation";
import type { CoreTarget, CoreTargetSnapshot } from "../core-target";
import { push, request } from "./row";
import type {
  Channel,
  ChannelChanges,
  ChannelCreateInput,
  ChannelModelsResult,
  ChannelProbeInput,
  ChannelTestResult,
} from "./types/channel";
import type {
  CoreAddressInput,
  CoreCatalogCache,
  CoreEndpointInput,
  CoreEndpointTest,
  ExecutionEnvironment,
  ExecutionEnvironmentInput,
  ExecutionEnvironmentList,
  ExecutionEnvironmentUpdate,
} from "./types/core-connection";

/** Cores that can serve the user's data, how they are paired, and where agents run. */
export const coreTargetMessages = {
  "core-target:list": request<[], CoreTargetSnapshot>().as("listCoreTargets"),
  "core-target:changed": push<[snapshot: CoreTargetSnapshot]>().as("onCoreTargetChanged"),
  "core-target:channels": request<[], Channel[]>().servedByCore("channel-catalog").as("listCoreChannels"),
  "core-target:create-channel": request<[input: ChannelCreateInput], Channel>()
    .servedByCore("channel")
    .as("createCoreChannel"),
  "core-target:update-channel": request<[id: string, input: ChannelChanges], Channel>()
    .servedByCore("channel")
    .as("updateCoreChannel"),
  "core-target:delete-channel": request<[id: string], void>().servedByCore("channel").as("deleteCoreChannel"),
  "core-target:fetch-models": request<[input: ChannelProbeInput], ChannelModelsResult>()
    .servedByCore("channel")
    .as("fetchCoreChannelModels"),
  "core-target:test-channel": request<[input: ChannelProbeInput], ChannelTestResult>()
    .servedByCore("channel")
    .as("testCoreChannel"),
  "core-target:test": request<[input: CoreAddressInput], { coreId: string }>().as("testCoreTarget"),
  "core-target:add": request<[input: CoreAddressInput & { label?: string; expectedCoreId?: string }], CoreTarget>().as(
    "addCoreTarget",
  ),
  "core-target:update": request<[id: string, input: { name?: string; lendsDesktop?: boolean }], void>().as(
    "updateCoreTarget",
  ),
  "core-target:save-endpoint": request<[id: string, input: CoreEndpointInput], CoreTargetSnapshot>().as(
    "saveCoreEndpoint",
  ),
  "core-target:select-endpoint": request<[id: string, endpointId: string], CoreTargetSnapshot>().as(
    "selectCoreEndpoint",
  ),
  "core-target:test-endpoint": request<[id: string, endpointId: string], CoreEndpointTest>().as("testCoreEndpoint"),
  "core-target:catalog-cache": request<[], CoreCatalogCache | null>().as("getCoreCatalogCache"),
  "core-target:remove-endpoint": request<[id: string, endpointId: string], void>().as("removeCoreEndpoint"),
  "core-target:select": request<[id: string], CoreTargetSnapshot>()
    .as("selectCoreTarget")
    .changing("execution-environment:list"),
  /** Somebody wants it from outside of the page, which asks first what becomes of unsaved edits. */
  "core-target:wanted": push<[id: string]>().as("onCoreTargetWanted"),
  "core-target:remove": request<[id: string], CoreTargetSnapshot>().as("removeCoreTarget"),

  "core-connection:state": request<[], CoreSharing>().as("getCoreConnectionState"),
  /** Starts the Core on this machine, which then works with this desktop's data. */
  "core-connection:retry-local": request<[], void>().as("startLocalCore"),
  /** The Core on this machine ends, and the data is this desktop's again. */
  "core-connection:end-local": request<[], void>().as("endLocalCore"),
  "core-connection:set-sharing": request<[enabled: boolean], CoreSharing>()
    .as("setCoreSharing")
    .changing("core-connection:state"),
  "core-connection:invite": request<
    [ttlSeconds?: number, bindingTtlSeconds?: number],
    { url: string; expiresAt: number }
  >()
    .as("createCoreInvitation")
    .changing("core-connection:state"),
  "core-connection:pair-and-select": request<[invitation: string, tunnelUrl?: string], CoreTarget>().as(
    "pairAndSelectCoreInvitation",
  ),
  "core-connection:revoke": request<[id: string], CoreSharing>()
    .as("revokeCoreBinding")
    .changing("core-connection:state"),

  "execution-environment:list": request<[], ExecutionEnvironmentList>().as("listEnvironments"),
  "execution-environment:create": request<[input: ExecutionEnvironmentInput], ExecutionEnvironment>()
    .as("createEnvironment")
    .changing("execution-environment:list"),
  "execution-environment:update": request<[input: ExecutionEnvironmentUpdate], ExecutionEnvironment>()
    .as("updateEnvironment")
    .changing("execution-environment:list"),
  "execution-environment:delete": request<[id: string], ExecutionEnvironmentList>()
    .as("deleteEnvironment")
    .changing("execution-environment:list"),
  "execution-environment:open": request<[id: string], { environment: ExecutionEnvironment; targetId: string }>()
    .as("openEnvironment")
    .changing("execution-environment:list"),
};
