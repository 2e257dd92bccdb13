/**
 * Feishu delivers a bot's messages over a line that we open, and shows what the agent does in cards. Pieces that a person
 * writes one after another become one turn. In groups a bot answers whom it knows when they call it.
 */
import { createKeyedQueue } from "@riziro/storage/work";
import { isRecord } from "@riziro/shared";
import { textIn } from "../read-record";
import { placesOf, type PlatformSite } from "../media";
import { usualForm } from "../bots/bot-store";
import type { Hearing, ConnectingBot, Platform, PlatformBot, PlatformParts, ReplyPlace, TurnReply } from "../platform";
import { cardOfAnswer } from "./cards/answer-card";
import { createOpenCards } from "./cards/open-cards";
import { createGroups, isOneToOneGroup, type GroupInfo } from "./groups";
import { openLine } from "./line";
import { readMessageEvent, type LoadResource } from "./message-event";
import { createMessenger } from "./messenger";
import { MOST_CHARACTERS } from "./plain-words";
import { buildPrompt, fetchQuotedMessage } from "./prompt";
import { registerApp } from "./registration";
import { PlatformRefusal } from "../speaking";
import { createFeishuService, FeishuRefusal, requestToken } from "./service";
import { openTurnReply } from "./turn-reply";

const ADDRESS = "https://open.feishu.cn";
const DOMAINS = ["feishu.cn", "larksuite.com", "feishucdn.com", "larksuitecdn.com"];

export type FeishuBotPlace = PlatformBot & ReturnType<typeof connectFeishu>;

export function createFeishu({ http, address: tried }: PlatformParts): Platform<FeishuBotPlace> {
  // Another address can be given to reach the platform elsewhere; it then also goes into the
  // places that count as ours.
  const address = tried || ADDRESS;
  const site = { http, address, isOurs: placesOf(address, DOMAINS) };
  return {
    source: "feishu",
    mostCharacters: MOST_CHARACTERS,
    form: usualForm({ account: "appId", secret: "appSecret", nameOfFirst: "飞书助手" }),
    incomplete: "请先配置 App ID 和 App Secret",
    takesPicturesAlone: true,
    connect: (bot) => connectFeishu(site, bot),
    async test(credentials) {
      try {
        // Asking for a token is enough to test the credentials. The token itself is dropped.
        await requestToken(site, credentials);
      } catch (error) {
        // Only a refusal by the platform is reworded. A network failure passes unchanged, so that
        // it is not mistaken for wrong credentials.
        throw error instanceof FeishuRefusal ? new PlatformRefusal(`飞书 API 错误: ${error.message}`) : error;
      }
      return "连接成功";
    },
    scan: (parts) => registerApp({ http, tried }, parts),
  };
}

/**
 * Everything one bot needs, sharing one service. Messages come in through `open` and `take`, and
 * replies go out through `openReply`; both use the same `groups`, so names learned from what was
 * heard serve for mentions in the answer.
 */
