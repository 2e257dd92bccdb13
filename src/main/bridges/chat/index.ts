/** All chats of one bot. Each has its own order, and a message that nobody is allowed to send starts nothing. */
import { createKeyedQueue } from "@riziro/session-store/work";
import type { ImChatBinding } from "@riziro/shared/messages";
import type { Bindings } from "../bots/bindings";
import type { Bot } from "../bots/bot-store";
import type { Inbox } from "../bots/inbox";
import type { HeardMessage, Platform, PlatformBot } from "../platform";
import type { BridgesPorts } from "../ports";
import { textOfAnswer } from "./answers";
import { ChatRefusal } from "./chat-refusal";
import { createChatSessions } from "./chat-sessions";
import { createChatTurns } from "./chat-turns";
import { isCommand, runCommand, type CommandParts } from "./commands";
import { createGathering } from "./gathering";
import { createModelChoice } from "./model-choice";
import { createReceiving } from "./received-files";
import { createSpacing } from "./spacing";
import { createWaitingFiles, type ReceivedFile } from "./waiting-files";

const BETWEEN_TURNS_MS = 150;

interface ChatsParts extends Pick<CommandParts, "bot" | "setDefaultWorkspace" | "bindings"> {
  ports: BridgesPorts;
  platform: Platform;
  place: PlatformBot;
  inbox: Inbox;
  refused(message: HeardMessage): void;
  log(text: string): void;
}

