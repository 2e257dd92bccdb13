import type { AgentSession } from "@earendil-works/pi-coding-agent";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { appendOutputFormatPrompt } from "@riziro/agent-core/output-format";
import type { FailedEnd } from "@riziro/agent-core/run-limits";
import { isNothingToCompact } from "./event-mapping";

interface JoiningInput {
  text: string;
  /** Of the message in the log. */
  uuid: string | undefined;
  /** "interrupt" ends what runs; "steer" is read after the current step; "follow" when the agent would have ended. */
  manner: "interrupt" | "steer" | "follow";
  /** Called at the moment that the turn takes it, before anything is said in answer. What it throws refuses it. */
  take(): void;
}

interface Waiting extends JoiningInput {
  resolve(): void;
  reject(reason: unknown): void;
}

export const MOST_CONTINUATIONS = 20;

const CONTINUATION = [
  "<riziro_compaction_continuation>",
  "当前会话上下文已经安全压缩。请依据压缩摘要、保留的最近上下文和已持久化的交接状态，继续完成原始用户任务。",
  "",
  "- 不要重复已经完成或已提交的操作；先核验当前状态。",
  "- 若仍有工作，立即执行下一项具体行动。",
  "- 只有原始需求全部完成时才给出最终答复；若确实受阻，明确说明阻塞原因。",
  "</riziro_compaction_continuation>",
].join("\n");

export const abortError = (): Error => new DOMException("Agent 已停止", "AbortError");

/**
 * The prompts of one query, one after another: the first, those that interrupt it, and those after a compaction.
 * `caughtUp` resolves when the query's reader has taken all that it was told until now.
 */
