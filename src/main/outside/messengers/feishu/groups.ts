/** Who sits in a group, and whether what is said there is meant for the bot. */
import { isRecord } from "@riziro/shared";
import { textIn } from "../read-record";
import type { Mention } from "./message-event";
import { insist, PlatformRefusal } from "../speaking";
import { dataOf, type FeishuService } from "./service";

/**
 * Members and names may be out of date for as long as this.
 */
const GROUP_LIFETIME_MS = 5 * 60_000;

export interface GroupInfo {
  name: string;
  description?: string | undefined;
  /** The first hundred of them. */
  members: readonly { openId: string; name: string }[];
  /** How many people there are, as far as the platform says it. */
  userCount?: number | undefined;
  /**
   * In milliseconds. `load` takes an entry as fresh until its lifetime has passed, but an older
   * one stays as the fallback of `find` and `findSurely`.
   */
  cachedAt: number;
}

export type Groups = ReturnType<typeof createGroups>;

/**
 * Holds what is known about groups, people and the bot for one connection. `load` fills both maps,
 * `personName` adds single people, and `withMentions` and `knownName` read without asking, so they
 * know only what was loaded before.
 */
export function createGroups({ ask }: Pick<FeishuService, "ask">) {
  const groups = new Map<string, GroupInfo>();
  const names = new Map<string, string>();
  let botOpenId: string | undefined;

  async function membersOf(chatId: string): Promise<GroupInfo["members"]> {
    const query = { member_id_type: "open_id", page_size: 100 };
    // A refusal leaves the list empty and the group usable, for the platform may give the group
    // but not its members. Any other failure goes on to `load`, so that an empty list is not
    // cached because the network was away.
    const answer = await ask(`/open-apis/im/v1/chats/${encodeURIComponent(chatId)}/members`, { query }).catch(
      (error: unknown) => {
        console.warn("[飞书 Bridge] 获取群成员列表失败:", error);
        if (!(error instanceof PlatformRefusal)) throw error;
      },
    );
    // Whoever lacks an id or a name is left out, since a mention needs both.
    return listIn(answer).flatMap((item) => {
      const [openId, name] = [textIn(item, "member_id"), textIn(item, "name")];
      return openId && name ? { openId, name } : [];
    });
  }

  async function personName(openId: string): Promise<string> {
    const known = names.get(openId);
    if (known) return known;
    const query = { user_id_type: "open_id" };
    const answer = await ask(`/open-apis/contact/v3/users/${encodeURIComponent(openId)}`, { query }).catch(
      (error: unknown) => console.warn("[飞书 Bridge] 获取用户信息失败:", error),
    );
    const name = answer && textIn(dataOf(answer).user, "name");
    if (name) names.set(openId, name);
    // The start of the id stands in for the name but is not remembered, so the next call asks
    // again: "ou_123456789" is shown as "ou_12345".
    return name || openId.slice(0, 8);
  }

  // Rejects when the group cannot be had, and leaves the older entry in place for the callers that
  // fall back on it.
  async function load(chatId: string): Promise<GroupInfo> {
    const known = groups.get(chatId);
    if (known && Date.now() - known.cachedAt < GROUP_LIFETIME_MS) return known;
    try {
      const path = `/open-apis/im/v1/chats/${encodeURIComponent(chatId)}`;
      const [answer, members] = await Promise.all([ask(path), membersOf(chatId)]);
      const chat = dataOf(answer);
      // Number(null) would be 0, a false count. Turning null into undefined gives NaN instead,
      // which the next line takes as unknown, while "2" becomes 2.
      const count = Number(chat.user_count ?? undefined);
      const userCount = Number.isFinite(count) ? count : undefined;
      if (userCount === undefined) {
        console.warn(
          `[飞书 Bridge] chat.get 未返回 user_count（chatId=${chatId}）——请确认已申请并发布 im:chat 权限（读取群基础信息），否则「仅你和 Bot 的群」无法免 @ 续聊。`,
        );
      }
      const description = textIn(chat, "description") || undefined;
      const group = { name: textIn(chat, "name") || "未知群组", description, members, userCount };
      for (const { openId, name } of members) names.set(openId, name);
      const found = { ...group, cachedAt: Date.now() };
      groups.set(chatId, found);
      return found;
    } catch (error) {
      console.warn("[飞书 Bridge] 获取群聊信息失败:", error);
      throw error;
    }
  }

  const groupsApi = {
    personName,
    knownName: (openId: string) => names.get(openId),
    botOpenId: () => botOpenId,

    /** Rejects with what keeps the bot from knowing itself. */
    async learnBot(): Promise<string | undefined> {
      const answer = await ask("/open-apis/bot/v3/info/");
      // Accepts the bot beside the data or within it. An answer without an id does not wipe out
      // the one already known.
      botOpenId = textIn(answer.bot, "open_id") || textIn(dataOf(answer).bot, "open_id") || botOpenId;
      return botOpenId;
    },

    /** As it was known last, when the platform does not tell. */
    find: (chatId: string): Promise<GroupInfo | undefined> => load(chatId).catch(() => groups.get(chatId)),
    /** Waits for a network that is away: whether a message is meant for the bot can hang on it. */
    findSurely: (chatId: string): Promise<GroupInfo | undefined> =>
      insist(() => load(chatId)).catch(() => groups.get(chatId)),

    async isBotMentioned(mentions: readonly Mention[]): Promise<boolean> {
      // A call to everybody is not a call to the bot. When nothing else remains, the platform is
      // not even asked.
      const people = mentions.filter(({ openId }) => openId && openId !== "all");
      if (people.length === 0) return false;
      // The id may be missing because asking failed when the line was opened. If it fails again,
      // the message counts as not calling the bot.
      if (!botOpenId) {
        await groupsApi
          .learnBot()
          .catch((error: unknown) => console.warn("[飞书 Bridge] 延迟获取 Bot info 失败:", error));
      }
      if (botOpenId && people.some(({ openId }) => openId === botOpenId)) return true;
      const listed = people.map(({ name, openId }) => `${name}(${openId})`).join(", ");
      if (botOpenId) console.info(`[飞书 Bridge] @Bot 未匹配 — botOpenId=${botOpenId}, mentions=[${listed}]`);
      else console.warn(`[飞书 Bridge] botOpenId 未获取，无法精确匹配，跳过消息（mentions: ${listed}）`);
      return false;
    },

    /** Names behind an "@" become mentions, as far as the group's people are known. */
    withMentions(text: string, chatId: string): string {
      // The bot is left out so that it does not mention itself. A group that was never loaded
      // gives no names, and the text stays as it is.
      const members = groups.get(chatId)?.members.filter(({ openId }) => openId !== botOpenId) ?? [];
      // Of two members with the same name, the later one is mentioned.
      const byName = new Map(members.map(({ name, openId }) => [name, openId]));
      // Without names the pattern would match a bare "@" and put an empty mention in its place.
      if (byName.size === 0) return text;
      // A pattern takes the first alternative that fits, so "张三丰" has to stand before "张三".
      const longestFirst = [...byName.keys()].sort((one, other) => other.length - one.length).map(escaped);
      return text.replace(new RegExp(`@(${longestFirst.join("|")})(?![A-Za-z0-9_])`, "g"), (_, name: string) => {
        return `<at id=${byName.get(name)}>${name}</at>`;
      });
    },
  };
  return groupsApi;
}

