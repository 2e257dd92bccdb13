/*
 * Serves the tutorial text and creates the welcome conversation when a page asks for it. That
 * conversation holds one assistant message, the greeting, with the tutorial attached. A failure is
 * logged and reaches the page as null.
 */
import { randomUUID } from "node:crypto";
import type { PageMessages } from "@riziro/desktop";
import type { ConversationStore } from "@riziro/storage/conversations";
import type { ConversationMeta } from "@riziro/shared/conversations";
import type { Attachments } from "../../attachments";
import tutorial from "./tutorial.md?raw";

interface WelcomePorts {
  conversations: ConversationStore;
  attachments: Pick<Attachments, "save">;
  listChanged(): void;
}

const greeting = `你好，欢迎使用 Riziro。

我能和你聊天，也能读你的文件、运行命令，按计划把事做完。先认识一下：

1. 我该怎么称呼你？
2. 你主要做什么？比如行政、产品、运营、研究、独立开发，或者还在上学。
3. 最近在忙什么，有哪些事想交给我？

我会按你的回答给出上手建议：先用哪些功能，有哪些现成的做法和工具，常做的事怎么安排。一条消息答完，或者分几条说，都可以。`;

export function registerWelcomeHandlers(messages: PageMessages, ports: WelcomePorts): void {
  messages.handle("chat:get-tutorial-content", () => tutorial);
  messages.handle("chat:create-welcome-conversation", async () => {
    try {
      // The await keeps a rejection inside this try and makes finally wait until the work is done.
      return await createWelcomeConversation(ports);
    } catch (error) {
      console.error("[教程服务] 创建欢迎对话失败:", error);
      return null;
    } finally {
      // Runs after a failure too, when a conversation may have been added and deleted again.
      ports.listChanged();
    }
  });
}

/** Whole or not at all: an empty conversation of that name would welcome nobody. */
async function createWelcomeConversation({ conversations, attachments }: WelcomePorts): Promise<ConversationMeta> {
  // Comes first, because the attachment and the message are stored under its id.
  const { id } = conversations.createConversation("了解 Riziro");
  try {
    // Drops Markdown pictures and the line breaks after them: "![a](b.png)\n\nText" becomes
    // "Text".
    const text = tutorial.replace(/!\[.*?\]\(.*?\)\n*/g, "");
    const attachment = await attachments.save(id, "Riziro 使用教程.md", "text/markdown", Buffer.from(text));
    const messageId = randomUUID();
    conversations.appendMessage(id, {
      id: messageId,
      parentId: null,
      role: "assistant",
      content: greeting,
      createdAt: Date.now(),
      model: "Riziro",
      attachments: [attachment],
    });
    // activePath names the message just appended, so this has to follow it.
    const welcome = conversations.updateConversationMeta(id, { activePath: [messageId], isWelcome: true });
    console.info(`[教程服务] 已创建欢迎对话: ${id}`);
    return welcome;
  } catch (error) {
    conversations.deleteConversation(id);
    throw error;
  }
}
