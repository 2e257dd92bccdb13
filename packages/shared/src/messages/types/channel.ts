import type { ChannelApiProtocol } from "../../protocols";
import type { AgentRuntime } from "../../sessions";

/** A way to a model provider, as pages see it. */
export interface Channel {
  id: string;
  name: string;
  provider: string;
  baseUrl: string;
  /** Always blank: a key never leaves the host. */
  apiKey: "";
  hasApiKey: boolean;
  models: ChannelModel[];
  enabled: boolean;
  createdAt: number;
  updatedAt: number;
  /** Given by the hosted account; the user cannot change it. */
  serverManaged?: boolean;
  managedType?: string;
  familyId?: unknown;
  directDataPlane?: boolean;
  agentBaseUrl?: string;
  agentRuntimes?: AgentRuntime[];
  credentialMode?: "oauth" | "api-key";
  apiProtocol?: ChannelApiProtocol;
  agentExperimentalEnabled?: boolean;
}

export interface ChannelModel {
  id: string;
  name: string;
  enabled: boolean;
  context1m?: boolean;
  source?: "manual" | "fetched" | "builtin-catalog";
  /** Of a model that the team account gives: by what it multiplies the credits that are used. */
  multiplier?: number;
}

export interface ChannelCreateInput extends Pick<
  Channel,
  | "name"
  | "provider"
  | "baseUrl"
  | "models"
  | "enabled"
  | "agentBaseUrl"
  | "agentRuntimes"
  | "credentialMode"
  | "apiProtocol"
  | "agentExperimentalEnabled"
> {
  apiKey: string;
}

/** What is absent stays as it is. So does the key when it is blank; null removes it. */
export interface ChannelChanges extends Partial<Omit<ChannelCreateInput, "apiKey">> {
  apiKey?: string | null;
}

/** A test or a read of models fails in its answer and not by throwing. */
export interface ChannelTestResult {
  success: boolean;
  message: string;
  cancelled?: boolean;
}

export interface ChannelModelsResult extends ChannelTestResult {
  models: { id: string; name: string }[];
  /** Something answers at the address, but keeps no list there. Its models may work all the same. */
  hasNoList?: true;
}

/** Where the person agrees to a login that is running, and what they are asked for there. */
export interface ChannelLoginPrompt {
  address: string;
  userCode?: string;
}

export interface PlanQuotaResult {
  supported: boolean;
  provider: string;
  planName?: string;
  windows: PlanQuotaWindow[];
  updatedAt: number;
  message?: string;
  channelUpdatedAt?: number;
}

export interface PlanQuotaWindow {
  type: "5h" | "weekly" | "custom";
  label: string;
  remainingPercent: number;
  usedPercent: number;
  resetAt?: number;
  /** Shown instead of the percentage. */
  remainingLabel?: string;
  showProgress?: boolean;
}

export interface AccountCapabilities {
  commercialMode: boolean;
  canSelfConfig: boolean;
  membershipTier: string;
}

export interface ProxySettings {
  enabled: boolean;
  /** Anything but "system" uses `manualUrl`. */
  mode: string;
  /** Pages see it without its password. Sent back as it was shown, it keeps the stored password. */
  manualUrl: string;
  /** Only in answers: a password is stored with `manualUrl`. */
  hasPassword?: boolean;
}

export interface SystemProxyResult {
  success: boolean;
  /** Without the password that it may have. */
  proxyUrl?: string;
  /** What was found, or why nothing was. */
  message: string;
}

/** Settings to try before they are saved. */
export interface ChannelProbeInput {
  /** Chosen by the page, which can cancel the request by it. */
  requestId: string;
  provider: string;
  baseUrl: string;
  /** As typed; blank when the key of `channelId` is meant. */
  apiKey: string;
  /** A saved channel. Its stored key goes to its stored addresses only: any other needs a typed key. */
  channelId?: string;
  runtime?: AgentRuntime;
  agentBaseUrl?: string;
  apiProtocol?: ChannelApiProtocol;
  modelId?: string;
}
