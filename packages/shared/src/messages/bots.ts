import type { MessagingPlatform } from "../bots";
import { push, request } from "./row";
import type {
  BotInput,
  BotPlaces,
  ConnectionTestResult,
  ImBindingUpdate,
  ImChatBinding,
  MessengerBot,
  PlatformBots,
} from "./types/bot";

/** Bots that bring agents into chats. They are the same on every messaging platform. */
export const botMessages = {
  "bots:list": request<[platform: MessagingPlatform], PlatformBots>().as("listBots"),
  "bots:changed": push<[platform: MessagingPlatform, now: PlatformBots]>().as("onBotsChanged"),
  "bots:save": request<[platform: MessagingPlatform, input: BotInput], MessengerBot>().as("saveBot"),
  "bots:remove": request<[platform: MessagingPlatform, botId: string], boolean>().as("removeBot"),
  /** A blank secret stands for the stored one. */
  "bots:test": request<[platform: MessagingPlatform, account: string, secret: string], ConnectionTestResult>().as(
    "testBot",
  ),
  /** Whoever scans the code that is shown then gets a bot. Answers whether there is one: the scan may have been ended. */
  "bots:start-scan": request<[platform: MessagingPlatform], boolean>().as("startBotScan"),
  "bots:cancel-scan": request<[platform: MessagingPlatform], void>().as("cancelBotScan"),

  /** From now on this person commands the computer through the bot. */
  "bots:allow-sender": request<[platform: MessagingPlatform, botId: string, userId: string], void>().as(
    "allowBotSender",
  ),
  /** They are not shown any more as somebody who would like to use it. */
  "bots:decline-sender": request<[platform: MessagingPlatform, botId: string, userId: string], void>().as(
    "declineBotSender",
  ),

  /** Where they work: on this computer, whichever Core the window shows. */
  "bots:list-places": request<[], BotPlaces>().as("listBotPlaces"),
  "bots:list-bindings": request<[platform: MessagingPlatform], ImChatBinding[]>().as("listBotBindings"),
  /** To another workspace or session. Null when that cannot be. */
  "bots:update-binding": request<[platform: MessagingPlatform, change: ImBindingUpdate], ImChatBinding | null>()
    .as("updateBotBinding")
    .changing("bots:list-bindings"),
  /** Several bots can be in one chat. */
  "bots:remove-binding": request<[platform: MessagingPlatform, chatId: string, botId?: string], boolean>()
    .as("removeBotBinding")
    .changing("bots:list-bindings"),
};
