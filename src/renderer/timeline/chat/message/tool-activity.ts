import type { ChatToolActivity } from "@riziro/shared/messages";
import type { ToolCall } from "../../tools/tool-call";

/** The calls behind the activities, in the order in which they were first heard of. */
export function mergeToolCalls(activities: readonly ChatToolActivity[]): ToolCall[] {
  const calls = new Map<string, ToolCall>();
  for (const { type, toolCallId: id, toolName, input, isError = false, result } of activities) {
    const before = calls.get(id);
    const known = { id, input: input ?? before?.input ?? {} };
    if (type === "start") calls.set(id, { ...known, toolName, isDone: false, isError: false });
    else calls.set(id, { ...known, toolName: before?.toolName ?? toolName, isDone: true, isError, result });
  }
  return [...calls.values()];
}
