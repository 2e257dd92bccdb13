/** Asks the runtime until the turn has an outcome: once, unless its session is lost or a passing failure came first. */
import { setTimeout as pause } from "node:timers/promises";
import type { AgentRuntimeAdapter } from "@riziro/agent-core/contract";
import {
  describeFailure,
  extractErrorDetails,
  firstRetryMs,
  isRetryableProviderError,
} from "@riziro/agent-core/errors";
import { announceRetry } from "@riziro/agent-core/patience";
import { messageOf, shortened } from "@riziro/shared";
import type { SDKAssistantMessage, SDKMessage, SDKResultMessage } from "@riziro/shared/agent-messages";
import type { RetryAttempt, RetryStatus } from "@riziro/shared/messages";
import { withoutKey } from "@riziro/shared/providers";
import type { Attempt } from "../../agent-setup";
import { displayTextOf, errorMessageFor, failureOfResult } from "./failure";
import { resolveEndReason } from "./outcome";
import type { PreparedProviderQuery } from "./preparation";
import type { RuntimeSessionBinder } from "./runtime-binding";
import type { Meter } from "./spending";
import type { Transcript } from "./transcript";

interface AttemptPorts extends PreparedProviderQuery {
  adapter: AgentRuntimeAdapter;
  binder: RuntimeSessionBinder;
  transcript: Transcript;
  meter: Pick<Meter, "take">;
  startedAt: number;
  stop: AbortSignal;
  tellRetry(status: RetryStatus): void;
  /** The runtime's messages, with what the turn's companions add to them. */
  following(stream: AsyncIterable<SDKMessage>): AsyncIterable<SDKMessage>;
  /** Of the message that begins the query. */
  promptUuid: string;
  /** The runtime is at work and takes queued input. */
  onQuery(): void;
}

/** How an attempt has ended. After a stop, nothing that it says counts. */
export interface AttemptEnd {
  /** In words for the person. The conversation shows it already. */
  error?: string | undefined;
  /** By which programs know it. */
  errorCode?: string | undefined;
  result?: SDKResultMessage | undefined;
  /** Resolves when the runtime has let go. */
  drained?: Promise<void>;
}

interface Failure {
  /** As the provider or the library said it. */
  text: string;
  kind?: string | undefined;
  /** The failure came as the model's reply, so the runtime's session holds the prompt. */
  isReply?: boolean;
}

type Remedy = "replay-history" | "ask-for-words" | "wait";

/** Failures are kept in several places, and told to the person. */
const LONGEST_FAILURE = 4_000;
/**
 * The runtimes repeat a failed request themselves, where they can go on in place. A whole attempt is repeated only for
 * a passing failure that they left alone.
 */
const MAX_WAITS = 3;

/** In the place of a prompt that the runtime's session holds: a task that is read twice may be done twice. */
const GO_ON =
  "（系统提示：上一次请求因模型服务暂时不可用而没有得到完整的回复，用户没有看到其中任何内容。请直接处理用户的上一条消息。）";

type Try = Attempt & { isPromptHeld?: boolean | undefined };

