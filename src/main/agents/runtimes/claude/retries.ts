import type { SDKAPIRetryMessage } from "@anthropic-ai/claude-agent-sdk/core";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { describeFailure } from "@riziro/agent-core/errors";
import { announceRetry } from "@riziro/agent-core/patience";
import type { RetryAttempt } from "@riziro/shared/messages";
import { toldOf } from "./failures";
import type { KeyRelay } from "./key-relay";

/** The program repeats a failed request by itself. The run is told, so that it shows this and does not repeat it too. */
export function createRetryReport({ onRetry }: AgentQueryRequest, relay: KeyRelay, lastWords: () => string) {
  let current: RetryAttempt | undefined;
  return {
    begin({ attempt, max_retries: maxAttempts, retry_delay_ms }: SDKAPIRetryMessage): void {
      const failure = relay.failureBehind();
      const errorMessage = failure ? toldOf(failure) : "与模型服务的连接中断";
      const { title: reason, code: errorCode } = failure
        ? describeFailure(errorMessage)
        : { title: errorMessage, code: "network_error" };
      const delaySeconds = Math.round(retry_delay_ms / 100) / 10;
      current = {
        attempt,
        timestamp: Date.now(),
        reason,
        errorCode,
        errorMessage,
        delaySeconds,
        stderr: lastWords() || undefined,
      };
      announceRetry(onRetry, maxAttempts, current);
    },
    /** With the text of the failure when the last attempt failed too. */
    end(errorMessage?: string): void {
      if (!current) return;
      onRetry?.(
        errorMessage === undefined
          ? { status: "cleared" }
          : { status: "failed", attemptData: { ...current, timestamp: Date.now(), errorMessage } },
      );
      current = undefined;
    },
  };
}
