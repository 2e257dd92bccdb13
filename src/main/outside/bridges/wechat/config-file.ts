/** One account, whose owner may always write to it. */
import { asText, isRecord } from "@riziro/shared";
import type { WeChatConfig } from "@riziro/shared/messages";
import type { Bot, BotFileForm } from "../bots/bot-store";

export const WECHAT_BOT = "wechat";

/**
 * A file without credentials reads as no bot, and no bot is written with credentials of null, so
 * the two directions agree on what logged out looks like.
 */
export const formOfWeChat: BotFileForm = {
  onlyId: WECHAT_BOT,
  read(stored) {
    if (!isRecord(stored)) throw new Error("不是微信配置");
    const { enabled, credentials, defaultWorkspaceId, allowedUserIds } = stored;
    if (!isRecord(credentials)) return { bots: [] };
    const ownerId = asText(credentials.ilinkUserId);
    const others = Array.isArray(allowedUserIds) ? allowedUserIds.filter((id) => typeof id === "string") : [];
    // The owner joins the allowed people here, and configOf takes them out again for pages and the
    // file. With owner "u1" and a stored list of ["u2", "u1"], the bot holds ["u1", "u2"] and
    // ["u2"] is written back.
    const bot: Bot = {
      id: WECHAT_BOT,
      name: "微信",
      enabled: enabled === true,
      ownerId,
      account: asText(credentials.ilinkBotId),
      secret: asText(credentials.botToken),
      address: asText(credentials.baseUrl),
      defaultWorkspaceId: asText(defaultWorkspaceId) || undefined,
      allowedUserIds: [...new Set([ownerId, ...others])].filter(Boolean),
    };
    return { bots: [bot] };
  },
  write([bot]) {
    const config = configOf(bot);
    // configOf leaves the token out, so it has to be added here, or the next read would find an
    // account without its secret.
    return { ...config, credentials: bot ? { botToken: bot.secret, ...config.credentials } : null };
  },
};

/** As pages see it: the secret stays in the file. */
export function configOf(bot: Bot | undefined): WeChatConfig {
  if (!bot) return { enabled: false, credentials: null };
  const { enabled, account: ilinkBotId, address: baseUrl = "", ownerId: ilinkUserId = "", defaultWorkspaceId } = bot;
  return {
    enabled,
    credentials: { ilinkBotId, baseUrl, ilinkUserId },
    ...(defaultWorkspaceId && { defaultWorkspaceId }),
    allowedUserIds: bot.allowedUserIds.filter((id) => id !== ilinkUserId),
  };
}
