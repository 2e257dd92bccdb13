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
  handle({ type: "auto_retry_start", attempt: 1, maxAttempts: 3, delayMs: 2000, errorMessage: "529 Overloaded" });
  expect(told).toMatchObject([
    { status: "starting", maxAttempts: 3 },
    { status: "attempt", attemptData: { reason: "服务繁忙", delaySeconds: 2 } },
  ]);
});
