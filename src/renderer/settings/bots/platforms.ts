/** What the settings need to know of each messaging platform. A new one is a row here. */
import type {
  BotStatus,
  ConnectionTestResult,
  ImBindingUpdate,
  ImChatBinding,
  MessagingPlatform,
  WeChatBridgeState,
} from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import type { ModelChoice } from "./bot-model";

/** As the form holds it. A stored secret never comes back into it. */
export interface BotSettings extends ModelChoice {
  id?: string;
  name: string;
  enabled: boolean;
  account: string;
  secret: string;
  defaultWorkspaceId?: string;
  allowedUserIds: string[];
}

export interface StoredBotSettings extends BotSettings {
  id: string;
  /** One that came from another computer may have left its secret there. */
  hasCredentials: boolean;
}

export interface MessengerPlatform {
  id: MessagingPlatform;
  label: string;
  introduction: string;
  loadStatuses(): Promise<Record<string, BotStatus>>;
  onStatusChanged(listener: () => void): () => void;
  loadBindings(): Promise<ImChatBinding[]>;
  /** To another workspace or session. Null when that cannot be. */
  updateBinding(change: ImBindingUpdate): Promise<ImChatBinding | null>;
  /** Several bots can be in one chat. */
  removeBinding(chatId: string, botId?: string): Promise<boolean>;
}

/** One on which people have apps, and each stands for a bot. */
export interface BotPlatform extends MessengerPlatform {
  accountLabel: string;
  secretLabel: string;
  /** Its bots can begin with another model than the computer's agents. */
  hasOwnModel?: boolean;
  /** Where people find what the form asks for. */
  guide: string;
  load(): Promise<StoredBotSettings[]>;
  save(bot: BotSettings): Promise<unknown>;
  /** Changes nothing else: what the page shows may be old. */
  switchTo(id: string, enabled: boolean): Promise<unknown>;
  remove(id: string): Promise<boolean>;
  test(account: string, secret: string): Promise<ConnectionTestResult>;
}

export const feishu: BotPlatform = {
  id: "feishu",
  label: "飞书",
  introduction: "在飞书里给机器人发消息，这台电脑上的 Agent 就会开始工作，进展和结果显示在聊天的卡片里。",
  accountLabel: "App ID",
  secretLabel: "App Secret",
  hasOwnModel: true,
  guide:
    "在飞书开放平台创建企业自建应用，为它添加机器人，订阅方式选长连接，订阅“接收消息”事件，然后发布。两项凭证在应用的“凭证与基础信息”里。",
  async load() {
    const { bots } = await desktopAPI.getFeishuMultiConfig();
    return bots.map(({ appId: account, allowedUserIds = [], ...bot }) => ({
      ...bot,
      account,
      allowedUserIds,
      secret: "",
    }));
  },
  loadStatuses: async () => (await desktopAPI.getFeishuMultiStatus()).bots,
  onStatusChanged: (listener) => desktopAPI.onFeishuStatusChanged(listener),
  save: ({ account: appId, secret: appSecret, ...bot }) => desktopAPI.saveFeishuBotConfig({ ...bot, appId, appSecret }),
  switchTo: (id, enabled) => desktopAPI.saveFeishuBotConfig({ id, enabled }),
  remove: (id) => desktopAPI.removeFeishuBot(id),
  test: (account, secret) => desktopAPI.testFeishuConnection(account, secret),
  loadBindings: () => desktopAPI.listFeishuBindings(),
  updateBinding: (change) => desktopAPI.updateFeishuBinding(change),
  removeBinding: (chatId, botId) => desktopAPI.removeFeishuBinding(chatId, botId),
};

export const dingTalk: BotPlatform = {
  id: "dingtalk",
  label: "钉钉",
  introduction: "在钉钉里给机器人发消息，这台电脑上的 Agent 就会开始工作，并把结果发回聊天。",
  accountLabel: "Client ID",
  secretLabel: "Client Secret",
  guide:
    "在钉钉开放平台创建企业内部应用，为它添加机器人，消息接收模式选 Stream，然后发布。两项凭证在应用的“凭证与基础信息”里。",
  async load() {
    const { bots } = await desktopAPI.getDingTalkMultiConfig();
    return bots.map(({ clientId: account, allowedUserIds = [], ...bot }) => ({
      ...bot,
      account,
      allowedUserIds,
      secret: "",
    }));
  },
  loadStatuses: async () => (await desktopAPI.getDingTalkMultiStatus()).bots,
  onStatusChanged: (listener) => desktopAPI.onDingTalkStatusChanged(listener),
  save: ({ account: clientId, secret: clientSecret, ...bot }) =>
    desktopAPI.saveDingTalkBotConfig({ ...bot, clientId, clientSecret }),
  switchTo: (id, enabled) => desktopAPI.saveDingTalkBotConfig({ id, enabled }),
  remove: (id) => desktopAPI.removeDingTalkBot(id),
  test: (account, secret) => desktopAPI.testDingTalkConnection(account, secret),
  loadBindings: () => desktopAPI.listDingTalkBindings(),
  updateBinding: (change) => desktopAPI.updateDingTalkBinding(change),
  removeBinding: (chatId, botId) => desktopAPI.removeDingTalkBinding(chatId, botId),
};

/** As other bots have it: a code that is being scanned is a way to connect. */
export const weChatConnection = ({ status }: WeChatBridgeState): BotStatus["status"] =>
  status === "waiting_scan" || status === "scanned" ? "connecting" : status;

export const weChat: MessengerPlatform = {
  id: "wechat",
  label: "微信",
  introduction: "用微信扫码登录后，在微信里发消息，这台电脑上的 Agent 就会开始工作，并把结果发回聊天。",
  async loadStatuses() {
    const state = await desktopAPI.getWeChatStatus();
    return { wechat: { ...state, status: weChatConnection(state) } };
  },
  onStatusChanged: (listener) => desktopAPI.onWeChatStatusChanged(listener),
  loadBindings: () => desktopAPI.listWeChatBindings(),
  updateBinding: (change) => desktopAPI.updateWeChatBinding(change),
  removeBinding: (chatId) => desktopAPI.removeWeChatBinding(chatId),
};
