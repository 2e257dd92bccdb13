/** What a page sends about a bot, read field by field. */
import { isRecord } from "@riziro/shared";
import { textIn } from "../read-record";
import type { AllOf, Bot, GivenBot } from "./bot-store";

/** What is absent stays as it is now, which may be newer than what the page shows. */
export function readBotInput(input: unknown, stored: Bot | undefined): AllOf<GivenBot> {
  const given: Record<string, unknown> = { ...stored, ...(isRecord(input) && input) };
  const choice = (name: keyof Bot) => textIn(given, name) || undefined;
  const name = textIn(given, "name").trim();
  if (!name) throw new Error("请给 Bot 起一个名字");
  const account = textIn(given, "account").trim();
  const ids = Array.isArray(given.allowedUserIds) ? given.allowedUserIds.filter((id) => typeof id === "string") : [];
  return {
    id: textIn(input, "id") || undefined,
    name,
    enabled: given.enabled === true,
    account,
    // In clear, and not the sealed one that is stored.
    secret: textIn(input, "secret"),
    address: stored?.account === account ? stored.address : undefined,
    ownerId: stored?.ownerId,
    defaultWorkspaceId: choice("defaultWorkspaceId"),
    defaultChannelId: choice("defaultChannelId"),
    defaultModelId: choice("defaultModelId"),
    personId: choice("personId"),
    allowedUserIds: [...new Set(ids.map((id) => id.trim()).filter(Boolean))],
  };
}
