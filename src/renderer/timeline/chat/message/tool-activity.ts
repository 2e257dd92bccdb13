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

/** Words of a reply, and the calls that came right before them. `from` is where the words begin in the reply. */
interface ReplyStretch {
  from: number;
  activities: ChatToolActivity[];
  text: string;
}

/** The reply in the order in which it came. */
export function stretchesOf(content: string, activities: readonly ChatToolActivity[]): ReplyStretch[] {
  const stretches: Omit<ReplyStretch, "text">[] = [{ from: 0, activities: [] }];
  const ofCall = new Map<string, ChatToolActivity[]>();
  for (const activity of activities) {
    const { type, toolCallId, textOffset = 0 } = activity;
    const { from } = stretches.at(-1)!;
    if (textOffset > from && /\S/.test(content.slice(from, textOffset)))
      stretches.push({ from: textOffset, activities: [] });
    if (type === "start" || !ofCall.has(toolCallId)) ofCall.set(toolCallId, stretches.at(-1)!.activities);
    ofCall.get(toolCallId)!.push(activity);
  }
  return stretches.map((stretch, index) => ({
    ...stretch,
    text: content.slice(stretch.from, stretches[index + 1]?.from),
  }));
}
