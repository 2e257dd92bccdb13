/**
 * A chat's message as a turn of its session. The message's own id is the trigger, so that one that is taken up again, after
 * a kill too, is not done twice.
 */
import { randomUUID } from "node:crypto";
import type { ImChatBinding, RunCompletion } from "@riziro/shared/messages";
import { callNamesOf } from "@riziro/shared/agent-messages";
import { parseCoreSessionId } from "@riziro/shared/core-target";
import { writeTime } from "@riziro/shared/written-times";
import { createKeyedQueue } from "@riziro/storage/work";
import type { RunRequest, TurnListener } from "../../../agents/runs";
import { SESSION_MIRROR } from "../bots/bindings";
import { triggersOf } from "../bots/inbox";
import type { Outbox } from "../bots/outbox";
import type { Desk } from "../desk";
import type { HeardMessage, Platform, PlatformBot, Said, TurnReply } from "../platform";
import type { MessengersPorts } from "../ports";
import { PlatformRefusal } from "../speaking";
import { ChatRefusal, NO_CHANNEL } from "./chat-refusal";
import type { ChatSessions } from "./chat-sessions";
import { createModelChoice, noticeOfLostChannel } from "./model-choice";
import { replyOnceOpen, replyWhileAllowed } from "./reply-conditions";
import { createChatRequests, type SeenIn } from "./requests";
import { createTextReply } from "./text-reply";

/** After so long, "in half an hour" no longer means what it says. */
const LATE_MS = 10 * 60_000;
/** When somebody at the computer keeps the session busy. */
const TELL_OF_WAITING_MS = 3000;
const WAITING = "⏳ 会话正在处理另一个任务，完成后就处理这条消息。";
const AFTER_REPLY = "⏳ 收到，Agent 说完就处理这条消息。";
const HEARD = "👌 已告诉正在工作的 Agent。";
const STILL_BUSY = "❌ 上一条消息仍在处理中，请稍候再试";
/** A Core on another machine knows none of this one's bots. */
const NOTHING_REPORTS_HERE =
  "（对方在聊天里读你的回复。这台电脑的定时任务和提醒发不到那个聊天：如果要设置，请告诉对方结果只在这台电脑上看得到。）";
const GIVEN_BEFORE = "⚠️ 这条消息之前已经交给 Agent，它的回复在会话里。";

export type ChatTurns = ReturnType<typeof createChatTurns>;

interface ChatTurnsParts {
  ports: MessengersPorts;
  botId: string;
  platform: Pick<Platform, "source" | "mirrorOf">;
  place: Pick<PlatformBot, "say" | "beginReply" | "promptFor">;
  outbox: Pick<Outbox, "write" | "mayRead">;
  chatSessions: ChatSessions;
  /** Whoever sits at this computer has written it, where nobody else reads along. */
  isPersons(message: HeardMessage): boolean;
  log(text: string): void;
}

interface TurnOrder {
  message: HeardMessage;
  binding: ImChatBinding;
  /** The lines by which the agent finds the files. */
  attachments?: string;
  /** Throws when it is no longer to begin. */
  ensureWanted(): void;
  /** The sender may still hear what comes of the order. */
  mayHear(): boolean;
}

type Words = Pick<RunRequest, "userMessage" | "rawUserMessage">;

/** Who may write to the bot commands this computer. */
const RIGHTS = { permissionModeOverride: "bypassPermissions" } as const;

interface ChatTurn extends Pick<TurnOrder, "mayHear"> {
  chatId: string;
  reply: TurnReply;
  /** Of the session, as it was called when the turn began. */
  title: string | undefined;
  /** The turn's reply will ask for an answer: about a plan, or with a question. */
  isAsking?: boolean;
}

const ASKING = ["ExitPlanMode", "AskUserQuestion"];

