/** One account, whose owner is not listed among those who may write to it. */
import { asText, isRecord } from "@riziro/shared";
import type { BotFileForm } from "../bots/bot-store";

const ONLY_ID = "wechat";

/**
 * `read` and `write` mirror each other, with the field names of the file on one side and those of
 * a bot on the other. Missing text becomes blank instead of failing.
 */
export const formOfWeChat: BotFileForm = {
  onlyId: ONLY_ID,
  read(stored) {
    if (!isRecord(stored)) throw new Error("不是微信配置");
    const { enabled, credentials, defaultWorkspaceId, allowedUserIds } = stored;
    // No credentials means no bot, which is also how `write` stores an empty list.
    if (!isRecord(credentials)) return { bots: [] };
    const bot = {
      id: ONLY_ID,
      name: "微信",
      enabled: enabled === true,
      ownerId: asText(credentials.ilinkUserId),
      account: asText(credentials.ilinkBotId),
      secret: asText(credentials.botToken),
      address: asText(credentials.baseUrl),
      defaultWorkspaceId: asText(defaultWorkspaceId) || undefined,
      allowedUserIds: Array.isArray(allowedUserIds) ? allowedUserIds.filter((id) => typeof id === "string") : [],
    };
    return { bots: [bot] };
  },
  write([bot]) {
    if (!bot) return { enabled: false, credentials: null };
    const { enabled, account, secret: botToken, address: baseUrl = "", ownerId = "", defaultWorkspaceId } = bot;
    // The owner is kept under `ilinkUserId` alone: with owner `a` and allowed `a, b`, the list in
    // the file is `b`.
    return {
      enabled,
      credentials: { botToken, ilinkBotId: account, baseUrl, ilinkUserId: ownerId },
      ...(defaultWorkspaceId && { defaultWorkspaceId }),
      allowedUserIds: bot.allowedUserIds.filter((id) => id !== ownerId),
    };
  },
};
