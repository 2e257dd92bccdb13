/**
 * What agents ask while nobody may sit at the computer. A chat is asked one thing at a time, and what is written there next
 * is the answer. The first answer counts, wherever it is given.
 */
import { messageOf } from "@riziro/shared";
import {
  answerIn,
  ASKED_BACK,
  optionsIn,
  saidTo,
  saidToPermission,
  type PersonRequest,
} from "@riziro/shared/permissions";
import { holdsKey } from "@riziro/shared/secrets";
import type { HeardMessage } from "../../platform";
import type { MessengersPorts } from "../../ports";
import { PlatformRefusal } from "../../speaking";
import { textOfRequest } from "./words";

/** For who walks away from the computer, and for a chat that is still being made. */
const LOOK_AGAIN_MS = 5000;
/** Whatever ends one request, a stop or another mode, mostly ends those beside it. */
const SETTLED_MS = 100;
/** So long a word may be meant for what was answered elsewhere. */
const LATE_MS = 10 * 60_000;
/** Nobody reads more in a chat before they agree. */
const MOST_CHARACTERS = 20_000;
const IS_OVER = "这个请求已经在别处处理过，或者已经停止。这句话没有转告 Agent。";
const TOO_EARLY = "⚠️ 你的回复比上面的请求先到，没有算作回答。请看过请求后再回复一次。";
const IN_WORDS = "⏸️ 上面的请求还在等你，请用文字回答。";
const PUT_ASIDE =
  "⏸️ 上面的请求先放着，接下来的话不算回答。要回答，请用 /switch 回到那个会话，或到电脑或手机上的 Riziro 里处理。";
const NOT_SHOWN =
  "⏸️ Agent 有一个请求在等你，但它的内容发不到这里。请到电脑或手机上的 Riziro 里处理，或发送 /stop 停止。";

/** The chat in which somebody follows a session. */
export interface SeenIn {
  chatId: string;
  title: string | undefined;
  /** The turn was asked for at the computer: who still sits there needs no word. */
  isAtDesk?: boolean;
}

interface AskedIn extends SeenIn {
  isInGroup: boolean;
}

interface ChatRequestsParts {
  ports: Pick<MessengersPorts, "approvals" | "person" | "runs" | "isLookedAt" | "platformTime">;
  seenIn(sessionId: string): AskedIn | undefined;
  say(chatId: string, text: string): Promise<void>;
  /** False when the session takes nothing now. */
  tellAgent(sessionId: string, message: HeardMessage): Promise<boolean>;
  log(text: string): void;
}

interface Told extends Pick<AskedIn, "title" | "isInGroup"> {
  request: PersonRequest;
  /** To its questions, in their order. */
  answers: string[];
  /** Since when the chat has it before its eyes. What was written earlier was said about something else. */
  shownAt?: number | undefined;
  /** What was said in the chat is on its way. */
  isInHand?: boolean;
  /** The agent has read what was said beyond a yes or no. */
  isHeard?: boolean;
  /** The message that answers it has files, which the agent has to get first. */
  comesWithFiles?: boolean;
}

