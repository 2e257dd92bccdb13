import type { PiLibrary } from "../library/load";
import type { ContextMessage } from "./budget";

/** More than any text has. What a provider counts can be wrong. */
const HIGHEST = 6;

/**
 * The library takes four characters for a token. In Chinese that many are three or four, so of a session's newest words
 * it would keep several times as much as was meant. By what the provider has counted, so many tokens are in one of its.
 */
export function tokenDensity(
  pi: Pick<PiLibrary, "estimateTokens" | "calculateContextTokens">,
  messages: readonly ContextMessage[],
): number {
  // A reply from before a compaction has counted what is no longer there.
  const since = messages.findLast(({ role }) => role === "compactionSummary")?.timestamp ?? 0;
  for (const [place, message] of [...messages.entries()].reverse()) {
    if (message.role !== "assistant" || message.stopReason === "error" || message.stopReason === "aborted") continue;
    const counted = message.timestamp > since ? pi.calculateContextTokens(message.usage) : 0;
    const reckoned = messages.slice(0, place + 1).reduce((sum, each) => sum + pi.estimateTokens(each), 0);
    return Math.min(Math.max(counted / reckoned, 1), HIGHEST);
  }
  return 1;
}
