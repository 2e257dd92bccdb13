import type { MessagingPlatform } from "../../bots";
import type { AgentRuntime } from "../../sessions";
import type { AgentWorkspace } from "./workspace";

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
  /** As the platform calls them. */
  userName?: string;
  botId?: string;
  botName?: string;
  source?: string;
  chatType?: string;
  groupName?: string;
  createdAt?: number;
}

/** Where a bot speaks with somebody. */
export interface ChatPlace {
  platform: MessagingPlatform;
  botId: string;
  chatId: string;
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

/** How the person has set it up. */
interface BotSettings {
  name: string;
  enabled: boolean;
  /** Of the app, or the person's own account, that stands for it on its platform. */
  account: string;
  defaultWorkspaceId?: string | undefined;
  defaultChannelId?: string | undefined;
  defaultModelId?: string | undefined;
  /** The people who command this computer through it. */
  allowedUserIds: string[];
  /** Which of them sits at this computer. What is done there is shown to nobody else. */
  personId?: string | undefined;
}

/** What is absent stays as it is. Without an id there is a new bot. */
export interface BotInput extends Partial<BotSettings> {
  id?: string;
  /** Blank keeps the stored one. */
  secret?: string;
}

export type BotConnection = "disconnected" | "connecting" | "connected" | "error";

export interface BotStatus {
  status: BotConnection;
  errorMessage?: string;
  /** The bot is connected, but something is missing. */
  warningMessage?: string | undefined;
  /** Some of its chats belong to people who may go on while nobody is listed. */
  hasOwners?: boolean;
  /** Who has written to the bot although nobody has allowed them to; the latest first. */
  refusedSenders?: RefusedSender[];
}

export interface RefusedSender {
  userId: string;
  /** As the platform calls them. */
  name?: string | undefined;
  at: number;
}

/** As the settings show it. */
export interface MessengerBot extends BotSettings, BotStatus {
  id: string;
  /** Pages never get the secret. A bot that came from another computer may have left it there. */
  hasCredentials: boolean;
  /** The person whose account it acts for, where there is one. They can always use it. */
  ownerId?: string | undefined;
  /** By their ids, as the platform calls those who may use it. */
  names: Readonly<Record<string, string>>;
}

export interface PlatformBots {
  bots: MessengerBot[];
  /** Somebody is about to get one. */
  scan?: BotScan | undefined;
}

interface ScannedCode {
  /** A browser shows the same. */
  url: string;
  /** As an image address. Blank when it could not be drawn. */
  picture: string;
}

export interface BotScan {
  /** What is to be scanned, once the platform has given it. */
  code?: ScannedCode;
  /** How far it is, in words for the person. */
  progress?: string;
  /** The platform has made the bot, and it is being stored. */
  isMade?: true;
  /** Why there is still no bot. */
  failure?: string;
}
