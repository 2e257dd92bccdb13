/** How full a session's context is, read from its messages: the same rule while they stream and once they are stored. */
import type { SDKMessage, SDKResultMessage, SDKTokenUsage } from "@riziro/shared/agent-messages";
import type { ContextUsageReading } from "@riziro/shared/messages";
import { builtinContextWindow, resolveContextWindow } from "@riziro/shared/models";

type Reading = ContextUsageReading;
type Setting = Pick<Reading, "model" | "contextWindow" | "usageUpdatedAt">;

/**
 * Fractions, NaN, strings and whole numbers beyond 2^53 - 1 all fail, so a sum that has grown too
 * large fails as well as a malformed field.
 */
export const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/** Sub-agents have contexts of their own. */
export const isOfMainAgent = (message: SDKMessage): boolean =>
  !message.parent_tool_use_id && !message.isSidechain && !message.isReplay;

export const isCompactBoundary = (message: SDKMessage): boolean =>
  message.type === "system" && message.subtype === "compact_boundary" && isOfMainAgent(message);

/**
 * The model that the result names itself goes before the caller's. A null from the lookup becomes
 * undefined, so that callers can fall back with `??`.
 */
export function windowOfResult({ modelUsage, _channelModelId }: SDKResultMessage, model?: string): number | undefined {
  return resolveContextWindow(modelUsage, _channelModelId ?? model) ?? undefined;
}

/** Undefined when the message tells nothing new. */
export function contextUsageFromMessage(
  current: Reading | undefined,
  message: SDKMessage,
  contextWindow: number | undefined,
  usageUpdatedAt: number | undefined,
): Reading | undefined {
  if (!isOfMainAgent(message) || message._partial) return undefined;
  // User, result and system messages that name no model keep the one of the current reading.
  const model = message._channelModelId ?? (message.type === "assistant" ? message.message.model : current?.model);
  const setting = { model, contextWindow, usageUpdatedAt };
  switch (message.type) {
    case "system": {
      const inputTokens = isCompactBoundary(message) && message.compact_metadata?.post_tokens;
      // Without a positive figure this is undefined, just as for a message that tells nothing.
      // Callers therefore ask `isCompactBoundary` too, to drop the old reading.
      return isCount(inputTokens) && inputTokens > 0 ? { inputTokens, contextWindow, usageUpdatedAt } : undefined;
    }
    case "assistant":
      return message.error ? undefined : readingOf(message.message.usage, setting);
    case "user":
      return readingOf(message._lateUsage, setting);
    case "result": {
      const window = windowOfResult(message, model) ?? contextWindow;
      // The result's own usage is the sum of all requests of the turn.
      const isOneRequest = message.num_turns === 1 && Object.keys(message.modelUsage ?? {}).length <= 1;
      // Three requests of 1,000 tokens would add up to 3,000 here, though the context holds far
      // less. So the sum counts only for a single request, and only while there is no reading yet.
      const usage = message._lateUsage ?? (!current && isOneRequest ? message.usage : undefined);
      const isNewWindow = current && window !== undefined && window !== current.contextWindow;
      return (
        readingOf(usage, { ...setting, contextWindow: window }) ??
        (isNewWindow ? { ...current, contextWindow: window } : undefined)
      );
    }
    default:
      return undefined;
  }
}

function readingOf(usage: SDKTokenUsage | undefined, setting: Setting): Reading | undefined {
  if (!usage) return undefined;
  const { input_tokens, output_tokens: outputTokens } = usage;
  const cacheReadTokens = usage.cache_read_input_tokens ?? undefined;
  const cacheCreationTokens = usage.cache_creation_input_tokens ?? undefined;
  // A missing `input_tokens` fails the check and gives no reading; the other three may be absent
  // and then count as 0.
  if (![input_tokens, outputTokens ?? 0, cacheReadTokens ?? 0, cacheCreationTokens ?? 0].every(isCount)) return;
  const inputTokens = input_tokens! + (cacheReadTokens ?? 0) + (cacheCreationTokens ?? 0);
  // Zero is taken as not counted, so it never replaces an earlier reading.
  if (inputTokens === 0 || !isCount(inputTokens)) return undefined;
  const contextWindow = setting.contextWindow ?? builtinContextWindow(setting.model ?? "") ?? undefined;
  // `contextWindow` must follow the spread, or an undefined one in `setting` would overwrite the
  // built-in window.
  return { inputTokens, outputTokens, cacheReadTokens, cacheCreationTokens, ...setting, contextWindow };
}
