/*
 * Reduces a finished run to a status and its messages to the last text worth passing on, cut to a
 * bounded length.
 */
import { shortened, textsIn } from "@riziro/shared";
import { isMainReply, type SDKMessage } from "@riziro/shared/agent-messages";
import type { RunCompletion } from "@riziro/shared/messages";
import type { DelegationStatus } from "@riziro/shared/sessions";

/**
 * An explicit outcomeStatus wins over the older-looking signs below it; of the stopped runs, just
 * those called off by parent or delegation count as cancelled.
 */
export function statusOfCompletion(completion: RunCompletion): DelegationStatus {
  const { outcomeStatus, stopReason, stoppedByUser, resultErrors, resultSubtype = "success" } = completion;
  if (outcomeStatus === "stopped") {
    return stopReason === "parent_cancel" || stopReason === "delegation_cancel" ? "cancelled" : "interrupted";
  }
  if (outcomeStatus) return outcomeStatus;
  if (stoppedByUser) return "interrupted";
  // Without a subtype the run counts as a success, yet one entry in resultErrors makes it failed;
  // an empty list does not.
  return resultErrors?.length || !["success", "delegation_cancelled"].includes(resultSubtype) ? "failed" : "completed";
}

const LONGEST_SUMMARY = 8_000;

/**
 * Searches from the end, passing over replies with an error code or only blanks.
 */
export function lastWordsIn(messages: readonly SDKMessage[]): string | undefined {
  for (const message of messages.toReversed()) {
    if (!isMainReply(message) || message._errorCode) continue;
    const text = textsIn(message.message.content).join("\n").trim();
    if (text) return cutShort(text, LONGEST_SUMMARY);
  }
  return undefined;
}

/** The agent has to know that more stood there. */
export const cutShort = (text: string, length: number) => shortened(text, length, "…（已截断）");
