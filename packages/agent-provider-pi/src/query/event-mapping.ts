import { randomUUID } from "node:crypto";
import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { AgentSessionEvent } from "@earendil-works/pi-coding-agent";
import { describeFailure } from "@riziro/agent-core/errors";
import { announceRetry } from "@riziro/agent-core/patience";
import type { SDKMessage, SDKSystemMessage } from "@riziro/shared/agent-messages";
import type { RetryStatus } from "@riziro/shared/messages";
import { toFinalMessage, toPartialMessage, toToolResultMessage } from "../messages/convert";
import { libraryToolName, piToolDisplayName } from "../tools/vocabulary";
import { createLatestValueThrottle } from "@riziro/agent-core/throttle";
import { tellFailure } from "./told-failures";

interface EventMappingPorts {
  emit(message: SDKMessage): void;
  onRetry(status: RetryStatus): void;
  explain(failure: string): string;
  /** The person has stopped or interrupted what runs: its failure is no news. */
  isCutShort(): boolean;
}

type EventOf<Type> = Extract<AgentSessionEvent, { type: Type }>;

const PARTIAL_INTERVAL_MS = 50;

/** Turns what the library reports during one query into the stream. */
export function createEventMapping({ emit, onRetry, explain, isCutShort }: EventMappingPorts) {
  const replies: AssistantMessage[] = [];
  /** Of the reply that grows. Another try keeps it, and so takes the place of what the failed one has shown. */
  let uuid = randomUUID();
  /** A reply that failed is kept back until it is clear that the library will not recover from it. */
  let failed: AssistantMessage | undefined;
  /** Of the newest reply that failed. */
  let lastFailure = "";
  const toolsInProgress = new Set<string>();
  const partials = createLatestValueThrottle(
    (reply: AssistantMessage) => emit(toPartialMessage(reply, uuid)),
    PARTIAL_INTERVAL_MS,
  );

  function publish(reply: AssistantMessage): void {
    if (reply.stopReason !== "aborted" || reply.content.length > 0) emit(toFinalMessage(reply, uuid));
    uuid = randomUUID();
  }

  function releaseFailure(): void {
    if (failed && !isCutShort()) {
      // The model will know its last words, so they stand before the failure, however soon that has come.
      if (failed.content.length > 0) emit(toPartialMessage(failed, uuid));
      publish(failed);
    }
    failed = undefined;
  }

  /** The library stores the reply and runs its calls after this, so what is mended here is mended for both. */
  function endReply(reply: AssistantMessage): void {
    partials.drop();
    // By this a rewind or a fork finds the entry. The library keeps fields that it does not know, and sends them nowhere.
    Object.assign(reply, { streamUuid: uuid });
    for (const block of reply.content) if (block.type === "toolCall") block.name = libraryToolName(block.name);
    if (reply.errorMessage) tellFailure(reply, (lastFailure = explain(reply.errorMessage)));
    if (reply.stopReason === "error" && isCutShort()) reply.stopReason = "aborted";
    replies.push(reply);
    if (reply.stopReason === "error") failed = reply;
    else publish(reply);
  }

  function attemptOf(attempt: number, errorMessage: string, delayMs: number) {
    const { title: reason, code: errorCode } = describeFailure(errorMessage);
    return { attempt, timestamp: Date.now(), reason, errorCode, errorMessage, delaySeconds: delayMs / 1000 };
  }

  function endCompaction({ aborted, result, errorMessage, willRetry }: EventOf<"compaction_end">): void {
    if (result && !aborted && willRetry) failed = undefined;
    else releaseFailure();
    const system = (fields: Omit<SDKSystemMessage, "type">) => emit({ type: "system", uuid: randomUUID(), ...fields });
    const failure = (text: string) => system({ subtype: "status", compact_result: "failed", compact_error: text });
    if (aborted) failure("上下文压缩已取消。");
    else if (result) {
      const compact_metadata = { pre_tokens: result.tokensBefore, post_tokens: result.estimatedTokensAfter };
      system({ subtype: "compact_boundary", summary: result.summary, compact_metadata });
    } else if (errorMessage && !isNothingToCompact(errorMessage))
      failure(describeFailure(explain(errorMessage)).message);
    else {
      const isRepeated = /already compacted/i.test(errorMessage ?? "");
      const message = isRepeated ? "当前上下文已经压缩过，无需重复压缩。" : "当前上下文较小，暂时无需压缩。";
      system({ subtype: "compact_noop", message });
    }
  }

  function handle(event: AgentSessionEvent): void {
    switch (event.type) {
      case "turn_start":
        // A queued message goes on after a failure too.
        return releaseFailure();
      case "message_update":
        if (event.message.role === "assistant") partials.schedule(event.message);
        return;
      case "message_end":
        if (event.message.role === "assistant") endReply(event.message);
        if (event.message.role === "toolResult") emit(toToolResultMessage(event.message));
        return;
      case "tool_execution_update":
        // The update says only that the tool is at work, and once is enough for that.
        if (toolsInProgress.has(event.toolCallId)) return;
        toolsInProgress.add(event.toolCallId);
        return emit({
          type: "tool_progress",
          tool_use_id: event.toolCallId,
          tool_name: piToolDisplayName(event.toolName),
          parent_tool_use_id: null,
        });
      case "auto_retry_start":
        failed = undefined;
        return tellOfRetry(event);
      case "summarization_retry_scheduled":
        return tellOfRetry(event);
      case "auto_retry_end":
        if (event.success || isCutShort()) return onRetry({ status: "cleared" });
        return onRetry({ status: "failed", attemptData: attemptOf(event.attempt, lastFailure || "重试失败", 0) });
      case "summarization_retry_finished":
        return onRetry({ status: "cleared" });
      case "compaction_start":
        return emit({ type: "system", subtype: "compacting" });
      case "compaction_end":
        return endCompaction(event);
      case "agent_settled":
        return releaseFailure();
      default:
    }
  }

  function tellOfRetry(event: EventOf<"auto_retry_start" | "summarization_retry_scheduled">): void {
    const { attempt, maxAttempts, delayMs, errorMessage } = event;
    const failure = (event.type === "auto_retry_start" && lastFailure) || explain(errorMessage);
    announceRetry(onRetry, maxAttempts, attemptOf(attempt, failure, delayMs));
  }

  return {
    handle,
    /** All of this query so far, those that failed too. */
    replies: replies as readonly AssistantMessage[],
    dispose: partials.drop,
  };
}

export const isNothingToCompact = (failure: string): boolean => /already compacted|nothing to compact/i.test(failure);
