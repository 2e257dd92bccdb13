/** All chats of one bot. Each has its own order, and a message that nobody is allowed to send starts nothing. */
import { diskReason } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import type { ImChatBinding } from "@riziro/shared/messages";
import { mayCommand, personOf } from "../bots/access";
import type { AskedTurn, Inbox } from "../bots/inbox";
import type { Outbox } from "../bots/outbox";
import { deskOf } from "../desk";
import type { HeardMessage, Platform, PlatformBot } from "../platform";
import type { MessengersPorts } from "../ports";
import { textOfAnswer } from "./answers";
import { ChatRefusal } from "./chat-refusal";
import { createChatSessions } from "./chat-sessions";
import { createChatTurns } from "./chat-turns";
import { isCommand, isStop, runCommand, type CommandParts } from "./commands";
import { createGathering } from "./gathering";
import { createReceiving } from "./received-files";
import { createShownLists } from "./shown-lists";
import { createSpacing } from "./spacing";
import { createWaitingFiles, FILES_WAIT_MS, type ReceivedFile } from "./waiting-files";

const BETWEEN_TURNS_MS = 150;
/** People write in pieces: what follows this fast is one message. */
const QUIET_MS = 800;

interface Written {
  message: HeardMessage;
  /** What the chat was bound to when it came. */
  then: ImChatBinding | undefined;
  /** The turn that was asked for with this message before, and has not begun. */
  turnId?: string | undefined;
}

interface ChatsParts extends Pick<CommandParts, "bot" | "setDefaultWorkspace" | "bindings"> {
  ports: MessengersPorts;
  platform: Platform;
  place: PlatformBot;
  inbox: Inbox;
  outbox: Pick<Outbox, "write" | "answers" | "mayRead">;
  admitted(message: HeardMessage): void;
  refused(message: HeardMessage): void;
  log(text: string): void;
}