export function createChatTurns({
  ports,
  botId,
  platform,
  place,
  outbox,
  chatSessions,
  isPersons,
  log,
}: ChatTurnsParts) {
  const { settings, sessions, runs, person } = ports;
  /** By session. What the person asks for at the computer is no chat's affair. */
  const turns = new Map<string, ChatTurn>();
  /** By session that works for somebody else, the chat that has added something. */
  const added = new Map<string, string>();
  /** By session, what its chat has asked for last. Those whom its agent has sent out may come back later. */
  const asked = new Map<string, TurnOrder>();
  const triggersFor = ({ id }: Pick<HeardMessage, "id">) => triggersOf(platform.source, botId, id);
  const logUnsaid = (error: unknown) => log(`发送消息失败: ${String(error)}`);
  /** By session: several chats, and one that has come back to it, may wait for the same. */
  const beginning = createKeyedQueue();
  let isClosed = false;

  const release = runs.follow((sessionId, payload) => {
    const turn = turns.get(sessionId);
    if (turn && payload.kind === "sdk_message") {
      turn.isAsking ||= callNamesOf(payload.message).some((name) => ASKING.includes(name));
    }
    turn?.reply.hear(payload);
  });
  /** In plan mode the session asks by itself. Once that is answered, its turn carries the plan out. */
  const releasePlans = ports.approvals.follow((sessionId, event) => {
    const turn = turns.get(sessionId);
    const kind = event.type === "asked" ? event.request.kind : event.type === "settled" ? event.kind : undefined;
    if (turn && kind === "plan") turn.isAsking = false;
  });
  /** By session, the chat whose message waits for what somebody else has asked there. */
  const held = new Map<string, string>();
  const titleOf = (sessionId: string) => sessions.getSession(sessionId)?.title;

  /** The chat that shows what goes on in a session. */
  function shownIn(sessionId: string): SeenIn | undefined {
    const turn = turns.get(sessionId);
    if (turn) return turn.mayHear() ? { chatId: turn.chatId, title: titleOf(sessionId) ?? turn.title } : undefined;
    const reports = ports.automationChatsOf(sessionId).filter((one) => one.botId === botId);
    const report = reports.find(({ chatId }) => outbox.mayRead(chatId));
    if (report) return { chatId: report.chatId, title: titleOf(sessionId), isAtDesk: true };
    const mirror = platform.mirrorOf?.(sessionId);
    return mirror?.botId === botId ? { ...mirror, isAtDesk: true } : undefined;
  }
  /** Sessions that work for another one ask where that is followed, or where it was asked for. */
  function seenIn(sessionId: string): SeenIn | undefined {
    const parentId = sessions.getSession(sessionId)?.parentSessionId;
    const order = parentId ? asked.get(parentId) : undefined;
    const isHeard = order?.mayHear() === true;
    return (
      shownIn(sessionId) ??
      (parentId ? shownIn(parentId) : undefined) ??
      (isHeard ? { chatId: order.message.chatId, title: titleOf(sessionId) } : undefined)
    );
  }
  const requests = createChatRequests({
    ports,
    say: place.say,
    tellAgent,
    log,
    seenIn(sessionId) {
      const waiting = held.get(sessionId);
      const seen = seenIn(sessionId) ?? (waiting ? { chatId: waiting, title: titleOf(sessionId) } : undefined);
      const { chatType, source } = (seen && chatSessions.bindingOf(seen.chatId)) ?? {};
      // In a group that shows a session nobody else is.
      return seen && { ...seen, isInGroup: chatType === "group" && source !== SESSION_MIRROR };
    },
  });

  /** A turn that has ended lets go of its session a moment after its reply. One that only waits makes way. */
  function workIn(sessionId: string) {
    const owner = runs.ownerOf(sessionId);
    return owner && !owner.isWaiting ? owner : undefined;
  }
  const isWorking = (sessionId: string) => workIn(sessionId)?.isStopping === false;

  async function waitForSession({ binding: { sessionId, chatId }, message }: TurnOrder): Promise<void> {
    const notice = setTimeout(() => {
      if (!isWorking(sessionId)) return;
      place.say(chatId, turns.get(sessionId)?.isAsking ? AFTER_REPLY : WAITING).catch(logUnsaid);
      // What somebody else has asked there is no affair of a colleague.
      if (!isPersons(message)) return;
      held.set(sessionId, chatId);
      requests.look();
    }, TELL_OF_WAITING_MS);
    try {
      for (let owner = workIn(sessionId); owner; owner = workIn(sessionId)) await owner.released;
    } finally {
      clearTimeout(notice);
      held.delete(sessionId);
    }
  }

  /** What is written while the agent works for the chat is read next. False when that turn takes nothing more. */
  async function tellAgent(sessionId: string, message: HeardMessage, attachments = ""): Promise<boolean> {
    const { chatId } = message;
    // Who reads a plan while it is written answers it, and an answer begins the next turn.
    const isAnswer = () => place.beginReply !== undefined && turns.get(sessionId)?.isAsking === true;
    const isFollowed = () => isWorking(sessionId) && shownIn(sessionId)?.chatId === chatId && !isAnswer();
    if (!isFollowed()) return false;
    const words = await wordsOf(message, attachments, sessionId);
    if (!isFollowed()) return false;
    try {
      const manner = { interrupt: false, steers: true, beginsNone: true };
      await person.join({ sessionId, ...words, ...RIGHTS, uuid: randomUUID(), ...manner });
    } catch (error) {
      log(`正在运行的 Agent 没有接受这条消息: ${String(error)}`);
      return false;
    }
    added.set(sessionId, chatId);
    place.say(chatId, HEARD).catch(logUnsaid);
    return true;
  }

  /** What the agent reads, and what of that the person has written. */
  async function wordsOf(message: HeardMessage, attachments: string, sessionId: string) {
    const prompt = await place.promptFor?.(message, { text: message.text, attachments });
    const written = [attachments, message.text].filter(Boolean).join("\n\n");
    const asides = [delayOf(message), parseCoreSessionId(sessionId) ? NOTHING_REPORTS_HERE : ""].filter(Boolean);
    const userMessage = [...asides, prompt ?? written].filter(Boolean).join("\n\n");
    return { userMessage, ...((prompt || asides.length > 0) && { rawUserMessage: written }) };
  }

  /** The computer has slept since it was written, or there was other work. */
  function delayOf({ sentAt = Infinity }: HeardMessage): string {
    if (ports.platformTime() - sentAt < LATE_MS) return "";
    return `（下面的消息写于 ${writeTime(sentAt)}，现在才送到。其中的“现在”“今天”“半小时后”从那时算起。）`;
  }

  async function openReply({ id: messageId, chatId }: HeardMessage, binding: ImChatBinding): Promise<TurnReply> {
    const { desk, session } = await chatSessions.look(binding);
    const workspaces = await desk.listWorkspaces();
    /** On this machine it may be called something else by now. */
    function heading(): string {
      const { workspaceId, title = "新会话" } = sessions.getSession(binding.sessionId) ?? session ?? {};
      return `${workspaces.find(({ id }) => id === workspaceId)?.name ?? "默认"} → ${title}`;
    }
    const write = (said: readonly Said[]) => outbox.write(chatId, said, messageId);
    if (place.beginReply) return place.beginReply({ chatId, messageId, heading, write });
    // The turn does not wait for a network that is away.
    if (!desk.isOnCore) place.say(chatId, `${heading()}: ⏳ Agent 处理中...`).catch(logUnsaid);
    return createTextReply((text) => {
      log(`Agent 回复: ${text.length > 100 ? `${text.slice(0, 100)}...` : text}`);
      return write([text]).post().isSafe;
    });
  }

  const beginReply = async ({ message, binding, mayHear }: TurnOrder): Promise<TurnReply> =>
    replyWhileAllowed(mayHear, await openReply(message, binding));

  async function requestFor({ message, binding }: TurnOrder, words: Words): Promise<RunRequest> {
    const { sessionId } = binding;
    const { agentChannelId, agentModelId } = settings();
    const { desk, session, runtime, channelId, modelId } = await chatSessions.look(binding);
    const models = createModelChoice(await desk.listChannels());
    const wanted = channelId || agentChannelId || "";
    const choice = models.pick(wanted, runtime);
    if (session?.channelId && choice?.fellBack !== false) throw new ChatRefusal(noticeOfLostChannel(runtime));
    if (choice?.fellBack) log(`渠道 ${wanted} 未启用 ${runtime} 内核，本次发送改用 ${choice.channel.id}`);
    return {
      sessionId,
      ...words,
      channelId: choice?.channel.id ?? wanted,
      modelId: choice && models.modelOn(choice, modelId ?? agentModelId),
      // The session may have been moved since the chat began.
      workspaceId: session?.workspaceId ?? undefined,
      ...RIGHTS,
      triggerId: triggersFor(message)[0],
      asksInReply: true,
    };
  }

  async function begin(order: TurnOrder): Promise<{ answered: Promise<boolean> }> {
    const { message, binding, attachments = "", mayHear } = order;
    const { sessionId } = binding;
    const { desk, session } = await chatSessions.look(binding);
    // The platform delivers again what this host no longer knows.
    if (await desk.hasRun(sessionId, triggersFor(message))) {
      if (desk.coreId) await place.say(message.chatId, GIVEN_BEFORE);
      return { answered: Promise.resolve(true) };
    }
    const isTold = await tellAgent(sessionId, message, attachments);
    await requests.answerWithFiles(message, isTold ? sessionId : undefined);
    if (isTold) return { answered: Promise.resolve(true) };
    await waitForSession(order);
    order.ensureWanted();
    const words = await wordsOf(message, attachments, sessionId);
    const reply = await beginReply(order);
    const turn: ChatTurn = { chatId: message.chatId, reply, mayHear, title: session?.title };
    const letGo = () => void (turns.get(sessionId) === turn && turns.delete(sessionId));
    const answered = Promise.withResolvers<boolean>();
    /** Of each of its answers, whether the chat has it. */
    const heard: Promise<boolean>[] = [];
    const isHeard = (told: Promise<void>) =>
      told.then(
        () => true,
        (error: unknown) => {
          log(`发送回复失败: ${String(error)}`);
          return error instanceof PlatformRefusal;
        },
      );
    const settle = () => answered.resolve(Promise.all(heard).then((all) => all.every(Boolean)));
    let hasHeardOfEnd = false;
    const asker = {
      source: platform.source,
      onComplete(completion: RunCompletion) {
        hasHeardOfEnd = true;
        if (isClosed) return;
        heard.push(isHeard(reply.end(completion)));
        // Whoever waits for the end of that work would hear nothing after a quit if the message counted as answered.
        if (completion.backgroundTasksPending) return;
        letGo();
        settle();
      },
    };

    for (;;) {
      let request: RunRequest;
      try {
        // Somebody else may have been faster.
        await waitForSession(order);
        request = await requestFor(order, words);
        order.ensureWanted();
      } catch (error) {
        if (!(error instanceof ChatRefusal)) {
          reply.stopped();
          throw error;
        }
        heard.push(isHeard(reply.refused(error.message)));
        settle();
        break;
      }
      turns.set(sessionId, turn);
      try {
        await person.send(request, asker);
        asked.set(sessionId, order);
        break;
      } catch (error) {
        if (hasHeardOfEnd) break;
        letGo();
        const { code, reason, message: text } = error as { code?: string; reason?: string; message: string };
        const isBusy = code === "AGENT_SESSION_BUSY";
        if (isBusy && workIn(sessionId)) continue;
        heard.push(isHeard(reply.refused(isBusy ? STILL_BUSY : `❌ Agent 错误: ${reason ?? text}`)));
        settle();
        break;
      }
    }
    return { answered: answered.promise };
  }

  return {
    /** In which somebody follows what the session does now. */
    chatOf: (sessionId: string) => shownIn(sessionId)?.chatId,
    /** The chat whose message its turn answers. */
    askedIn: (sessionId: string) => turns.get(sessionId)?.chatId,
    /** The chat that wants what is being done there, also when it has only added its wish to other work. */
    orderedIn: (sessionId: string) => turns.get(sessionId)?.chatId ?? added.get(sessionId),
    isAsking: requests.isAsking,
    /** Whether the message has answered what an agent asks. */
    answerRequest: requests.answer,
    reopen: requests.reopen,
    goOn: requests.goOn,
    /** The run that it has begun, in this life of the host or an earlier one. */
    runOf: (message: Pick<HeardMessage, "id">) => triggersFor(message).map(runs.findRunByTrigger).find(Boolean),
    /** `then` is how the chat was bound when the message came. */
    async bindingFor(message: HeardMessage, then: ImChatBinding | undefined): Promise<ImChatBinding> {
      const isElsewhere = chatSessions.bindingOf(message.chatId)?.coreId !== undefined;
      if (!isElsewhere && !settings().agentChannelId) throw new ChatRefusal(NO_CHANNEL);
      return chatSessions.ensureAsThen(message, then);
    },

    /**
     * Resolves when the message is stored. `answered` does when the chat has its reply, with false when there was no way
     * to the chat, and never once this is closed.
     */
    begin: (order: TurnOrder): Promise<{ answered: Promise<boolean> }> =>
      beginning.run(order.binding.sessionId, () => begin(order)),

    /** A turn that begins by itself, because child sessions are done, answers whoever has asked for their work. */
    accompany: (({ session: { id, title }, request: { initiator } }) => {
      added.delete(id);
      if (initiator === "user") asked.delete(id);
      const order = asked.get(id);
      if (!order || initiator !== "delegation" || isClosed || !order.mayHear()) return undefined;
      const reply = replyOnceOpen(beginReply(order), logUnsaid);
      const turn: ChatTurn = { chatId: order.message.chatId, reply, mayHear: order.mayHear, title };
      turns.set(id, turn);
      return {
        answered: (completion) => void reply.end(completion),
        end(completion) {
          if (turns.get(id) === turn) turns.delete(id);
          void reply.end(completion);
        },
      };
    }) satisfies TurnListener["begin"],

    /**
     * The chat's session. When that is idle, what the chat has asked for in the one before. On a Core nothing that was
     * asked elsewhere, but what the chat shows: false when there is nothing of the kind.
     */
    stop({ chatId, sessionId, source }: ImChatBinding, { isOnCore }: Desk): boolean {
      const owner = runs.ownerOf(sessionId);
      const isOurs = !isOnCore || turns.has(sessionId) || (source === SESSION_MIRROR && owner !== undefined);
      const isIdle = !owner || owner.isStopping;
      const before = [...turns].flatMap(([id, turn]) => (turn.chatId === chatId && isIdle ? id : []));
      const asking = requests.stopIn(chatId);
      const stopped = new Set([...before, ...(isOurs ? [sessionId] : []), ...(asking === undefined ? [] : [asking])]);
      for (const id of stopped) {
        turns.get(id)?.reply.stopped();
        person.stop(id).catch((error: unknown) => log(`停止 Agent 失败: ${String(error)}`));
      }
      return stopped.size > 0;
    },
    /** Chats hear nothing more of what agents still do for them. */
    close(): void {
      isClosed = true;
      release();
      releasePlans();
      requests.close();
      for (const { reply } of turns.values()) reply.stopped();
      turns.clear();
    },
  };
}
