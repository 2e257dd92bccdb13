import type { AgentRuntime } from "../../sessions";
import type { AgentWorkspace } from "./workspace";

export type MessagingPlatform = "feishu" | "dingtalk" | "wechat";

/** Where bots can work. */
export interface BotPlaces {
  /** Archived ones too. */
  workspaces: AgentWorkspace[];
  sessions: { id: string; title: string; workspaceId: string | undefined }[];
}

/** Which session answers in a chat of a messaging platform. */
export interface ImChatBinding {
  chatId: string;
  sessionId: string;
  /** Set when the session belongs to a Core; `sessionId` is then the Core's own. */
  coreId?: string;
  workspaceId: string;
  channelId: string;
  modelId?: string;
  agentRuntime: AgentRuntime;
  userId: string;
  botId?: string;
  botName?: string;
  source?: string;
  chatType?: string;
  groupName?: string;
  createdAt?: number;
}

export interface ImBindingUpdate {
  chatId: string;
  /** Where several bots are in the chat. */
  botId?: string | undefined;
  workspaceId?: string;
  sessionId?: string;
}

export interface ConnectionTestResult {
  success: boolean;
  message: string;
}

export interface BotStatus {
  status: "disconnected" | "connecting" | "connected" | "error";
  connectedAt?: number;
  errorMessage?: string;
  /** It is connected, but something is missing. */
  warningMessage?: string | undefined;
  /** How many chats it serves. */
  activeBindings: number;
  /** Some of these belong to people who may go on while nobody is listed. */
  hasOwners?: boolean;
  botId?: string;
  botName?: string;
  /** Who has written to the bot although nobody has allowed them to; the latest first. */
  refusedSenders?: RefusedSender[];
  /** By their ids, as the platform calls those who may use it. */
  names?: Readonly<Record<string, string>>;
}

export interface RefusedSender {
  userId: string;
  /** As the platform calls them. */
  name?: string | undefined;
  at: number;
}

interface BotSettings {
  name: string;
  enabled: boolean;
  defaultWorkspaceId?: string;
  allowedUserIds?: string[];
}

/** What the user saves: an empty secret keeps the stored one, and without an id there is a new bot. */
export interface FeishuBotInput extends BotSettings {
  id?: string;
  appId: string;
  appSecret: string;
  defaultChannelId?: string;
  defaultModelId?: string;
}
export interface DingTalkBotInput extends BotSettings {
  id?: string;
  clientId: string;
  clientSecret: string;
}

interface StoredBot {
  id: string;
  /** Pages never get the secret, but learn whether there is one. */
  hasCredentials: boolean;
}
export type FeishuBot = Omit<FeishuBotInput, "appSecret"> & StoredBot;
export type DingTalkBot = Omit<DingTalkBotInput, "clientSecret"> & StoredBot;

/** Changes nothing else. */
export interface BotSwitch {
  id: string;
  enabled: boolean;
}

export interface FeishuAppRegistration {
  appId: string;
  tenantBrand: string;
  operatorOpenId: string;
}

export interface WeChatConfigInput {
  enabled: boolean;
  defaultWorkspaceId?: string;
  /** Besides the one who has scanned the code. */
  allowedUserIds?: string[];
}
export interface WeChatConfig extends WeChatConfigInput {
  credentials: { ilinkBotId: string; baseUrl: string; ilinkUserId: string } | null;
}

export interface WeChatBridgeState extends Pick<BotStatus, "activeBindings" | "refusedSenders"> {
  status: BotStatus["status"] | "waiting_scan" | "scanned";
  /** The code to scan, as an image address. */
  qrCodeData?: string;
  connectedAt?: number;
  errorMessage?: string;
}

export interface LarkAuthStatus {
  state: "logged_in" | "logged_out" | "reauthorization_required";
  userLabel: string | null;
  /** How much the person has agreed to. */
  scopeCount: number | null;
  checkedAt: number;
}

/** Of the command-line tool. */
export interface LarkCliStatus {
  available: boolean;
  version: string | null;
  path: string | null;
  /** What installs it is there. */
  canInstall: boolean;
  auth: LarkAuthStatus | null;
}

export interface LarkMcpStatus {
  isConfigured: boolean;
  appId: string | null;
  configuredAt: number | null;
  enabledWorkspaceSlugs: string[];
}

export interface LarkLoginStart {
  started: boolean;
  authorizationUrl?: string;
  message: string;
}

export interface LarkLoginEvent {
  type: "url" | "completed" | "failed";
  authorizationUrl?: string;
  message: string;
}