export async function runAttempts(ports: AttemptPorts): Promise<AttemptEnd> {
  const { binder, stop, tellRetry } = ports;
  let attempt: Try = { memory: binder.resume ? "kept" : "none" };
  let waits = 0;

  function remedyFor({ text, kind }: Failure, wasRetried: boolean): Remedy | undefined {
    const isLost = kind === "session_not_found" || describeFailure(text, kind).code === "thinking_signature_invalid";
    if (isLost) return attempt.memory === "kept" ? "replay-history" : undefined;
    if (kind === "empty_output") return attempt.followsEmptyOutput ? undefined : "ask-for-words";
    return !wasRetried && waits < MAX_WAITS && isRetryableProviderError(text) ? "wait" : undefined;
  }

  function attemptData(reason: string, errorCode: string | undefined, delaySeconds: number): RetryAttempt {
    return { attempt: waits, timestamp: Date.now(), reason, errorCode, errorMessage: reason, delaySeconds };
  }

  for (let isRepeat = false; ; isRepeat = true) {
    const end = await runAttempt(ports, attempt, isRepeat, remedyFor);
    if (!("remedy" in end)) {
      const { error, errorCode } = end;
      if (waits > 0 && error) tellRetry({ status: "failed", attemptData: attemptData(error, errorCode, 0) });
      return end;
    }
    const once = { status: "starting", attempt: 1, maxAttempts: 1, delaySeconds: 0 } as const;
    switch (end.remedy) {
      case "replay-history":
        console.info(
          `[Agent 编排] 检测到 ${end.kind === "session_not_found" ? "session-not-found" : "思考签名"} 错误，清除 sdkSessionId 并切换到上下文回填模式`,
        );
        binder.forgetLostSession();
        attempt = { memory: "lost" };
        tellRetry({ ...once, reason: "Session 已失效，切换到上下文回填模式" });
        break;
      case "ask-for-words":
        attempt = { memory: attempt.memory, followsEmptyOutput: true };
        tellRetry({ ...once, reason: "模型没有给出回复" });
        break;
      case "wait": {
        attempt.isPromptHeld ||= attempt.memory === "kept" && end.isReply;
        const delayMs = firstRetryMs(1_000) * 2 ** waits++;
        const { message, code } = describeFailure(end.text, end.kind);
        announceRetry(tellRetry, MAX_WAITS, attemptData(message, code, delayMs / 1000));
        await pause(delayMs, undefined, { signal: stop }).catch(() => {});
      }
    }
  }
}

