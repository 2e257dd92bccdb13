import type { SDKPartialAssistantMessage } from "@anthropic-ai/claude-agent-sdk/core";
import type { SDKMessage, SDKTokenUsage } from "@riziro/shared/agent-messages";

/**
 * The library's messages hold what was counted when their reply began. Output is counted at its end, and by many who
 * imitate the protocol the input too; that goes with the next message.
 */
export function createLateUsage() {
  let early: SDKTokenUsage = {};
  let late: SDKTokenUsage | undefined;
  return {
    read({ event }: SDKPartialAssistantMessage): void {
      if (event.type === "message_start") [early, late] = [countsOf(event.message.usage), undefined];
      else if (event.type === "message_delta") late = { ...early, ...countsOf(event.usage) };
    },
    take(): Pick<SDKMessage, "_lateUsage"> {
      const _lateUsage = late;
      late = undefined;
      return _lateUsage ? { _lateUsage } : {};
    },
  };
}

export const COUNTERS = [
  "input_tokens",
  "output_tokens",
  "cache_read_input_tokens",
  "cache_creation_input_tokens",
] as const;

/** A provider says nothing with zero as well as with null. */
export function countsOf(usage: Partial<Record<keyof SDKTokenUsage, number | null>> | undefined): SDKTokenUsage {
  return Object.fromEntries(COUNTERS.flatMap((counter) => (usage?.[counter] ? [[counter, usage[counter]]] : [])));
}
