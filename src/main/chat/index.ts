import type { PageMessages } from "@riziro/desktop";
import { createConversationStore, type ConversationStore } from "@riziro/session-store/conversations";
import type { ConfigLayout } from "@riziro/session-store/root";
import { createAttachmentRemoval } from "./attachment-removal";
import { registerChatHandlers } from "./handlers";
import { createChatService, type ChatServicePorts } from "./service";
import { createConversationTitles } from "./service/titles";

export type { AttachmentPorts } from "./service";

export interface ChatPorts extends Pick<ChatServicePorts, "channels" | "http" | "attachments"> {
  layout: Pick<ConfigLayout, "conversationsIndexPath" | "conversationsDir" | "blobsDir" | "attachmentsDir">;
  /** A Core owns the conversations, and the desktop's own must stay as they are. */
  isOwnedByCore(): boolean;
  /** Every window must look at the list of conversations again. */
  listChanged(): void;
  /** A page asked for the list, and it cannot be read. */
  listUnreadable(): void;
}

export interface Chat {
  readonly conversations: ConversationStore;
  /** Ends every reply that is being written, and resolves when what had arrived is stored. */
  stopReplies(): Promise<void>;
  registerHandlers(messages: PageMessages): void;
}

export function createChat({ layout, isOwnedByCore, listChanged, listUnreadable, ...modelPorts }: ChatPorts): Chat {
  const { conversationsIndexPath, conversationsDir, blobsDir, attachmentsDir } = layout;
  const conversations = createConversationStore({
    conversationsIndexPath,
    conversationsDir,
    blobsDir,
    ...createAttachmentRemoval(attachmentsDir),
    assertWritable() {
      if (isOwnedByCore()) throw new Error("Core 已接管 Chat 业务数据，禁止桌面直接写入对话存储");
    },
  });
  const service = createChatService({
    ...modelPorts,
    conversations,
    tools: { offered: () => ({ tools: [] }), run: async ({ id }) => ({ toolCallId: id, content: "", isError: true }) },
  });
  const titles = createConversationTitles({ ...modelPorts, conversations });
  return {
    conversations,
    stopReplies: service.stopAll,
    registerHandlers: (messages) =>
      registerChatHandlers(messages, { conversations, service, titles, listChanged, listUnreadable }),
  };
}
