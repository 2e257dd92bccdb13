/** What a page sends about a bot, read field by field. */
import { isRecord } from "@riziro/shared";
import { textIn } from "../read-record";
import type { BotInput } from "./bot-store";

/**
 * One that the page leaves out is missing from the result too, while one sent blank is there as
 * undefined.
 */
const CHOICES = ["defaultWorkspaceId", "defaultChannelId", "defaultModelId"];

export function readBotSettings(input: unknown): Omit<BotInput, "account" | "secret"> {
  if (!isRecord(input)) throw new Error("Bot 的设置不完整");
  const name = textIn(input, "name").trim();
  if (!name) throw new Error("请给 Bot 起一个名字");
  const { allowedUserIds } = input;
  // Anything but a list gives undefined, not an empty list. Of a list, [" a ", "a", "", 7] becomes
  // ["a"].
  const ids = Array.isArray(allowedUserIds) ? allowedUserIds.filter((id) => typeof id === "string") : undefined;
  return {
    id: textIn(input, "id") || undefined,
    name,
    enabled: input.enabled === true,
    ...Object.fromEntries(CHOICES.flatMap((name) => (name in input ? [[name, textIn(input, name) || undefined]] : []))),
    allowedUserIds: ids && [...new Set(ids.map((id) => id.trim()).filter(Boolean))],
  };
}