function connectFeishu(site: PlatformSite, { credentials, memory, ownerOf }: ConnectingBot) {
  const service = createFeishuService(site, credentials);
  const messenger = createMessenger(service);
  const groups = createGroups(service);
  const openCards = createOpenCards(service, memory);
  /** `stopHint`: how a turn can be stopped there. */
  function openReply(place: ReplyPlace, stopHint?: string): Promise<TurnReply> {
    const mention = (text: string) => groups.withMentions(text, place.chatId);
    return openTurnReply({ service, messenger, openCards, mention, ...(stopHint && { stopHint }) }, place);
  }
  const arriving = createKeyedQueue();
  /** People whose names were asked for: not every app may know them. */
  const asked = new Set<string>();

  const load: LoadResource = (messageId, key, type) =>
    service.download(
      `/open-apis/im/v1/messages/${encodeURIComponent(messageId)}/resources/${encodeURIComponent(key)}?type=${type}`,
    );
  // The bot's id is looked up at each reading. The same event can therefore give another text once
  // the id is known, and `take` relies on that.
  const readEvent = (event: unknown) => readMessageEvent(event, { botOpenId: groups.botOpenId(), load });

  /** The bot's own name is only known when the platform has told it. */
  async function learnBot(): Promise<string | undefined> {
    // Does not reject: a bot that does not know itself can still talk to single people, so the
    // line stays open and the result is at most a warning to show.
    try {
      const openId = await groups.learnBot();
      if (!openId) console.warn("[飞书 Bridge] 未能获取 Bot open_id，群聊 @Bot 检测将使用回退策略");
      return undefined;
    } catch (error) {
      const warning = explainBotInfo(error);
      if (warning) console.warn(`[飞书 Bridge] ${warning}`);
      else console.warn("[飞书 Bridge] 获取 Bot info 失败（非致命）:", error);
      return warning;
    }
  }

  // Decides whether a message is meant for the bot and passes it on with names. What no person has
  // said ends at once.
  async function take(event: unknown, hear: Hearing["hear"]): Promise<void> {
    const found = readEvent(event);
    if (!found) return;
    const { message, mentions } = found;
    const { chatId, senderId } = message;
    // A chat without a stated kind is treated as a private one.
    if (message.chatType !== "group") {
      // The settings show by name who writes here.
      if (!asked.has(senderId)) await groups.personName(senderId);
      // Noted also when no name was found, so that a missing permission does not cost a request
      // for each message.
      asked.add(senderId);
      return hear({ ...message, senderName: groups.knownName(senderId) });
    }
    // Comes first, because it may learn the bot's id, which the steps below use.
    const isCalled = await groups.isBotMentioned(mentions);
    // For a message that calls the bot the group only adds a name, so an older entry will do.
    // Otherwise the group decides whether the message is dropped, and it is worth waiting for.
    const group = await (isCalled ? groups.find(chatId) : groups.findSurely(chatId));
    const people = { senderId, ownerId: ownerOf(chatId), botOpenId: groups.botOpenId() };
    // Without a call, a message counts only where the writer is alone with the bot.
    if (!isCalled && !isOneToOneGroup(group, people)) return;
    // The bot's own name may have been learned just now.
    await hear({
      ...(readEvent(event) ?? found).message,
      groupName: group?.name,
      senderName: groups.knownName(senderId),
    });
  }

  return {
    service,
    messenger,
    groups,
    openReply,
    say: messenger.sendText,
    sendFile: messenger.sendFile,
    // Reads a stored event again in the same way, without asking who was called and without
    // handing it on.
    read: (record: unknown) => readEvent(record)?.message,
    sendCard: messenger.sendCard,
    draw: cardOfAnswer,
    beginReply: (place) => openReply(place),
    async promptFor(message, { text, attachments }) {
      const { chatId, chatType, senderId, senderName, repliesTo } = message;
      // A quoted message is fetched only when there is one, and its writer's name is looked up
      // further below only when the writer is known.
      const quoted = repliesTo ? await fetchQuotedMessage(service, repliesTo) : undefined;
      const senderOf = quoted?.senderOpenId;
      const group = chatType === "group" ? await groups.find(chatId) : undefined;
      return buildPrompt({
        context: {
          chat_id: chatId,
          chat_type: chatType,
          group_name: group?.name,
          sender_id: senderId,
          sender_name: senderName ?? groups.knownName(senderId),
        },
        quoted: quoted && { ...quoted, senderName: senderOf && (await groups.personName(senderOf)) },
        attachments,
        groupExtra: group && describeGroup(group),
        userText: text,
      });
    },
    async open({ hear, lost }) {
      const line = await openLine(site, credentials(), {
        lost,
        async hear({ header, event }) {
          // Other events end here without an error, so the line still confirms them and they do
          // not come again.
          if (textIn(header, "event_type") !== "im.message.receive_v1") return;
          const chatId = isRecord(event) ? textIn(event.message, "chat_id") : "";
          // A failure is logged and goes no further, because the line needs a `hear` that does not
          // reject. The event is then confirmed all the same, so it is not delivered a second
          // time.
          await arriving
            .run(chatId, () => take(event, hear))
            .catch((error: unknown) => {
              console.error("[飞书 Bridge] 处理消息异常:", error);
            });
        },
      });
      // Not awaited, so cards left from before do not delay the new line.
      void openCards.closeLeft();
      return { ...line, warning: await learnBot() };
    },
  } satisfies PlatformBot & Record<string, unknown>;
}

/**
 * Turns a refusal into advice that a person can follow. Undefined means there is none, and
 * `learnBot` then logs the error itself.
 */
function explainBotInfo(error: unknown): string | undefined {
  if (!(error instanceof FeishuRefusal)) return undefined;
  const { code, said } = error;
  // The words are checked beside the code: "Bot is disabled" fits the pattern whatever number
  // comes with it.
  if (code === 11205 || /bot.*(disabled|not enabled)|not.*activate/i.test(said)) {
    return "应用还没有启用机器人能力：请在飞书开放平台添加“机器人”，然后发布新版本。";
  }
  if (code === 99991672 || code === 99991679) return "应用缺少权限：请在飞书开放平台开通所需权限，然后发布新版本。";
  return undefined;
}

function describeGroup({ name, description, userCount, members }: GroupInfo): string {
  // Keeps the prompt short in large groups: of 45 members 30 are named and "等" follows, while the
  // count still tells how many there are.
  const listed = members.slice(0, 30).map((member) => member.name);
  return [
    `群名: ${name}`,
    ...(description ? [`群描述: ${description}`] : []),
    `成员${userCount === undefined ? "" : `（${userCount} 人）`}: ${listed.join("、")}${members.length > 30 ? " 等" : ""}`,
    "回复里写 @名字 可以提醒成员。需要更早的群聊内容时，使用 fetch_group_chat_history 工具。",
  ].join("\n");
}
