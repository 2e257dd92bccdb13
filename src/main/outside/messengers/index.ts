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
import type { MessagingPlatform } from "@riziro/shared/bots";
import type { CarriedDocument } from "../../application/backup";
import type { TurnListener } from "../../agents/runs";
import { createBots, type Bots } from "./bots";
import { registerBotHandlers } from "./bots/handlers";
import { createDingTalk } from "./dingtalk";
import { createFeishu } from "./feishu";
import { sendAutomationNotices, type AutomationEnd } from "./feishu/automation-notices";
import { historyToolsFor } from "./feishu/history";
import { createSessionMirrors } from "./feishu/mirrors";
import { createFileTool } from "./file-tool";
import type { PlatformBot, SentFile } from "./platform";
import type { AgentPlace, MessengersPorts } from "./ports";
import { createSelfHealing } from "./self-healing";
import { createWeChat } from "./wechat";

export function createMessengers(ports: MessengersPorts) {
  const on = (platform: MessagingPlatform) => ({ ...ports, address: ports.addresses[platform] });
  const feishu = createBots({
    ports,
    platform: { ...createFeishu(on("feishu")), mirrorOf: (sessionId) => mirrors.shownIn(sessionId) },
    changed: () => mirrors.botsChanged(),
  });
  const platforms = {
    feishu,
    wechat: createBots({ ports, platform: createWeChat(on("wechat")) }),
    dingtalk: createBots({ ports, platform: createDingTalk(on("dingtalk")) }),
  } satisfies Record<MessagingPlatform, Bots>;
  const all = Object.values(platforms);
  const selfHealing = createSelfHealing(all, ports.presence);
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
      for (const bots of all) bots.close();
    },
    /** The bots to which people can write now, in words for the person. */
    listening: () =>
      all.flatMap(({ label, shown }) =>
        shown().bots.flatMap(({ status, name }) => (status === "connected" ? `${label}机器人「${name}」` : [])),
      ),
    /** What the person prepares before they leave can be begun from the phone. */
    sessionMade: mirrors.ensureGroup,
    companions: [
      mirrors.companion,
      ...all.map(({ source, joinTurn: join }): TurnListener => ({ name: `${source} 聊天`, join })),
    ],
    historyToolsFor: ({ sessionId }: AgentPlace): AgentTool[] => historyToolsFor(feishu, sessionId),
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
      place: rootPlaces[`${bots.source}BotsPath`],
      needsSessions: true,
      besides: bots.bindingsNames,
      join: (packed, { beside }) => bots.join(packed, beside),
    })),
    registerHandlers: (messages: PageMessages) => registerBotHandlers(messages, platforms, ports.sessions),
  };
}