export function createChatRequests({ ports, seenIn, say, tellAgent, log }: ChatRequestsParts) {
  const { approvals, person, runs, isLookedAt, platformTime } = ports;
  /** In the order of asking. */
  const open = new Map<string, PersonRequest>();
  const told = new Map<string, Told>();
  const missed = new Map<string, { request: PersonRequest; at: number }>();
  /** By request, the chat that has gone on without an answer, and the sessions in which it is asked again. */
  const aside = new Map<string, { chatId: string; sessionIds: readonly (string | undefined)[] }>();
  /** Chats that have not taken a word, until somebody writes there. */
  const closed = new Set<string>();
  let nextLook: NodeJS.Timeout | undefined;

  const speak = (chatId: string, text: string) =>
    void say(chatId, text).catch((error: unknown) => log(`发送消息失败: ${String(error)}`));

  function show(chatId: string, asked: Told): void {
    const { request, title, answers, isInGroup } = asked;
    asked.shownAt = undefined;
    const text = textOfRequest(request, title, { place: answers.length, isInGroup });
    // A key would lie with the platform from then on.
    const isForChats = text.length <= MOST_CHARACTERS && !holdsKey(text);
    const said = isForChats ? say(chatId, text) : Promise.reject(new PlatformRefusal("请求太长，或含有密钥"));
    said.then(
      () => void (asked.shownAt = platformTime()),
      (error: unknown) => {
        log(`发送消息失败: ${messageOf(error)}`);
        if (told.get(chatId) !== asked) return;
        // Nobody has seen it, and nobody will unless it is said again.
        told.delete(chatId);
        if (!(error instanceof PlatformRefusal)) return;
        closed.add(chatId);
        say(chatId, NOT_SHOWN).then(
          () => {
            open.delete(request.requestId);
            reopen(chatId);
          },
          (refusal: unknown) => log(`发送消息失败: ${messageOf(refusal)}`),
        );
      },
    );
  }
  function reopen(chatId: string): void {
    if (closed.delete(chatId)) look();
  }

  function look(): void {
    clearTimeout(nextLook);
    for (const request of open.values()) {
      const seen = aside.has(request.requestId) ? undefined : seenIn(request.sessionId);
      if (!seen || told.has(seen.chatId) || closed.has(seen.chatId) || (seen.isAtDesk && isLookedAt())) continue;
      if (runs.ownerOf(request.sessionId)?.isStopping) continue;
      const { chatId, title, isInGroup } = seen;
      missed.delete(chatId);
      const asked: Told = { request, title, isInGroup, answers: [] };
      told.set(chatId, asked);
      show(chatId, asked);
    }
    lookIn(LOOK_AGAIN_MS);
  }
  function lookIn(ms: number): void {
    clearTimeout(nextLook);
    if (open.size > 0) nextLook = setTimeout(look, ms).unref();
  }

  function ended(requestId: string): void {
    open.delete(requestId);
    aside.delete(requestId);
    for (const [chatId, { request, isInHand }] of told) {
      // A chat in which the request is just being answered has missed nothing.
      if (request.requestId !== requestId || isInHand) continue;
      told.delete(chatId);
      missed.set(chatId, { request, at: platformTime() });
    }
    lookIn(SETTLED_MS);
  }

  const release = approvals.follow((_, event) => {
    if (event.type === "asked") {
      open.set(event.request.requestId, event.request);
      look();
    } else if (event.type === "settled") ended(event.requestId);
  });

  async function answerTold(asked: Told, message: HeardMessage): Promise<boolean> {
    const { chatId, text } = message;
    const { request, answers } = asked;
    const said = saidTo(request, text, answers);
    if (!said) {
      speak(chatId, ASKED_BACK);
      return true;
    }
    if (request.kind === "question" && answers.length + 1 < request.questions.length) {
      answers.push(answerIn(request.questions[answers.length]!, text));
      show(chatId, asked);
      return true;
    }
    asked.isInHand = true;
    try {
      if (said.isWish) asked.isHeard ||= await tellAgent(request.sessionId, message);
      await person.answer(said.answer);
      open.delete(request.requestId);
      speak(chatId, said.outcome);
      return !said.isWish || asked.isHeard === true;
    } catch (error) {
      // Somebody was faster. Otherwise it is asked again.
      if (!open.has(request.requestId)) return asked.isHeard || isTooLate(request, message);
      speak(chatId, `❌ ${messageOf(error)}`);
      return true;
    } finally {
      told.delete(chatId);
      look();
    }
  }

  /** An answer, and nothing that would make sense without its question. */
  const isOnlyAnswer = (request: PersonRequest, text: string) =>
    request.kind === "question"
      ? request.questions.some((question) => optionsIn(question, text).length > 0)
      : saidToPermission({}, text)?.isWish === false;
  function isTooLate(request: PersonRequest, { chatId, text }: HeardMessage): boolean {
    const isLate = isOnlyAnswer(request, text);
    if (isLate) speak(chatId, IS_OVER);
    return isLate;
  }

  return {
    /** False when the agent itself is to read the message. */
    async answer(message: HeardMessage): Promise<boolean> {
      const { chatId, text, files, sentAt = platformTime() } = message;
      const asked = told.get(chatId);
      // A line that was away may bring an answer to what was asked before.
      const isSeen = asked?.shownAt !== undefined && asked.shownAt <= sentAt;
      if (asked) asked.comesWithFiles = false;
      if (files.length > 0) {
        if (isSeen && text.trim()) asked.comesWithFiles = true;
        else if (isSeen) speak(chatId, IN_WORDS);
        return false;
      }
      if (isSeen) return answerTold(asked, message);
      if (asked) {
        const isEarly = isOnlyAnswer(asked.request, text);
        if (isEarly) speak(chatId, TOO_EARLY);
        return isEarly;
      }
      const { request, at } = missed.get(chatId) ?? { at: 0 };
      missed.delete(chatId);
      return request !== undefined && sentAt - at < LATE_MS && isTooLate(request, message);
    },
    /** Whether what is written there now is an answer. */
    isAsking: (chatId: string) => told.get(chatId)?.shownAt !== undefined,

    /** What has come with an answer is with the agent of the session `toldIn`, if with any: now the words count. */
    async answerWithFiles(message: HeardMessage, toldIn: string | undefined): Promise<void> {
      const asked = told.get(message.chatId);
      if (!asked?.comesWithFiles) return;
      asked.comesWithFiles = false;
      asked.isHeard = toldIn === asked.request.sessionId;
      if (toldIn) await answerTold(asked, message);
      else speak(message.chatId, IN_WORDS);
    },

    /** The chat stops what asks there, also for an automation: gives its session. What it says next is about something else. */
    stopIn(chatId: string): string | undefined {
      const sessionId = told.get(chatId)?.request.sessionId;
      told.delete(chatId);
      missed.delete(chatId);
      return sessionId;
    },
    /** A command has led the chat to another session: what it says next is for that one. */
    goOn(chatId: string, before: string | undefined, now: string | undefined): void {
      for (const [requestId, one] of aside) {
        if (now && one.chatId === chatId && one.sessionIds.includes(now)) aside.delete(requestId);
      }
      missed.delete(chatId);
      const request = told.get(chatId)?.request;
      if (request && request.sessionId !== now) {
        told.delete(chatId);
        aside.set(request.requestId, { chatId, sessionIds: [before, request.sessionId] });
        speak(chatId, PUT_ASIDE);
      }
      look();
    },
    /** Somebody follows a session from now on. */
    look,
    /** Somebody has written there: the platform may take what it has refused. */
    reopen,
    close(): void {
      release();
      clearTimeout(nextLook);
    },
  };
}
