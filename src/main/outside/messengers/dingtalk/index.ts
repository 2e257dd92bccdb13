/**
 * DingTalk delivers a bot's messages over a line that we open. Answers go to an address that comes with each message and
 * holds for a while. A run that lasts longer answers through the robot's own interface.
 */
import { askService } from "@riziro/desktop/network";
import { asText, isRecord, messageOf } from "@riziro/shared";
import { usualForm } from "../bots/bot-store";
import { placesOf } from "../media";
import type { ConnectingBot, Platform, PlatformBot, PlatformParts } from "../platform";
import { answerIn } from "../read-record";
import { openSealedChats } from "../sealed-chats";
import { createSpeaking, PlatformRefusal } from "../speaking";
import { createRobot } from "./robot";
import { readRobotMessage } from "./robot-message";
import { openStream, ROBOT_MESSAGES } from "./stream";

const ADDRESS = "https://api.dingtalk.com";
/** Media lie with the cloud of the same company. */
const DOMAINS = ["dingtalk.com", "aliyuncs.com", "alicdn.com"];
const MOST_CHARACTERS = 5000;
/** An answer is on its way for a while. */
const SPARE_MS = 30_000;
const TOO_FAST = [130101, 90018];

/** Where a chat is answered. */
interface ReplyAddress {
  webhook: string;
  /** When the webhook runs out. */
  until: number;
  /** The person of a chat of two, who can be written to without a webhook. Blank for a group. */
  staffId: string;
}

function readAddress(stored: unknown): ReplyAddress | undefined {
  if (!isRecord(stored) || typeof stored.webhook !== "string") return undefined;
  const { webhook, until, staffId } = stored;
  return { webhook, until: Number(until) || 0, staffId: asText(staffId) };
}

export function createDingTalk({ http, secrets, address: tried }: PlatformParts): Platform {
  const address = tried || ADDRESS;
  const site = { http, address, isOurs: placesOf(address, DOMAINS) };

  function connect({ credentials, memory }: ConnectingBot): PlatformBot {
    const robot = createRobot(site, credentials);
    const { download } = robot;
    const webhooks = openSealedChats({ memory, secrets, field: "replyAddresses", read: readAddress });

    async function post(chatId: string, content: string): Promise<void> {
      const address = webhooks.get(chatId);
      if (!address) throw new PlatformRefusal("还没有这个聊天的回复地址。请先在那里给机器人发一条消息");
      const { webhook, until, staffId } = address;
      if (Date.now() > until - SPARE_MS) return robot.write({ chatId, staffId }, content);
      const answer = await askService(
        http,
        {
          url: webhook,
          method: "POST",
          headers: { "content-type": "application/json" },
          body: JSON.stringify({ msgtype: "text", text: { content } }),
        },
        [],
      );
      if (!answer.isSuccess) throw new Error(`HTTP ${answer.status}`);
      // The platform's refusals come as successes.
      const { errcode, errmsg } = answerIn(answer);
      const refusal = `${String(errmsg)} (${String(errcode)})`;
      if (TOO_FAST.includes(Number(errcode))) throw new Error(refusal);
      if (errcode) throw new PlatformRefusal(refusal);
    }

    return {
      say: createSpeaking(MOST_CHARACTERS, (chatId, piece) => () => post(chatId, piece)),
      read: (record) => readRobotMessage(record, download)?.message,
      admitted({ chatId, chatType, senderId, record }) {
        const { webhook, until } = readRobotMessage(record, download)!;
        const staffId = chatType === "group" ? "" : senderId;
        if (site.isOurs(webhook)) webhooks.set(chatId, { webhook: webhook.href, until, staffId });
      },
      open: ({ hear, lost }) =>
        openStream(site, credentials(), {
          topics: [ROBOT_MESSAGES],
          lost,
          async hear(data) {
            const message = readRobotMessage(data, download)?.message;
            if (message) await hear(message);
          },
        }),
    };
  }

  return {
    source: "dingtalk",
    mostCharacters: MOST_CHARACTERS,
    form: usualForm({ account: "clientId", secret: "clientSecret", nameOfFirst: "钉钉助手" }),
    incomplete: "请先配置 Client ID 和 Client Secret",
    titleOfSessions: (botName) => `钉钉-${botName}会话`,
    connect,
    async test(credentials) {
      // Without the topic of messages: this line would take some away from the one that is used.
      const opening = openStream(site, credentials, { topics: [], hear: async () => {}, lost() {} });
      const line = await opening.catch((error: unknown) => {
        // The settings put words of their own in front of the reason.
        throw new Error(messageOf(error), { cause: error });
      });
      line.close();
      return "连接成功！Stream 通道已验证。";
    },
  };
}
