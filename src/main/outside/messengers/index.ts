/**
 * Bots that bring the agents of this computer into chats. Whoever is allowed to write to one commands the computer, so
 * everybody else starts nothing, and the settings show who has tried.
 *
 * One of them sits at this computer (`bots/access.ts`): what is done here is shown to them alone. What a chat has to get in
 * any case lies on the disk until it is there (`bots/outbox.ts`).
 *
 * A platform (`platform.ts`) only keeps its line and reads its messages. Which people, sessions and turns belong to a
 * chat, and what its commands do, is the same for all (`chat/`), and so are the stored bots and how they run (`bots/`).
 */
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import { rootPlaces } from "@riziro/storage/root";
import type { MessagingPlatform } from "@riziro/shared/bots";
import type { CarriedDocument } from "../../application/backup";
import type { TurnListener } from "../../agents/runs";
import { createBots, type Bots } from "./bots";
import { registerBotHandlers } from "./bots/handlers";
import { createDingTalk } from "./dingtalk";
import { createFeishu } from "./feishu";
import { historyToolsFor } from "./feishu/history";
import { createSessionMirrors } from "./feishu/mirrors";
import { createFileSending } from "./files";
import { createChatNotices } from "./notices";
import type { AgentPlace, MessengersPorts } from "./ports";
import { createSelfHealing } from "./self-healing";
import { createWeChat } from "./wechat";

export type { ChatNotices } from "./notices";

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

  const files = createFileSending(all, ports.readFile);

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
      ...all.map(({ source, beginTurn: begin }): TurnListener => ({ name: `${source} 聊天`, begin })),
      // The mirror does not repeat what a chat has asked for.
      mirrors.companion,
    ],
    historyToolsFor: ({ sessionId }: AgentPlace): AgentTool[] => historyToolsFor(feishu, sessionId),
    fileToolsFor: files.toolsFor,
    sendFile: files.send,
    notices: createChatNotices(platforms, ports),
    /** For a package: the bots of each platform that is there. */
    carried: all.map((bots): CarriedDocument => ({
      place: rootPlaces[`${bots.source}BotsPath`],
      needsSessions: true,
      besides: bots.carriedNames,
      merge: (packed, { beside }) => bots.merge(packed, beside),
    })),
    registerHandlers: (messages: PageMessages) => registerBotHandlers(messages, platforms, ports.sessions),
  };
}