async function runAttempt(
  {
    adapter,
    binder,
    transcript,
    meter,
    prompts,
    query,
    startedAt,
    stop,
    tellRetry,
    following,
    promptUuid,
    onQuery,
  }: AttemptPorts,
  attempt: Try,
  isRepeat: boolean,
  remedyFor: (failure: Failure, wasRetried: boolean) => Remedy | undefined,
): Promise<AttemptEnd | (Failure & { remedy: Remedy })> {
  const { apiKey } = query.credentials;
  /** Some providers repeat the key that they refuse, and some answer with a whole page. */
  const keyless = <Value>(value: Value, longest = LONGEST_FAILURE): Value =>
    JSON.parse(JSON.stringify(value), (_, part: unknown) => {
      return typeof part === "string" ? shortened(withoutKey(part, apiKey), longest) : part;
    }) as Value;
  const storedBefore = transcript.storedCount();
  const end: AttemptEnd = {};
  let again: (Failure & { remedy: Remedy }) | undefined;
  let wasRetried = false;
  let showsRetry = isRepeat;

  /** Once something has reached the session, a repetition would say it, or do it, twice. */
  function fail(failure: Failure, shown?: SDKAssistantMessage): void {
    const remedy = transcript.storedCount() === storedBefore && remedyFor(failure, wasRetried);
    if (remedy) {
      again = { ...failure, remedy };
      return transcript.dropUnfinished();
    }
    const message = shown ?? errorMessageFor(describeFailure(failure.text, failure.kind));
    transcript.keepUnfinished();
    // Under an id of its own, so that it does not take the place of what was said before it.
    transcript.add({ ...message, uuid: undefined });
    end.errorCode = message._errorCode;
    end.error = displayTextOf({ title: message._errorTitle ?? "", message: message.error!.message });
  }

  function hearResult(result: SDKResultMessage): void {
    const text = failureOfResult(result);
    const { reason, label } = resolveEndReason({ resultSubtype: result.subtype });
    // A step that was cut off for a queued message is followed by the answer to that one.
    const isCutOff = result.terminal_reason?.startsWith("aborted");
    if (text === undefined || isCutOff) end.error = end.errorCode = undefined;
    // A limit of ours says which it was.
    else if (reason.startsWith("max_")) end.error = result.errors?.[0] ?? label;
    else if (end.error === undefined) fail({ text });
    if (again) return;
    end.result = result;
    transcript.keepUnfinished();
    transcript.addFromRuntime({ ...result, ...meter.take(), _durationMs: Math.max(Date.now() - startedAt, 0) });
  }

  function hear(message: SDKMessage): void {
    if (again) return;
    if (message.type === "result") {
      if (!stop.aborted) hearResult(message.is_error || message.errors ? keyless(message) : message);
    } else if (message.type === "assistant" && message.error && !message.parent_tool_use_id) {
      if (stop.aborted) return;
      const failed = keyless(message);
      // A failure that comes in words for the person has the provider's own beside them.
      const text = failed._errorDetails?.join("\n") || extractErrorDetails(failed).originalError;
      fail({ text, kind: failed.error?.errorType, isReply: true }, failed._errorCode ? failed : undefined);
    } else {
      if (showsRetry && message.type === "assistant") {
        showsRetry = false;
        tellRetry({ status: "cleared" });
      }
      if (message.type === "system" && message.subtype === "compact_boundary" && !message.parent_tool_use_id) {
        prompts.instructions.forgetTold();
      }
      transcript.addFromRuntime(message.type === "assistant" && message.error ? keyless(message, Infinity) : message);
    }
  }

  try {
    const whole = await prompts.promptOf(attempt);
    const prompt = attempt.isPromptHeld && whole !== "/compact" ? GO_ON : whole;
    if (stop.aborted) return end;
    // From "/compact" the runtime hears nothing. A new session has then heard no history, so no turn may go on with it.
    const isWorthKeeping = attempt.memory === "kept" || prompt !== "/compact";
    const stream = adapter.query({
      ...query,
      prompt,
      resume: attempt.memory === "kept" ? binder.resume : undefined,
      abortSignal: stop,
      onSessionId: isWorthKeeping ? binder.onSessionId : () => {},
      // The record may have it from an attempt before this one, and no name stands there twice.
      promptUuid: isRepeat && attempt.memory === "kept" ? undefined : promptUuid,
      onRetry(status) {
        if (stop.aborted) return;
        wasRetried = true;
        if (status.status === "starting") transcript.dropUnfinished();
        tellRetry(keyless(status));
      },
    });
    const { heard, drained } = readStream(following(stream), stop, hear, transcript.addLastWords);
    end.drained = drained;
    onQuery();
    await heard;
  } catch (error) {
    const text = keyless(messageOf(error));
    const { code } = (error ?? {}) as { code?: unknown };
    if (!stop.aborted && !again && end.error === undefined) {
      fail({ text, kind: typeof code === "string" ? code : undefined });
    }
  }
  return again && !stop.aborted ? again : end;
}

/** After a stop the turn waits so long for the reply that was cut off, and for the results of tools that end with it. */
const LONGEST_END_MS = 200;

interface StreamReading {
  /** Resolves at the stream's end, or soon after the stop: last words may follow. Rejects with what the stream throws. */
  heard: Promise<void>;
  /** The stream has really ended, and with it the runtime's processes. */
  drained: Promise<void>;
}

/** Gives the stream up soon after a stop, which so never depends on the runtime's good will. */
function readStream(
  stream: AsyncIterable<SDKMessage>,
  stop: AbortSignal,
  onMessage: (message: SDKMessage) => void,
  onLastWords: (message: SDKMessage) => void,
): StreamReading {
  const givenUp = Promise.withResolvers<void>();
  let isListening = true;
  let timer: NodeJS.Timeout | undefined;
  const giveUpSoon = () => (timer = setTimeout(givenUp.resolve, LONGEST_END_MS));
  stop.addEventListener("abort", giveUpSoon, { once: true });

  async function read(): Promise<void> {
    for await (const message of stream) (isListening ? onMessage : onLastWords)(message);
  }
  const reading = read();
  return {
    heard: Promise.race([reading, givenUp.promise]).finally(() => {
      isListening = false;
      clearTimeout(timer);
      stop.removeEventListener("abort", giveUpSoon);
    }),
    drained: reading.catch(() => {}),
  };
}
