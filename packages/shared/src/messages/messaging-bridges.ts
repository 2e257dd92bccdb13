import { push, request } from "./row";
import type {
  BotPlaces,
  BotStatus,
  BotSwitch,
  ConnectionTestResult,
  DingTalkBot,
  DingTalkBotInput,
  FeishuAppRegistration,
  FeishuBot,
  FeishuBotInput,
  ImBindingUpdate,
  ImChatBinding,
  LarkCliStatus,
  LarkLoginEvent,
  LarkLoginStart,
  LarkMcpStatus,
  MessagingPlatform,
  WeChatBridgeState,
  WeChatConfig,
  WeChatConfigInput,
} from "./types/messaging-bridge";

/** Bots that bring agents into chats of messaging platforms. */
export const messagingBridgeMessages = {
  /** Where they work: on this computer, whichever Core the window shows. */
  "bots:list-places": request<[], BotPlaces>().as("listBotPlaces"),
  /** From now on this person commands the computer through the bot. */
  "bots:allow-sender": request<[platform: MessagingPlatform, botId: string, userId: string], void>().as(
    "allowBotSender",
  ),
  /** They are not shown any more as somebody who would like to use it. */
  "bots:decline-sender": request<[platform: MessagingPlatform, botId: string, userId: string], void>().as(
    "declineBotSender",
  ),

  "feishu:test-connection": request<
    [appId: string, appSecret: string],
    ConnectionTestResult & { botName?: string }
  >().as("testFeishuConnection"),
  "feishu:list-bindings": request<[], ImChatBinding[]>().as("listFeishuBindings"),
  "feishu:update-binding": request<[input: ImBindingUpdate], ImChatBinding | null>().as("updateFeishuBinding"),
  "feishu:remove-binding": request<[chatId: string, botId?: string], boolean>().as("removeFeishuBinding"),
  "feishu:get-multi-config": request<[], { bots: FeishuBot[] }>().as("getFeishuMultiConfig"),
  "feishu:save-bot-config": request<[input: FeishuBotInput | BotSwitch], FeishuBot>().as("saveFeishuBotConfig"),
  "feishu:remove-bot": request<[botId: string], boolean>().as("removeFeishuBot"),
  "feishu:get-multi-status": request<[], { bots: Record<string, BotStatus> }>().as("getFeishuMultiStatus"),
  "feishu:register-app-start": request<[], FeishuAppRegistration>().as("registerFeishuApp"),
  "feishu:register-app-cancel": request<[], void>().as("cancelFeishuRegistration"),
  "feishu:status-changed": push<[status: BotStatus]>().as("onFeishuStatusChanged"),
  "feishu:register-app-qrcode":
    push<[code: { url: string; dataUrl: string; expireIn: number }]>().as("onFeishuRegisterQrcode"),
  "feishu:register-app-status": push<[progress: { status: string; interval: number }]>().as("onFeishuRegisterStatus"),

  "dingtalk:test-connection": request<[clientId: string, clientSecret: string], ConnectionTestResult>().as(
    "testDingTalkConnection",
  ),
  "dingtalk:get-multi-config": request<[], { bots: DingTalkBot[] }>().as("getDingTalkMultiConfig"),
  "dingtalk:save-bot-config": request<[input: DingTalkBotInput | BotSwitch], DingTalkBot>().as("saveDingTalkBotConfig"),
  "dingtalk:remove-bot": request<[botId: string], boolean>().as("removeDingTalkBot"),
  "dingtalk:get-multi-status": request<[], { bots: Record<string, BotStatus> }>().as("getDingTalkMultiStatus"),
  "dingtalk:list-bindings": request<[], ImChatBinding[]>().as("listDingTalkBindings"),
  "dingtalk:update-binding": request<[input: ImBindingUpdate], ImChatBinding | null>().as("updateDingTalkBinding"),
  "dingtalk:remove-binding": request<[chatId: string, botId?: string], boolean>().as("removeDingTalkBinding"),
  "dingtalk:status-changed": push<[status: BotStatus]>().as("onDingTalkStatusChanged"),

  "wechat:get-config": request<[], WeChatConfig>().as("getWeChatConfig"),
  "wechat:save-config": request<[input: WeChatConfigInput], WeChatConfig>().as("saveWeChatConfig"),
  "wechat:start-login": request<[], void>().as("startWeChatLogin"),
  /** Another one that holds goes on. */
  "wechat:cancel-login": request<[], void>().as("cancelWeChatLogin"),
  "wechat:logout": request<[], void>().as("logoutWeChat"),
  "wechat:get-status": request<[], WeChatBridgeState>().as("getWeChatStatus"),
  "wechat:list-bindings": request<[], ImChatBinding[]>().as("listWeChatBindings"),
  "wechat:update-binding": request<[input: ImBindingUpdate], ImChatBinding | null>().as("updateWeChatBinding"),
  "wechat:remove-binding": request<[chatId: string], boolean>().as("removeWeChatBinding"),
  "wechat:status-changed": push<[state: WeChatBridgeState]>().as("onWeChatStatusChanged"),

  "lark:get-status": request<[], LarkCliStatus>().as("getLarkCliStatus"),
  "lark:get-mcp-status": request<[], LarkMcpStatus>().as("getLarkMcpStatus"),
  "lark:save-mcp-credentials": request<[input: { appId: string; appSecret: string }], ConnectionTestResult>().as(
    "saveLarkMcpCredentials",
  ),
  "lark:enable-mcp-for-workspace": request<
    [workspaceSlug: string],
    ConnectionTestResult & { workspaceSlug?: string }
  >().as("enableLarkMcpForWorkspace"),
  "lark:disable-mcp-for-workspace": request<
    [workspaceSlug: string],
    ConnectionTestResult & { workspaceSlug?: string }
  >().as("disableLarkMcpForWorkspace"),
  "lark:start-mcp-login": request<[], LarkLoginStart>().as("startLarkMcpLogin"),
  "lark:cancel-mcp-login": request<[], void>().as("cancelLarkMcpLogin"),
  "lark:test-mcp-connection": request<[], ConnectionTestResult>().as("testLarkMcpConnection"),
  "lark:install-cli": request<[], ConnectionTestResult>().as("installLarkCli"),
  "lark:start-login": request<[], LarkLoginStart>().as("startLarkLogin"),
  "lark:cancel-login": request<[], void>().as("cancelLarkLogin"),
  "lark:mcp-login-event": push<[event: LarkLoginEvent]>().as("onLarkMcpLoginEvent"),
  "lark:login-event": push<[event: LarkLoginEvent]>().as("onLarkLoginEvent"),
};
