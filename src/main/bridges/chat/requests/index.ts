/**
 * What agents ask while nobody may sit at the computer. A chat is asked one thing at a time, and what is written there next
 * is the answer. The first answer counts, wherever it is given.
 */
import { messageOf } from "@riziro/shared";
import type { PersonRequest } from "@riziro/shared/permissions";
import type { HeardMessage } from "../../platform";
import type { BridgesPorts } from "../../ports";
import { PlatformRefusal } from "../../speaking";
import { answerIn, optionsIn, textOfRequest, verdictIn } from "./words";

/** For who walks away from the computer, and for a chat that is still being made. */
const LOOK_AGAIN_MS = 5000;
/** So long a word may be meant for what was answered elsewhere. */
const LATE_MS = 10 * 60_000;
const ANSWERED_ELSEWHERE = "这个请求已经在别处处理过了，这句话没有转告 Agent。";

/** The chat in which somebody follows a session. */
export interface SeenIn {
  chatId: string;
  title: string | undefined;
  /** It was asked for at the computer: who still sits there needs no word. */
  isAtDesk?: boolean;
}

interface ChatRequestsParts {
  ports: Pick<BridgesPorts, "approvals" | "person" | "runs" | "isLookedAt">;
  seenIn(sessionId: string): SeenIn | undefined;
  say(chatId: string, text: string): Promise<void>;
  /** False when the session takes nothing now. */
  tellAgent(sessionId: string, message: HeardMessage): Promise<boolean>;
  log(text: string): void;
}

interface Told {
  request: PersonRequest;
  title: string | undefined;
  /** To its questions, in their order. */
  answers: string[];
}

export function createChatRequests({ ports, seenIn, say, tellAgent, log }: ChatRequestsParts) {
  const { approvals, person, runs, isLookedAt } = ports;
  /** In the order of asking. */
  const open = new Map<string, PersonRequest>();
  const told = new Map<string, Told>();
  const missed = new Map<string, { request: PersonRequest; at: number }>();
  let nextLook: NodeJS.Timeout | undefined;

  const speak = (chatId: string, text: string) =>
    void say(chatId, text).catch((error: unknown) => log(`发送消息失败: ${String(error)}`));

  function look(): void {
    clearTimeout(nextLook);
    for (const request of open.values()) {
      const { chatId, title, isAtDesk } = seenIn(request.sessionId) ?? {};
      if (chatId === undefined || told.has(chatId) || (isAtDesk && isLookedAt())) continue;
      missed.delete(chatId);
      const asked: Told = { request, title, answers: [] };
      told.set(chatId, asked);
      say(chatId, textOfRequest(request, title)).catch((error: unknown) => {
        log(`发送消息失败: ${messageOf(error)}`);
        // Nobody has seen it, and nobody will unless it is said again.
        if (!(error instanceof PlatformRefusal) && told.get(chatId) === asked) told.delete(chatId);
      });
    }
    if (open.size > 0) nextLook = setTimeout(look, LOOK_AGAIN_MS).unref();
  }

  function ended(requestId: string): void {
    // What a chat answers now is no news there.
    if (!open.delete(requestId)) return;
    for (const [chatId, { request }] of told) {
      if (request.requestId !== requestId) continue;
      told.delete(chatId);
      const isStopped = runs.ownerOf(request.sessionId)?.isStopping ?? true;
      if (!isStopped) missed.set(chatId, { request, at: Date.now() });
    }
    look();
  }

  const release = approvals.follow((_, event) => {
    if ("request" in event) {
      open.set(event.request.requestId, event.request);
      look();
    } else if ("requestId" in event) ended(event.requestId);
  });

  /** What the chat is told. `isForAgent`: the agent has not read yet what else was said. */
  async function settle(
    { request, answers }: Told,
    message: HeardMessage,
  ): Promise<{ reply: string; isForAgent?: boolean }> {
    const { text } = message;
    const { requestId, sessionId, runId } = request;
    const response = { requestId, sessionId, runId };
    if ("questions" in request) {
      const given = request.questions.map(({ question }, place) => [question, answers[place]!]);
      await person.answerQuestions({ ...response, answers: Object.fromEntries(given) as Record<string, string> });
      return { reply: "✅ 已回答" };
    }
    const verdict = verdictIn(text);
    const isAllowed = verdict === "allow" || verdict === "always";
    if ("toolName" in request) {
      // What to do instead is there before the agent goes on.
      const isForAgent = !verdict && !(await tellAgent(sessionId, message));
      const alwaysAllow = verdict === "always" && request.alwaysAllows !== undefined;
      await person.answerPermission({ ...response, behavior: isAllowed ? "allow" : "deny", alwaysAllow });
      return { reply: `${isAllowed ? "✅ 已允许" : "🚫 已拒绝"}：${request.description}`, isForAgent };
    }
    const action = isAllowed ? "approve_edit" : verdict ? "deny" : "feedback";
    await person.answerPlan({ ...response, action, feedback: text });
    const replies = { approve_edit: "✅ 已批准计划，开始执行", deny: "🚫 已拒绝计划", feedback: "✅ 已转告修改意见" };
    return { reply: replies[action] };
  }

  async function answerTold(asked: Told, message: HeardMessage): Promise<boolean> {
    const { chatId, text } = message;
    const { request, title, answers } = asked;
    if ("questions" in request) {
      answers.push(answerIn(request.questions[answers.length]!, text));
      if (answers.length < request.questions.length) {
        speak(chatId, textOfRequest(request, title, answers.length));
        return true;
      }
    }
    open.delete(request.requestId);
    try {
      const { reply, isForAgent = false } = await settle(asked, message);
      speak(chatId, reply);
      return !isForAgent;
    } catch (error) {
      speak(chatId, `❌ ${messageOf(error)}`);
      // Then it is asked again.
      open.set(request.requestId, request);
      return true;
    } finally {
      told.delete(chatId);
      look();
    }
  }

  /** An answer, and nothing that would make sense without its question. */
  const isOnlyAnswer = (request: PersonRequest, text: string) =>
    "questions" in request
      ? request.questions.some((question) => optionsIn(question, text).length > 0)
      : verdictIn(text) !== undefined;

  return {
    /** False when the agent itself is to read the message. */
    async answer(message: HeardMessage): Promise<boolean> {
      const { chatId, text, files } = message;
      if (files.length > 0) return false;
      const asked = told.get(chatId);
      if (asked) return answerTold(asked, message);
      const { request, at } = missed.get(chatId) ?? { at: 0 };
      missed.delete(chatId);
      const isLate = request !== undefined && Date.now() - at < LATE_MS && isOnlyAnswer(request, text);
      if (isLate) speak(chatId, ANSWERED_ELSEWHERE);
      return isLate;
    },
    /** Somebody follows a session from now on. */
    look,
    close(): void {
      release();
      clearTimeout(nextLook);
    },
  };
}
