import { setTimeout as wait } from "node:timers/promises";
import type { Query, SDKCompactBoundaryMessage } from "@anthropic-ai/claude-agent-sdk/core";

const ANSWER_MS = 5_000;

/**
 * The library counts only the messages that a compaction has left. Instructions and tools fill the window as before it,
 * and everybody else counts them too.
 */
export async function withWholeSize(
  boundary: SDKCompactBoundaryMessage,
  query: Query,
): Promise<SDKCompactBoundaryMessage> {
  const { compact_metadata: metadata } = boundary;
  if (!metadata.post_tokens) return boundary;
  const usage = await Promise.race([
    query.getContextUsage({ detail: "full" }).catch(() => undefined),
    wait(ANSWER_MS, undefined, { ref: false }),
  ]);
  const constant = usage?.categories.filter(({ kind, id }) => kind === "used" && id !== "messages") ?? [];
  const post_tokens = constant.reduce((sum, { tokens }) => sum + tokens, metadata.post_tokens);
  return { ...boundary, compact_metadata: { ...metadata, post_tokens } };
}