export function createChats(parts: ChatsParts) {
  const { ports, platform, place, bot, bindings, inbox, outbox, admitted, refused, log } = parts;
  const { source, takesPicturesAlone = false } = platform;
  const { say } = place;
  const usualTitle = () => platform.titleOfSessions?.(bot().name);
  const chatSessions = createChatSessions({ ports, source, bot, bindings, usualTitle, log });
  const isPersons = ({ senderId, chatType }: HeardMessage) =>
    chatType !== "group" && personOf(bot(), bindings.list()) === senderId;
  const turns = createChatTurns({ ports, botId: bot().id, platform, place, outbox, chatSessions, isPersons, log });
  const namesSessions = platform.titleOfSessions !== undefined;
  const lists = createShownLists();
  const commandParts: CommandParts = { ...parts, chatSessions, turns, lists, withdraw, namesSessions };
  const files = createReceiving({ source, say, log });
  const waitingFiles = createWaitingFiles(done, tellOfForgotten);
  const queue = createKeyedQueue();
  const turnIsFree = createSpacing(BETWEEN_TURNS_MS);
  const gathering = createGathering(
    QUIET_MS,
    takeTogether,
    (one, other) =>
      one.turnId === other.turnId && (!one.then || !other.then || one.then.sessionId === other.then.sessionId),
  );
  /** "可以" allows something at once, and "但是不要动 b" may follow. */
  const answering = createGathering(
    QUIET_MS,
    takeAnswer,
    (one, other) => one.message.senderId === other.message.senderId,
  );
  /** Of the inbox. The others wait until the bot is there (again). */
  const inHand = new Set<string>();
  /** What has been asked for and has not begun. */
  const orders = new Map<AbortController, { chatId: string; ids: readonly string[] }>();
  /** By chat, for when it goes on in another session: what the one before works on keeps nobody waiting there. */
  const goOn = new Map<string, () => void>();
  const sessionOf = (chatId: string) => chatSessions.bindingOf(chatId)?.sessionId;
  let isOpen = false;
  let isClosed = false;

  function isAllowed({ chatId, senderId }: HeardMessage): boolean {
    const binding = bindings.get(chatId);
    return mayCommand(bot(), binding ? [binding] : [], senderId);
  }

  function done(ids: readonly string[]): void {
    // After the end, messages without an answer are kept for the next start, and a bot that was removed has no inbox.
    if (isClosed) return;
    inbox.done(ids);
    putBack(ids);
  }
  /** The messages are taken up again when the bot is there (again). */
  const putBack = (ids: readonly string[]) => ids.forEach((id) => inHand.delete(id));

  /** What has not begun: before, a turn can be stopped, its bot switched off, and its sender shut out. */
  function withdraw(chatId: string): ReturnType<CommandParts["withdraw"]> {
    const ofChat = [...orders].filter(([, asked]) => asked.chatId === chatId);
    for (const [order, { ids }] of ofChat) {
      order.abort(new Withdrawn());
      // The turn's session may be busy for long, and after a kill nobody would know that it was called off.
      done(ids);
    }
    const waiting = [answering, gathering].flatMap((pieces) => pieces.drop(chatId)).map(({ message }) => message.id);
    done(waiting);
    return { isCalledOff: ofChat.length > 0, waiting: waiting.length };
  }

  async function command(message: HeardMessage): Promise<void> {
    const { id, chatId, text } = message;
    const received = await files.receive(message);
    if (received.length > 0) waitingFiles.add(chatId, received);
    const before = sessionOf(chatId);
    const answer = await runCommand(commandParts, message, text);
    const now = sessionOf(chatId);
    if (now !== before) {
      goOn.get(chatId)?.();
      turns.goOn(chatId, before, now);
    }
    const card = place.draw?.(answer);
    const { isSafe, isOver } = outbox.write(chatId, [card ? { card } : textOfAnswer(answer)]).post();
    // The command has been done, and must not be again after a quit.
    await isSafe;
    done([id]);
    await isOver.catch(() => {});
  }

  async function takeAnswer(written: Written[]): Promise<void> {
    const messages = written.map(({ message }) => message);
    const ids = messages.map(({ id }) => id);
    const [{ sentAt }] = messages as [HeardMessage];
    // What was begun before the request could be read is no answer, whatever follows.
    const together = { ...asOne(messages), files: messages.flatMap(({ files }) => files), sentAt };
    await carefully(together, ids, async () => {
      if (!messages.every(isAllowed) || (await turns.answerRequest(together))) return done(ids);
      for (const one of written) gathering.add(together.chatId, one);
    });
  }

  async function takeTogether(written: Written[]): Promise<void> {
    const allowed = written.map(({ message }) => message).filter(isAllowed);
    const messages = allowed.filter(({ unreadable }) => !unreadable).sort(bySending);
    const unread = allowed.find(({ unreadable }) => unreadable);
    if (unread) outbox.write(unread.chatId, [unread.unreadable!]).post();
    done(written.flatMap(({ message }) => (messages.includes(message) ? [] : message.id)));
    if (messages.length === 0) return;
    const then = written.findLast((one) => one.then)?.then;
    const ids = messages.map(({ id }) => id);
    const together = asOne(messages);
    const { chatId, text } = together;
    if (ids.length > 1) log(`合并 batch: scope=${chatId}, 消息数=${ids.length}, textChars=${text.length}`);
    const order = new AbortController();
    orders.set(order, { chatId, ids });
    const hasBegun = () => void orders.delete(order);
    let binding: ImChatBinding | undefined;
    function ensureWanted(): void {
      order.signal.throwIfAborted();
      const isGone = binding && !binding.coreId && !ports.sessions.getSession(binding.sessionId);
      // The order is taken up again: without whom was shut out, and for another session when this one was deleted.
      if (isGone || !messages.every(isAllowed)) throw new Withdrawn({ isPutOff: true });
    }
    const isDone = carefully(together, ids, async () => {
      const others = turnIsFree();
      if (others) await others;
      ensureWanted();
      // A command that follows at once is for what comes after it.
      binding = text || takesPicturesAlone ? await turns.bindingFor(together, then) : undefined;
      const received = (await Promise.all(messages.map(files.receive))).flat();
      ensureWanted();
      if (!binding) return keepFiles(chatId, ids, received);

      const all = [...waitingFiles.take(chatId), ...received];
      ids.push(...all.map(({ messageId }) => messageId));
      inbox.askedFor(ids, { id: together.id, binding });
      const attachments = await files.save(deskOf(ports, binding.coreId), binding.sessionId, all);
      const mayHear = () => messages.some(isAllowed);
      const { answered } = await turns.begin({ message: together, binding, attachments, ensureWanted, mayHear });
      hasBegun();
      void answered.then((isHeard) => (isHeard ? done(ids) : putBack(ids)));
    }).finally(hasBegun);
    if (then && then.sessionId !== sessionOf(chatId)) return;
    await Promise.race([isDone, new Promise<void>((resolve) => goOn.set(chatId, resolve))]);
  }

  /** Nobody has said yet what to do with them. */
  async function keepFiles(chatId: string, ids: readonly string[], received: readonly ReceivedFile[]): Promise<void> {
    done(ids.filter((id) => !received.some(({ messageId }) => messageId === id)));
    if (received.length === 0) return;
    const count = waitingFiles.add(chatId, received);
    const what = received.every(({ kind }) => kind === "image") ? "张图片" : "个文件";
    await say(chatId, `📎 已收到 ${count} ${what}，请继续发送文字消息以触发处理。`);
  }

  /** Nobody has said in time what to do with them. */
  function tellOfForgotten(chatId: string): void {
    outbox.write(chatId, [FILES_FORGOTTEN]).post();
  }

  /** Whatever goes wrong is told in the chat, and then nothing waits any more. */
  async function carefully({ chatId }: HeardMessage, ids: string[], work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      if (isClosed) return;
      if (error instanceof Withdrawn) {
        if (!error.isPutOff) return done(ids);
        putBack(ids);
        // The bot may have been switched on again since.
        return isOpen ? resume() : undefined;
      }
      const why = diskReason(error);
      if (!(error instanceof ChatRefusal)) log(`处理消息失败: ${why}`);
      done(ids);
      await say(chatId, error instanceof ChatRefusal ? why : `❌ 消息没能处理：${why}`).catch(() => {});
    }
  }

  function answer(message: HeardMessage, turn?: AskedTurn): void {
    const { id, chatId, text, files, repliesTo, unreadable, sentAt = ports.platformTime() } = message;
    inHand.add(id);
    void queue.run(chatId, () => {
      // Behind a command whose answer had to wait for the network.
      if (!isOpen) return putBack([id]);
      if (!isAllowed(message)) return done([id]);
      if (isCommand(text)) {
        if (!isStop(text)) answering.handNow(chatId);
        gathering.handNow(chatId);
        return carefully(message, [id], () => command(message));
      }
      // Somebody has only called the bot.
      if (!text.trim() && files.length === 0 && !repliesTo && !unreadable) return done([id]);
      return carefully(message, [id], async () => {
        // What follows a command is for the session to which that leads.
        const then = turn?.binding ?? chatSessions.bindingOf(chatId);
        const written = { message, then, turnId: turn?.id };
        if (unreadable) return gathering.add(chatId, written);
        if (turns.isAsking(chatId)) return answering.add(chatId, { ...written, message: { ...message, sentAt } });
        if (await turns.answerRequest(message)) return done([id]);
        gathering.add(chatId, written);
      });
    });
  }

  /** The bot is there: what was accepted and is not answered yet, also in an earlier life of the host, is taken up. */
  function resume(): void {
    isOpen = true;
    const left = inbox
      .list()
      .filter(({ id }) => !inHand.has(id))
      .map(({ record, names, ...entry }) => {
        const message = place.read(record);
        return { ...entry, message: message && { ...message, ...names } };
      });
    /** Version 0.1.0 did not note their turns: there, those before a message that has begun one went into the same. */
    const begun = new Map(
      left.flatMap(({ id, message, turn }) => (message && !turn && turns.runOf({ id }) ? [[message.chatId, id]] : [])),
    );
    const waitForWord = left.filter(
      ({ message, turn }) =>
        !takesPicturesAlone && !turn && message?.files.length && !message.text.trim() && !begun.has(message.chatId),
    );
    const lastFiles = new Map(waitForWord.map(({ message, at }) => [message!.chatId, at]));
    const forgotten = waitForWord.filter(({ message }) => Date.now() - lastFiles.get(message!.chatId)! > FILES_WAIT_MS);
    new Set(forgotten.map(({ message }) => message!.chatId)).forEach(tellOfForgotten);
    for (const entry of left) {
      const { id, message, turn } = entry;
      const turnId = turn?.id ?? (message && begun.get(message.chatId)) ?? id;
      const run = turns.runOf({ id: turnId });
      if (!message || forgotten.includes(entry) || !isAllowed(message)) done([id]);
      else if (!run) answer(message, turn);
      else if (id !== turnId) done([id]);
      else {
        begun.delete(message.chatId);
        const isAnswered = outbox.answers(id);
        if (!isAnswered) outbox.write(message.chatId, [run.status === "completed" ? REPLY_LOST : CUT_OFF]).post();
        done([id]);
      }
    }
  }

  return {
    resume,
    beginTurn: turns.accompany,
    chatOf: turns.chatOf,
    askedIn: turns.askedIn,
    orderedIn: turns.orderedIn,
    /** The bot is switched off. Turns go on; what has not begun stays in the inbox. */
    pause(): void {
      isOpen = false;
      putBack([answering, gathering].flatMap((pieces) => pieces.dropAll()).map(({ message }) => message.id));
      for (const order of orders.keys()) order.abort(new Withdrawn({ isPutOff: true }));
    },
    /** Never rejects. Resolves when the message is safe, or nobody may send it. */
    async hear(message: HeardMessage): Promise<void> {
      if (inbox.knows(message.id)) return;
      if (!isAllowed(message)) return refused(message);
      try {
        place.admitted?.(message);
        admitted(message);
      } catch (error) {
        // On a full disk nothing can be noted of who writes.
        return carefully(message, [message.id], () => Promise.reject(error as Error));
      }
      inbox.add(message);
      turns.reopen(message.chatId);
      if (isOpen) answer(message);
    },
    close(): void {
      isOpen = false;
      isClosed = true;
      answering.dropAll();
      gathering.dropAll();
      for (const order of orders.keys()) order.abort(new Withdrawn());
      waitingFiles.close();
      turns.close();
    },
  };
}

