/** All chats of one bot. Each has its own order, and a message that nobody is allowed to send starts nothing. */
import { pictureTypeOf } from "@riziro/shared/conversations";
import { createKeyedQueue } from "@riziro/session-store/work";
import type { Bindings } from "../bots/bindings";
import type { Bot } from "../bots/bot-store";
import type { HeardMessage, Platform } from "../platform";
import type { BridgesPorts } from "../ports";
import { ChatRefusal } from "./chat-refusal";
import { createChatSessions } from "./chat-sessions";
import { createChatTurns } from "./chat-turns";
import { isCommand, runCommand, type CommandParts } from "./commands";
import { createModelChoice } from "./model-choice";
import { createWaitingFiles, type ReceivedFile } from "./waiting-files";

const MOST_REMEMBERED = 1000;

interface ChatsParts extends Pick<CommandParts, "bot" | "setDefaultWorkspace" | "bindings"> {
  ports: BridgesPorts;
  platform: Pick<Platform, "source" | "titleOfSessions">;
  say(chatId: string, text: string): Promise<void>;
  refused(message: HeardMessage): void;
  log(text: string): void;
}

export function createChats(parts: ChatsParts) {
  const { ports, platform, bot, bindings, say, refused, log } = parts;
  const models = createModelChoice(ports.listChannels);
  const usualTitle = () => platform.titleOfSessions?.(bot().name);
  const chatSessions = createChatSessions({ ...ports, bot, bindings, models, usualTitle, log });
  const turns = createChatTurns({ ports, source: platform.source, chatSessions, models, say, log });
  const commandParts: CommandParts = { ...parts, chatSessions, turns, models };
  const waitingFiles = createWaitingFiles();
  const queue = createKeyedQueue();
  /** One that comes again while it is still being taken is safe when the first one is. */
  const heard = new Map<string, Promise<void>>();

  async function receiveFiles({ chatId, files }: HeardMessage): Promise<ReceivedFile[]> {
    const received: ReceivedFile[] = [];
    for (const { kind, name, load } of files) {
      try {
        const data = await load();
        const extension = (pictureTypeOf(data) ?? "image/jpeg").slice("image/".length).replace("jpeg", "jpg");
        received.push({ kind, data, name: kind === "image" ? `${platform.source}-${name}.${extension}` : name });
      } catch (error) {
        const what = kind === "image" ? "一张图片" : "一个文件";
        log(`${what}下载失败: ${messageOf(error)}`);
        await say(chatId, `⚠️ ${what}下载失败，已跳过`);
      }
    }
    return received;
  }

  /** The lines by which the agent, and whoever reads the session, finds them. */
  async function saveFiles(sessionId: string, files: readonly ReceivedFile[]): Promise<string[]> {
    const dropped = files.map(({ name: filename, data }) => ({ filename, data }));
    const saved = await ports.saveSessionFiles(sessionId, dropped);
    const lines = saved.map(({ filename, targetPath }) => `- ${filename}: ${targetPath}`);
    return [`<attached_files>\n${lines.join("\n")}\n</attached_files>`];
  }

  async function answer(message: HeardMessage): Promise<void> {
    const { chatId, text } = message;
    const isOrder = isCommand(text);
    if (!isOrder && turns.isKnown(message)) return;
    const received = await receiveFiles(message);
    if (isOrder) {
      if (received.length > 0) waitingFiles.add(chatId, received);
      return say(chatId, await runCommand(commandParts, message, text));
    }
    if (!text.trim()) {
      if (received.length === 0) return;
      const count = waitingFiles.add(chatId, received);
      const what = received.every(({ kind }) => kind === "image") ? "张图片" : "个文件";
      return say(chatId, `📎 已收到 ${count} ${what}，请继续发送文字消息以触发处理。`);
    }
    const files = [...waitingFiles.take(chatId), ...received];
    if (files.length === 0) return turns.begin(message);
    if (turns.isBusy(chatId)) {
      waitingFiles.add(chatId, files);
      return say(chatId, "❌ 上一条消息仍在处理中，图片已暂存，请稍候再试");
    }
    return turns.begin(message, await saveFiles(chatSessions.ensure(message).sessionId, files));
  }

  async function take(message: HeardMessage): Promise<void> {
    const { chatId } = message;
    try {
      await answer(message).catch((error: unknown) => {
        if (!(error instanceof ChatRefusal)) throw error;
        return say(chatId, error.message);
      });
    } catch (error) {
      log(`处理消息失败: ${messageOf(error)}`);
      await say(chatId, `❌ 消息没能处理：${messageOf(error)}`).catch(() => {});
    }
  }

  return {
    /** Never rejects. Resolves when the message is safe, or nobody may send it. */
    hear(message: HeardMessage): Promise<void> {
      const earlier = heard.get(message.id);
      if (earlier) return earlier;
      if (!isAdmitted(bot(), bindings, message)) {
        refused(message);
        return Promise.resolve();
      }
      const taken = queue.run(message.chatId, () => take(message));
      heard.set(message.id, taken);
      if (heard.size > MOST_REMEMBERED) heard.delete(heard.keys().next().value!);
      return taken;
    },
    close: turns.close,
  };
}

/** While nobody is listed, a chat still belongs to who began it. */
function isAdmitted({ allowedUserIds }: Bot, bindings: Bindings, { chatId, senderId }: HeardMessage): boolean {
  if (senderId === "") return false;
  return allowedUserIds.length > 0 ? allowedUserIds.includes(senderId) : bindings.get(chatId)?.userId === senderId;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
