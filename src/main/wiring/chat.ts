import { registerAttachmentHandlers } from "../attachments/handlers";
import { createChat } from "../chat";
import type { Base } from "./base";
import type { Services } from "./services";

export type ChatArea = ReturnType<typeof wireChat>;

export function wireChat(base: Base, { channels, models, attachments }: Services) {
  const { layout, desktop, secrets, core, scopedMessages, catalogChanged } = base;
  const listChanged = () => catalogChanged("conversations");
  const chat = createChat({
    layout,
    secrets,
    isOwnedByCore: core.ownsBusinessData,
    promptsChanged: () => catalogChanged("system-prompts"),
    listChanged,
    listUnreadable: () => void recoverList(),
    channels: models,
    http: () => channels.http,
    attachments,
  });
  const { conversations } = chat;
  const recoverList = (): Promise<void> =>
    base.recoverList({
      name: "对话",
      read: () => conversations.listConversations(),
      rebuild: conversations.rebuildConversationList,
      changed: listChanged,
    });
  chat.registerHandlers(scopedMessages);
  registerAttachmentHandlers(scopedMessages, { attachments, conversations, desktop, http: () => channels.http });
  return { ...chat, recoverList };
}
