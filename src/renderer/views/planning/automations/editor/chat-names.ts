/*
 * Names a list of chats in up to three rounds, adding the bot and then the end of the chat id only
 * where names still collide.
 */
import { messagingPlatforms, type MessagingPlatform } from "@riziro/shared/bots";
import type { ImChatBinding } from "@riziro/shared/messages";

type NamedChat = Pick<ImChatBinding, "chatId" | "chatType" | "groupName" | "botName" | "userName"> & {
  type?: MessagingPlatform;
};

/** By their people, and by so much more as tells each from the others. */
export function namesOfChats(chats: readonly NamedChat[]): string[] {
  const steps: ((chat: NamedChat) => string | undefined)[] = [
    ({ chatType, groupName, userName, type = "feishu" }) =>
      `${chatType === "group" ? groupName || "未命名群聊" : userName || "单聊"} · ${messagingPlatforms[type]}`,
    ({ botName }) => botName,
    ({ chatId }) => chatId.slice(-6),
  ];
  // The first round starts from an empty list, so every chat gets its base name. Later rounds
  // compare against the finished previous round, so all chats that share a name are lengthened
  // together, not just the second one.
  return steps.reduce<string[]>((names, step) => {
    const isShared = (name: string) => names.filter((other) => other === name).length > 1;
    return chats.map((chat, place) => {
      const name = names[place] ?? "";
      return names.length > 0 && !isShared(name) ? name : [name, step(chat)].filter(Boolean).join(" · ");
    });
  }, []);
}