/** A message that was taken, and is no longer to become a turn. */
class Withdrawn extends Error {
  readonly isPutOff: boolean;
  constructor({ isPutOff = false } = {}) {
    super("消息已撤回");
    this.isPutOff = isPutOff;
  }
}

/** What a dead line has held back may come in any order. */
const bySending = (one: HeardMessage, other: HeardMessage) => (one.sentAt ?? 0) - (other.sentAt ?? 0);

/** Pieces of several people say whose they are. */
function asOne(messages: readonly HeardMessage[]): HeardMessage {
  const isOfSeveral = new Set(messages.map(({ senderId }) => senderId)).size > 1;
  const pieces = messages
    .map(({ text, senderName, senderId }) => ({ text: text.trim(), name: senderName ?? senderId }))
    .filter(({ text }) => text)
    .map(({ text, name }) => (isOfSeveral ? `${name}: ${text}` : text));
  return {
    ...messages.at(-1)!,
    text: pieces.join("\n\n"),
    repliesTo: messages.findLast(({ repliesTo }) => repliesTo)?.repliesTo,
  };
}

const CUT_OFF = "⚠️ Riziro 中途退出，上一条消息没有处理完。已完成的部分在会话里，发送“继续”可以接着做。";
const FILES_FORGOTTEN = "⌛ 等了 10 分钟没有收到文字，前面发来的图片和文件不再保留。需要时请重新发送。";
const REPLY_LOST = "⚠️ 上一条消息已经处理完，但回复没能发出。回复在会话里，也可以让我再说一遍。";