export function createTurnLoop(
  { allowance, outputFormat }: Pick<AgentQueryRequest, "allowance" | "outputFormat">,
  caughtUp: () => Promise<void>,
) {
  /** Once it is reached it stays so: the person may have more done elsewhere, but what was cut short here has ended. */
  let limit: FailedEnd | undefined;
  const waiting: Waiting[] = [];
  /** By the message that the library was handed. It drops those that it has not come to. */
  const handed = new WeakMap<object, JoiningInput>();
  /** Of all that the next prompt, or the one that runs, is made of. */
  let prompted: JoiningInput["uuid"][] = [];
  let session: AgentSession | undefined;
  let isStopped = false;
  let isAbandoned = false;
  let announceStop = () => {};
  const stopped = new Promise<void>((resolve) => (announceStop = resolve));
  let isClosed = false;
  let isInterrupted = false;
  let isCompactionRequested = false;

  function abortStep(): void {
    session?.abort().catch((error: unknown) => console.warn("[Pi adapter] session.abort() 失败:", error));
  }

  function close(): void {
    isClosed = true;
    for (const input of waiting.splice(0)) input.reject(abortError());
  }

  /** The oldest, and with it those that would have been read together had the library been at work. */
  function takeNext(): string | undefined {
    const texts: string[] = [];
    const isTogether = waiting[0]?.manner === "follow";
    while (waiting[0] && (texts.length === 0 || (isTogether && waiting[0].manner === "follow"))) {
      const input = waiting.shift()!;
      try {
        input.take();
        input.resolve();
        texts.push(input.text);
        prompted.push(input.uuid);
      } catch (error) {
        input.reject(error);
      }
    }
    return texts.length > 0 ? texts.join("\n\n") : undefined;
  }

  /** Says whether anything was compacted. */
  async function compact(opened: AgentSession): Promise<boolean> {
    session = opened;
    if (isStopped) return false;
    try {
      await opened.compact();
      return true;
    } catch (error) {
      if (isStopped || isNothingToCompact((error as Error).message)) return false;
      throw error;
    }
  }

  /** The calls of the reply that reaches a limit still run: without their results the session could not go on. */
  function heedLimits({ agent }: AgentSession): void {
    const { finishTurn } = agent;
    agent.finishTurn = async (turn, signal) => {
      const decision = await finishTurn?.(turn, signal);
      // The last reply that is allowed may be the whole answer: nothing was cut short then.
      const isAnswered = turn.toolResults.length === 0 && decision?.action !== "continue" && !agent.hasQueuedMessages();
      if (!isAnswered) limit ??= allowance.reachedLimit();
      if (!limit) return decision || undefined;
      agent.clearAllQueues();
      return { action: "end" };
    };
  }

  async function run(
    opened: AgentSession,
    first: Pick<JoiningInput, "text" | "uuid">,
    taskPrompt = "",
  ): Promise<"ended" | "continuation-limit"> {
    session = opened;
    heedLimits(opened);
    prompted.push(first.uuid);
    const guided = (text: string) =>
      appendOutputFormatPrompt(taskPrompt ? `${taskPrompt}\n\n${text}` : text, outputFormat);
    let continuations = 0;
    let next: string | undefined = guided(first.text);
    // There is nothing to interrupt yet, and the first prompt may hold all that the model knows of the session.
    if (waiting[0]?.manner === "interrupt") next = [next, takeNext() ?? ""].join("\n\n");

    while (next !== undefined && !isStopped) {
      isInterrupted = false;
      await opened.prompt(next, {
        source: "rpc",
        expandPromptTemplates: false,
        // An abort from before the library has begun would be lost on it.
        preflightResult: () => void ((isStopped || isInterrupted) && abortStep()),
      });
      prompted = [];
      if (limit) break;
      const goesOn = isCompactionRequested && !isInterrupted;
      isCompactionRequested = false;
      if (goesOn) {
        await compact(opened);
        if (++continuations > MOST_CONTINUATIONS) return "continuation-limit";
      }
      // What a message has broken off stands before it in the conversation.
      if (waiting.length > 0) await Promise.race([caughtUp(), stopped]);
      const joined = takeNext();
      // What has joined meanwhile is answered on the way; the task goes on all the same.
      next = goesOn ? [guided(CONTINUATION), joined ?? ""].join("\n\n").trimEnd() : joined;
      if (next !== undefined && (limit ??= allowance.reachedLimit())) break;
    }
    close();
    return "ended";
  }

  return {
    run,
    compact,
    /** The messages of the log that the library's session gets with this message of the user. */
    uuidsOf(message: object): string[] {
      const queued = handed.get(message);
      return (queued ? [queued.uuid] : prompted.splice(0)).filter((uuid) => uuid !== undefined);
    },
    /** No more input is taken. */
    close,
    requestCompaction: () => void (isCompactionRequested = true),
    stopped,
    reachedLimit: () => limit,
    isStopped: () => isStopped,
    /** Nobody hears any more what the library still has to say, and so it must not remember it either. */
    abandon: () => void (isAbandoned = true),
    isAbandoned: () => isAbandoned,
    isCutShort: () => isStopped || isInterrupted,

    stop(): void {
      isStopped = true;
      announceStop();
      close();
      abortStep();
    },

    /** Resolves once the turn has taken the input. */
    async add(input: JoiningInput): Promise<void> {
      if (limit) throw new Error(limit.errors[0]);
      if (isClosed) throw abortError();
      if (input.manner !== "interrupt" && session?.isStreaming && !isInterrupted) {
        input.take();
        const message = { role: "user" as const, content: input.text, timestamp: Date.now() };
        handed.set(message, input);
        return input.manner === "steer" ? session.agent.steer(message) : session.agent.followUp(message);
      }
      const taken = new Promise<void>((resolve, reject) => waiting.push({ ...input, resolve, reject }));
      // A compaction between two prompts is left to finish; the input is next anyway.
      if (input.manner === "interrupt" && session && !(session.isCompacting && !session.isStreaming)) {
        isInterrupted = true;
        abortStep();
      }
      return taken;
    },
  };
}

export type TurnLoop = ReturnType<typeof createTurnLoop>;
