/*
 * Feeds hand-made library events to the mapping and compares what comes out, in order. `explain:
 * String` leaves failure texts unchanged, and `isCutShort` stays false so that failures are
 * reported.
 */
import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RetryStatus } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { createEventMapping } from "./event-mapping";

test("a wait for a busy service is told with its reason and its length when it begins", () => {
  const told: RetryStatus[] = [];
  const { handle } = createEventMapping({
    emit() {},
    onRetry: (status) => void told.push(status),
    explain: String,
    isCutShort: () => false,
  });
  // The 2,000 milliseconds become 2 seconds, and the reason is derived from the error text.
  handle({ type: "auto_retry_start", attempt: 1, maxAttempts: 3, delayMs: 2000, errorMessage: "529 Overloaded" });
  expect(told).toMatchObject([
    { status: "starting", maxAttempts: 3 },
    { status: "attempt", attemptData: { reason: "服务繁忙", delaySeconds: 2 } },
  ]);
});

test("what a reply has said stands before its failure, however soon that comes", () => {
  const told: SDKMessage[] = [];
  const { handle } = createEventMapping({
    emit: (message) => void told.push(message),
    onRetry() {},
    explain: String,
    isCutShort: () => false,
  });
  const content = [{ type: "text" as const, text: "第一点" }];
  const failure = { stopReason: "error", errorMessage: "terminated", usage: {} };
  const message = { role: "assistant", content, ...failure } as AssistantMessage;
  // The failed reply is only held back here, as a retry might still follow; `agent_settled`
  // releases it, first as a partial message with its words, then as the failure.
  handle({ type: "message_end", message });
  handle({ type: "agent_settled", aborted: false });
  expect(told).toMatchObject([{ _partial: true, message: { content } }, { error: {} }]);
});
