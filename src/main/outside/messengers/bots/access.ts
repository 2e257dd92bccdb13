import type { ImChatBinding } from "@riziro/shared/messages";
import type { Bot } from "./bot-store";

type Chats = readonly Pick<ImChatBinding, "userId">[];

/**
 * Who is listed commands this computer. While nobody is, the chats that were there before still belong to those who began
 * them.
 */
export function mayCommand({ allowedUserIds }: Pick<Bot, "allowedUserIds">, chats: Chats, userId: string): boolean {
  // Whom the platform does not name is nobody.
  if (userId === "") return false;
  return allowedUserIds.length > 0 ? allowedUserIds.includes(userId) : chats.some((chat) => chat.userId === userId);
}

/**
 * Whose computer it is: who has set the bot up. Where nobody has said so, that is who was let in first, or who had the first
 * chat. Undefined when they may no longer use the bot: nobody takes their place unasked.
 */
export function personOf(
  bot: Pick<Bot, "personId" | "ownerId" | "allowedUserIds">,
  chats: readonly Pick<ImChatBinding, "userId" | "createdAt">[],
): string | undefined {
  const inOrder = chats
    .filter(({ userId }) => mayCommand(bot, chats, userId))
    .toSorted((one, other) => (one.createdAt ?? 0) - (other.createdAt ?? 0));
  const person = bot.personId ?? bot.ownerId ?? bot.allowedUserIds[0] ?? inOrder[0]?.userId;
  return person !== undefined && mayCommand(bot, chats, person) ? person : undefined;
}
