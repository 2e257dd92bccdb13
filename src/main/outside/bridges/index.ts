/**
 * Bots that bring the agents of this computer into chats. Whoever is allowed to write to one commands the computer, so
 * everybody else starts nothing, and the settings show who has tried.
 *
 * A platform (`platform.ts`) only keeps its line and reads its messages. Which people, sessions and turns belong to a
 * chat, and what its commands do, is the same for all (`chat/`), and so are the stored bots and how they run (`bots/`).
 */
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import { rootPlaces } from "@riziro/storage/root";
import { messageOf } from "@riziro/shared";
import type { BotStatus, MessagingPlatform } from "@riziro/shared/messages";
import type { CarriedDocument } from "../../application/backup";
import type { TurnListener } from "../../agents/runs";
import { createBots, type Bots } from "./bots";
import { createBotStore, formOfApps, type AppFields, type BotFileForm } from "./bots/bot-store";
import { registerBotHandlers } from "./bots/handlers";
import { createDingTalk } from "./dingtalk";
import { createFeishu, FEISHU_ADDRESS } from "./feishu";
import { sendAutomationNotices, type AutomationEnd } from "./feishu/automation-notices";
import { createHistoryTool } from "./feishu/history";
import { createSessionMirrors } from "./feishu/mirrors";
import { createAppRegistrations } from "./feishu/registration";
import { createFileTool } from "./file-tool";
import type { Platform, PlatformBot, SentFile } from "./platform";
import type { AgentPlace, BridgesPorts } from "./ports";
import { createSelfHealing } from "./self-healing";
import { createWeChat, formOfWeChat } from "./wechat";
import { createWeChatAccount } from "./wechat/account";

export { DINGTALK_ADDRESS } from "./dingtalk";
export { FEISHU_ADDRESS } from "./feishu";
export { WECHAT_ADDRESS } from "./wechat";

/** In the data folder. */
const fileOf = {
  dingtalk: "dingTalkConfigPath",
  feishu: "feishuConfigPath",
  wechat: "weChatConfigPath",
} as const satisfies Record<MessagingPlatform, keyof typeof rootPlaces>;

const dingTalkApps: AppFields = { account: "clientId", secret: "clientSecret", nameOfFirst: "钉钉助手" };
const feishuApps: AppFields = { account: "appId", secret: "appSecret", nameOfFirst: "飞书助手" };

