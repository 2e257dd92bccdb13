import type { ImChatBinding } from "@riziro/shared/messages";
import type { Bot } from "./bot-store";

/**
 * Who is listed commands this computer. While nobody is, the chats that were there before still belong to those who began
 * them.
 */
export function mayCommand(
  { allowedUserIds }: Pick<Bot, "allowedUserIds">,
  chats: readonly Pick<ImChatBinding, "userId">[],
  userId: string,
): boolean {
  // Whom the platform does not name is nobody.
  if (userId === "") return false;
  return allowedUserIds.length > 0 ? allowedUserIds.includes(userId) : chats.some((chat) => chat.userId === userId);
}
