/** One account, whose owner may always write to it. */
import { isRecord } from "@riziro/shared";
import type { Bot, BotFileForm } from "../bots/bot-store";
import { asText } from "../read-record";

export const WECHAT_BOT = "wechat";

/**
 * The file keeps the owner apart from the others who may write, and the bot has them in one list.
 * With owner "o" and stored ids ["a", "o"], `read` gives ["o", "a"] and `write` stores ["a"].
 */
export const formOfWeChat: BotFileForm = {
  onlyId: WECHAT_BOT,
  read(stored) {
    if (!isRecord(stored)) throw new Error("不是微信配置");
    const { enabled, credentials, defaultWorkspaceId, allowedUserIds } = stored;
    // Matches what `write` leaves when there is no bot: credentials of null.
    if (!isRecord(credentials)) return { bots: [] };
    const ownerId = asText(credentials.ilinkUserId);
    // Entries that are no text are dropped here. Below, the set removes doubles and the filter
    // blank ids, such as that of a missing owner.
    const others = Array.isArray(allowedUserIds) ? allowedUserIds.filter((id) => typeof id === "string") : [];
    const bot: Bot = {
      ...{ id: WECHAT_BOT, name: "微信", enabled: enabled === true, ownerId },
      account: asText(credentials.ilinkBotId),
      secret: asText(credentials.botToken),
      address: asText(credentials.baseUrl),
      defaultWorkspaceId: asText(defaultWorkspaceId) || undefined,
      allowedUserIds: [...new Set([ownerId, ...others])].filter(Boolean),
    };
    return { bots: [bot] };
  },
  write([bot]) {
    if (!bot) return { enabled: false, credentials: null };
    const { enabled, account: ilinkBotId, secret: botToken, address: baseUrl = "", ownerId: ilinkUserId = "" } = bot;
    return {
      enabled,
      credentials: { botToken, ilinkBotId, baseUrl, ilinkUserId },
      defaultWorkspaceId: bot.defaultWorkspaceId,
      allowedUserIds: bot.allowedUserIds.filter((id) => id !== ilinkUserId),
    };
  },
};
