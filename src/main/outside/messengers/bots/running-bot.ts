/** One bot: its line to the platform, who has tried to use it, and its chats. */
import { foreignName, messageOf, startWatch } from "@riziro/shared";
import { messagingPlatforms } from "@riziro/shared/bots";
import type { BotStatus, RefusedSender } from "@riziro/shared/messages";
import { createChats } from "../chat";
import type { BotLine, HeardMessage, Platform, PlatformBot } from "../platform";
import type { MessengersPorts } from "../ports";
import { PlatformRefusal } from "../speaking";
import type { Bindings } from "./bindings";
import type { BotStore } from "./bot-store";
import type { Inbox } from "./inbox";
import type { Outbox } from "./outbox";
import type { BotPeople } from "./people";

const MOST_REFUSED = 20;
/** A line that has held this long is opened again at once. */
const HELD_MS = 60_000;
const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 60_000;
/** What only the person can mend fails each time, and their platform would count that. */
const LONGEST_PATIENCE_MS = 60 * 60_000;

export type RunningBot<Place extends PlatformBot> = ReturnType<typeof createRunningBot<Place>>;

interface RunningBotParts<Place extends PlatformBot> {
  ports: MessengersPorts;
  platform: Platform<Place>;
  store: BotStore;
  bindings: Bindings;
  inbox: Inbox;
  outbox: Outbox;
  place: Place;
  people: BotPeople;
  changed(): void;
}

export function createRunningBot<Place extends PlatformBot>(id: string, parts: RunningBotParts<Place>) {
  const { ports, platform, store, bindings, inbox, outbox, place, people, changed } = parts;
  const bot = () => store.known(id);
  const platformName = messagingPlatforms[platform.source];
  const log = (text: string) => console.info(`[${platformName} Bridge/${store.find(id)?.name ?? id}] ${text}`);
  const refused = new Map<string, RefusedSender>();
  const chats = createChats({
    ports,
    platform,
    place,
    bot,
    bindings,
    inbox,
    outbox,
    log,
    setDefaultWorkspace(defaultWorkspaceId) {
      store.change(id, { defaultWorkspaceId });
      changed();
    },
    admitted({ chatId, chatType, senderId, senderName }: HeardMessage) {
      const isGroup = chatType === "group";
      // A group that showed this computer's work to somebody else can still be written in.
      if (!isGroup || people.readerOf(chatId) !== undefined) people.learnReader(chatId, senderId);
      // Who was shut out for a while has their chat again.
      const binding = isGroup ? undefined : bindings.get(chatId);
      if (binding && binding.userId !== senderId) bindings.put({ ...binding, userId: senderId });
      if (platform.waitsForWord) void outbox.resume();
      if (people.learn(senderId, senderName)) changed();
    },
    refused({ senderId: userId, senderName: name }: HeardMessage) {
      log(`已忽略未获允许的发送者: ${name ?? ""} (${userId || "平台没有给出 ID"})`);
      if (userId === "" || people.isDeclined(userId)) return;
      refused.delete(userId);
      refused.set(userId, { userId, name: foreignName(name) || undefined, at: Date.now() });
      if (refused.size > MOST_REFUSED) refused.delete(refused.keys().next().value!);
      changed();
    },
  });

  let state: Pick<BotStatus, "status" | "errorMessage" | "warningMessage"> = { status: "disconnected" };
  let line: BotLine | undefined;
  /** Of the latest start or stop: what an earlier one still brings is too late. */
  let order = {};
  /** Before the next line, when one after the other is dropped or cannot be opened. */
  let pauseMs = 0;
  let reopening: NodeJS.Timeout | undefined;
  /** How often the platform has refused it in a row. */
  let refusals = 0;
  let failedAt = 0;
  function show(next: typeof state): void {
    state = next;
    changed();
  }
  function closeLine(): object {
    clearTimeout(reopening);
    line?.close();
    line = undefined;
    return (order = {});
  }

  function fail(errorMessage: string, isRefused = false): void {
    refusals = isRefused ? refusals + 1 : 0;
    failedAt = Date.now();
    show({ status: "error", errorMessage });
    log(`连接失败: ${errorMessage}`);
    if (refusals !== 1) return;
    // Only the person can mend it, and they may be far from the settings.
    const title = `${platformName}机器人「${bot().name}」收不到消息了`;
    ports.tellPerson({ title, body: errorMessage, platform: platform.source });
  }

  const nextPause = () => Math.min(Math.max(pauseMs * 2, FIRST_PAUSE_MS), LONGEST_PAUSE_MS);
  function openAfter(ms: number): void {
    pauseMs = ms;
    reopening = setTimeout(() => void start().catch(() => {}), ms);
  }

  async function start(): Promise<void> {
    const mine = closeLine();
    show({ status: "connecting" });
    const age = startWatch();
    try {
      const opened = await place.open({
        hear: chats.hear,
        lost(failure) {
          if (order !== mine) return;
          if (failure !== undefined) {
            closeLine();
            return fail(failure);
          }
          closeLine();
          openAfter(age() > HELD_MS ? 0 : nextPause());
          show({ status: "connecting" });
          log(`连接已断开，${pauseMs / 1000} 秒后重新连接`);
        },
      });
      if (order !== mine) return opened.close();
      line = opened;
      refusals = 0;
      await outbox.resume();
      if (order !== mine) return;
      chats.resume();
      show({ status: "connected", warningMessage: opened.warning });
      log("连接已建立");
    } catch (error) {
      if (order !== mine) return;
      const isRefused = error instanceof PlatformRefusal;
      fail(messageOf(error), isRefused);
      if (!isRefused) openAfter(nextPause());
      throw error;
    }
  }

  return {
    place,
    start,
    /** The bot's line has failed. After a refusal it is left alone for longer each time. */
    isToBeTriedAgain(): boolean {
      const pause = refusals > 1 ? Math.min(LONGEST_PAUSE_MS * 2 ** (refusals - 1), LONGEST_PATIENCE_MS) : 0;
      return state.status === "error" && Date.now() - failedAt >= pause;
    },
    beginTurn: chats.beginTurn,
    chatOf: chats.chatOf,
    askedIn: chats.askedIn,
    orderedIn: chats.orderedIn,
    /** A turn that a chat has begun goes on, and its reply still arrives. */
    stop(): void {
      closeLine();
      chats.pause();
      show({ status: "disconnected" });
      log("已停止");
    },
    close(): void {
      closeLine();
      chats.close();
    },
    status: (): BotStatus => ({
      ...state,
      hasOwners: bindings.list().some(({ userId }) => userId !== ""),
      refusedSenders: [...refused.values()].reverse(),
    }),
    decline(userId: string): void {
      people.decline(userId);
      refused.delete(userId);
      changed();
    },
    /** These people may use the bot now. */
    admitted(userIds: readonly string[]): void {
      for (const userId of userIds) {
        people.learn(userId, refused.get(userId)?.name);
        refused.delete(userId);
      }
      people.admit(userIds);
      changed();
    },
  };
}