/**
 * Names are free text: "A.B" has to match its dot and not any character, and a lone bracket would
 * make the pattern invalid.
 */
const escaped = (name: string) => name.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`);

/** Nobody needs to be called by name where only two are. */
export function isOneToOneGroup(
  group: GroupInfo | undefined,
  { senderId, ownerId, botOpenId }: { senderId: string; ownerId: string | undefined; botOpenId: string | undefined },
): boolean {
  // An owner other than the writer proves a second person, whatever the count says. An owner that
  // is "unknown" proves nothing.
  if (ownerId && ownerId !== "unknown" && ownerId !== senderId) return false;
  if (!group) return false;
  // The count is compared with one because it is taken to cover people without the bot.
  if (group.userCount !== undefined) return group.userCount === 1;
  // Without a count the members decide. While the bot's own id is unknown it is not filtered out,
  // and a list that was refused is empty; both end in false, so the bot stays silent when in
  // doubt.
  const others = group.members.filter(({ openId }) => openId !== botOpenId);
  return others.length === 1 && others[0]!.openId === senderId;
}

/**
 * Anything without a list of items gives an empty one, also the undefined left by a request that
 * failed.
 */
export const listIn = (answer: unknown): Record<string, unknown>[] => {
  const items = isRecord(answer) ? dataOf(answer).items : undefined;
  return Array.isArray(items) ? items.filter(isRecord) : [];
};