export function createChats(parts: ChatsParts) {
  const { ports, platform, place, bot, bindings, inbox, refused, log } = parts;
  const { source, gathersForMs } = platform;
  const { say } = place;
  const models = createModelChoice(ports.listChannels);
  const usualTitle = () => platform.titleOfSessions?.(bot().name);
  const chatSessions = createChatSessions({ ...ports, source, bot, bindings, models, usualTitle, log });
  const turns = createChatTurns({ ports, platform, place, chatSessions, models, log });
  const commandParts: CommandParts = { ...parts, chatSessions, turns, models };
  const files = createReceiving({ ports, source, say, log });
  const waitingFiles = createWaitingFiles(inbox.done);
  const queue = createKeyedQueue();
  const turnIsFree = createSpacing(BETWEEN_TURNS_MS);
  const gathering = gathersForMs === undefined ? undefined : createGathering(gathersForMs, takeTogether);
  let hasResumed = false;

  /** Resolves when the turn has begun. Until it is answered, the messages stay in the inbox. */
  async function beginTurn(message: HeardMessage, binding: ImChatBinding, received: ReceivedFile[], ids: string[]) {
    const attachments = await files.save(binding.sessionId, received);
    const { answered } = await turns.begin({ message, binding, attachments });
    const isOver = answered.then(() => inbox.done([...ids, ...received.map(({ messageId }) => messageId)]));
    return { isOver };
  }

  async function command(message: HeardMessage): Promise<void> {
    const { id, chatId, text } = message;
    const received = await files.receive(message);
    if (received.length > 0) waitingFiles.add(chatId, received);
    const answer = await runCommand(commandParts, message, text);
    await (place.show ? place.show(chatId, answer) : say(chatId, textOfAnswer(answer)));
    inbox.done([id]);
  }

  async function take(message: HeardMessage): Promise<void> {
    const { id, chatId, text } = message;
    const received = await files.receive(message);
    if (!text.trim()) {
      if (received.length === 0) return inbox.done([id]);
      const count = waitingFiles.add(chatId, received);
      const what = received.every(({ kind }) => kind === "image") ? "张图片" : "个文件";
      return say(chatId, `📎 已收到 ${count} ${what}，请继续发送文字消息以触发处理。`);
    }
    const all = [...waitingFiles.take(chatId), ...received];
    if (all.length > 0 && turns.isBusy(chatId)) {
      waitingFiles.add(chatId, all);
      inbox.done([id]);
      return say(chatId, "❌ 上一条消息仍在处理中，图片已暂存，请稍候再试");
    }
    await turnIsFree();
    await beginTurn(message, turns.bindingFor(message), all, [id]);
  }

  async function takeTogether(messages: HeardMessage[]): Promise<void> {
    const last = messages.at(-1)!;
    const ids = messages.map(({ id }) => id);
    const texts = messages.map(({ text }) => text.trim()).filter(Boolean);
    if (ids.length > 1)
      log(`合并 batch: scope=${last.chatId}, 消息数=${ids.length}, textChars=${texts.join("\n\n").length}`);
    const together: HeardMessage = {
      ...last,
      text: texts.join("\n\n"),
      repliesTo: messages.findLast(({ repliesTo }) => repliesTo)?.repliesTo,
    };
    await carefully(together, ids, async () => {
      const others = turnIsFree();
      if (others) await others;
      // A command that follows at once is for what comes after it.
      const binding = turns.bindingFor(together);
      const received = await Promise.all(messages.map(files.receive));
      const { isOver } = await beginTurn(together, binding, received.flat(), ids);
      await isOver;
    });
  }

  /** Whatever goes wrong is told in the chat, and then nothing waits any more. */
  async function carefully({ chatId }: HeardMessage, ids: string[], work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      const why = messageOf(error);
      if (!(error instanceof ChatRefusal)) log(`处理消息失败: ${why}`);
      inbox.done(ids);
      await say(chatId, error instanceof ChatRefusal ? why : `❌ 消息没能处理：${why}`).catch(() => {});
    }
  }

  function answer(message: HeardMessage): Promise<void> {
    const { id, chatId, text } = message;
    if (isCommand(text)) {
      gathering?.handNow(chatId);
      return queue.run(chatId, () => carefully(message, [id], () => command(message)));
    }
    if (!gathering) return queue.run(chatId, () => carefully(message, [id], () => take(message)));
    gathering.add(chatId, message);
    return Promise.resolve();
  }

  /** What an earlier life of the host has accepted, and not answered. */
  function resume(): void {
    if (hasResumed) return;
    hasResumed = true;
    const left = inbox.records().map(({ id, record }) => ({ id, message: place.read(record) }));
    /** Those before a message that has begun a turn went into the same one. */
    const begun = new Map(
      left.flatMap(({ id, message }) => (message && turns.runOf({ id }) ? [[message.chatId, id]] : [])),
    );
    for (const { id, message } of left) {
      if (!message || !isAdmitted(bot(), bindings, message)) inbox.done([id]);
      else if (!begun.has(message.chatId)) void answer(message);
      else {
        inbox.done([id]);
        if (begun.get(message.chatId) !== id) continue;
        begun.delete(message.chatId);
        const isDone = turns.runOf({ id })?.status === "completed";
        say(message.chatId, isDone ? REPLY_LOST : CUT_OFF).catch((error: unknown) =>
          log(`发送消息失败: ${messageOf(error)}`),
        );
      }
    }
  }

  return {
    resume,
    /** Never rejects. Resolves when the message is safe, or nobody may send it. */
    async hear(message: HeardMessage): Promise<void> {
      resume();
      if (inbox.knows(message.id)) return;
      if (!isAdmitted(bot(), bindings, message)) return refused(message);
      place.admitted?.(message);
      try {
        inbox.add(message);
        void answer(message);
      } catch (error) {
        log(`消息没能保存: ${messageOf(error)}`);
        await answer(message);
      }
    },
    close(): void {
      gathering?.close();
      turns.close();
    },
  };
}

const CUT_OFF = "⚠️ Riziro 中途退出，上一条消息没有处理完。已完成的部分在会话里，发送“继续”可以接着做。";
const REPLY_LOST = "⚠️ 上一条消息已经处理完，但 Riziro 在发出回复前退出了。回复在会话里，也可以让我再说一遍。";

/** While nobody is listed, a chat still belongs to who began it. */
function isAdmitted({ allowedUserIds }: Bot, bindings: Bindings, { chatId, senderId }: HeardMessage): boolean {
  if (senderId === "") return false;
  return allowedUserIds.length > 0 ? allowedUserIds.includes(senderId) : bindings.get(chatId)?.userId === senderId;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