export function createBridges(ports: BridgesPorts) {
  const { layout, secrets, http, windows, addresses } = ports;
  function botsOn<Place extends PlatformBot>(
    platform: Platform<Place>,
    form: BotFileForm,
    show: (status: BotStatus) => void,
  ): Bots<Place> {
    const { source, label } = platform;
    return createBots({
      ports,
      platform,
      show,
      store: createBotStore({ path: layout[fileOf[source]], label, form, secrets }),
    });
  }
  const dingtalk = botsOn(
    createDingTalk({ http, secrets, address: addresses.dingtalk }),
    formOfApps(dingTalkApps),
    (status) => windows.sendToAll("dingtalk:status-changed", status),
  );
  const feishu = botsOn(
    { ...createFeishu({ http, address: addresses.feishu }), mirrorOf: (sessionId) => mirrors.shownIn(sessionId) },
    formOfApps(feishuApps),
    (status) => {
      windows.sendToAll("feishu:status-changed", status);
      mirrors.botsChanged();
    },
  );
  const wechat = botsOn(createWeChat({ http, address: addresses.wechat }), formOfWeChat, () => weChatAccount.show());
  const weChatAccount = createWeChatAccount({ http, address: addresses.wechat, bots: wechat, windows });
  const platforms = { feishu, dingtalk, wechat };
  const all = Object.values(platforms);
  const selfHealing = createSelfHealing(all, ports.presence);
  const isTriedOut = addresses.feishu !== FEISHU_ADDRESS;
  const registrations = createAppRegistrations({ http, address: addresses.feishu, isTriedOut });
  const mirrors = createSessionMirrors({ ...ports, bots: feishu });

  async function sendFile(sessionId: string, file: SentFile): Promise<string | undefined> {
    const what = file.kind === "image" ? "图片" : "文件";
    for (const bots of all) {
      const chat = bots.followedIn(sessionId);
      if (!chat) continue;
      const place: PlatformBot | undefined = bots.voiceOf(chat.botId);
      const left = `${what}只在电脑上的会话里，请把要点写进回复。`;
      if (!place?.sendFile) return `对方在${bots.label}里，那里收不到${what}。${left}`;
      try {
        await place.sendFile(chat.chatId, file);
        return `${what}已附加到本轮回复，并已发到对方的${bots.label}聊天。`;
      } catch (error) {
        return `${what}没能发到对方的${bots.label}聊天：${messageOf(error)}。${left}`;
      }
    }
    return undefined;
  }

  return {
    async start(): Promise<void> {
      selfHealing.start();
      mirrors.start();
      await Promise.all(all.map((bots) => bots.startAll()));
    },
    stop(): void {
      selfHealing.stop();
      mirrors.close();
      registrations.close();
      weChatAccount.close();
      for (const bots of all) bots.close();
    },
    /** The bots to which people can write now, in words for the person. */
    listening: () =>
      all.flatMap(({ label, statuses }) =>
        Object.values(statuses().bots).flatMap(({ status, botName }) =>
          status === "connected" ? `${label}机器人「${botName}」` : [],
        ),
      ),
    /** What the person prepares before they leave can be begun from the phone. */
    sessionMade: mirrors.ensureGroup,
    companions: [
      mirrors.companion,
      ...all.map(({ source, joinTurn: join }): TurnListener => ({ name: `${source} 聊天`, join })),
    ],
    /** An agent that works for a group can read what was said there before. */
    historyToolsFor({ sessionId }: AgentPlace): AgentTool[] {
      const groups = feishu.chatsOf(sessionId).filter(({ chatType }) => chatType === "group");
      if (!groups.some(({ botId }) => feishu.voiceOf(botId))) return [];
      /** Which of them has asked is certain once the turn runs. */
      function groupServed() {
        const served = feishu.chatServedBy(sessionId);
        const group = groups.find(({ botId, chatId }) => botId === served?.botId && chatId === served.chatId);
        const place = group && feishu.voiceOf(group.botId);
        return place && { ...place, chatId: group.chatId };
      }
      return [createHistoryTool(groupServed)];
    },
    /** Who reads its replies in a chat opens no file on this computer. */
    fileToolsFor: (turn: AgentPlace): AgentTool[] =>
      all.some((bots) => bots.chatsOf(turn.sessionId).length > 0)
        ? [
            createFileTool({
              read: (path) => ports.readFile(path, turn),
              send: (file) => sendFile(turn.sessionId, file),
            }),
          ]
        : [],
    /** To who follows the session in a chat. Gives what its agent is told; undefined when nobody does. */
    sendFile,
    reportAutomation: (end: AutomationEnd) =>
      sendAutomationNotices({ bots: feishu, readMessages: ports.sessions.readMessages }, end),
    /** Where automations can report. */
    listChats: () =>
      feishu
        .listBindings()
        .map(({ botId = "", chatId, chatType, groupName }) => ({ botId, chatId, chatType, groupName })),
    /** For a package: the bots of each platform that is there. */
    carried: all.map((bots): CarriedDocument => ({
      place: rootPlaces[fileOf[bots.source]],
      needsSessions: true,
      besides: bots.bindingsNames,
      join: (packed, { beside }) => bots.join(packed, beside),
    })),
    registerHandlers(messages: PageMessages): void {
      registerBotHandlers(messages, "dingtalk", dingtalk, dingTalkApps);
      registerBotHandlers(messages, "feishu", feishu, feishuApps, registrations);
      registrations.registerHandlers(messages);
      weChatAccount.registerHandlers(messages);
      messages.handle("bots:list-places", () => ({
        workspaces: [...ports.sessions.listWorkspaces()],
        sessions: ports.sessions
          .listSessions(true)
          .filter(({ draft }) => !draft)
          .map(({ id, title, workspaceId }) => ({ id, title, workspaceId: workspaceId ?? undefined })),
      }));
      function botsOfSender(platform: MessagingPlatform, userId: unknown) {
        if (typeof userId !== "string" || !userId) throw new Error("没有指定是谁");
        const bots = Object.hasOwn(platforms, platform) ? platforms[platform] : undefined;
        if (!bots) throw new Error("这个平台还不能使用");
        return bots;
      }
      messages.handle("bots:allow-sender", (_, platform, botId, userId) =>
        botsOfSender(platform, userId).allow(botId, userId),
      );
      messages.handle("bots:decline-sender", (_, platform, botId, userId) =>
        botsOfSender(platform, userId).decline(botId, userId),
      );
    },
  };
}
