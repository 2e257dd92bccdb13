import { splitThoughts, type WrittenPart } from "@riziro/shared/thoughts";
import type { AssistantTurn } from "@riziro/shared/transcripts";
import type { SDKAssistantMessage, SDKMessage } from "@riziro/shared/agent-messages";
import { GOAL_STATUS_LABELS, type GoalStatus } from "@riziro/shared/goals";
import type { ToolCall } from "../../tools/tool-call";
import { fallbackKeyOf } from "./timeline-items";
import { isCutResult, toolCallOf, toolOutcomesIn } from "./tool-calls";

interface Written extends WrittenPart {
  /** The host tells here how the session's goal has ended, or why it waits. */
  goalStatus?: GoalStatus;
}

/** One thing that the agent said, thought or did. Its identity holds while the turn grows, and after a reload. */
export type TurnStep = { identity: string; messageId: string } & (
  | Written
  /**
   * `steps` are those of the sub-agent that the call has started, and `taskId` is its name; `cutResult` must be fetched to
   * be seen whole.
   */
  | { type: "tool"; call: ToolCall; steps: TurnStep[]; taskId?: string; cutResult?: SDKMessage }
);

export function turnSteps({ assistantMessages, turnMessages }: AssistantTurn, isStreaming: boolean): TurnStep[] {
  const outcomes = toolOutcomesIn(turnMessages);
  const tasks = new Map(turnMessages.flatMap(taskStartedBy));
  const steps: TurnStep[] = [];
  const stepsByCall = new Map<string, TurnStep[]>();
  for (const message of assistantMessages) {
    const messageId = message.uuid ?? fallbackKeyOf(message);
    const list = stepsByCall.get(message.parent_tool_use_id ?? "") ?? steps;
    for (const [index, block] of shownBlocks(message).entries()) {
      if (block.type === "tool_use") {
        // A message that was stored twice tells of the same call.
        if (stepsByCall.has(block.id)) continue;
        const outcome = outcomes.get(block.id);
        const call = toolCallOf(block, outcome);
        const cut = outcome && isCutResult(outcome.message, call.toolName) && { cutResult: outcome.message };
        const own: TurnStep[] = [];
        if (block.id) stepsByCall.set(block.id, own);
        list.push({
          type: "tool",
          identity: `${messageId}:tool:${block.id || index}`,
          messageId,
          call,
          steps: own,
          ...(tasks.has(block.id) && { taskId: tasks.get(block.id)! }),
          ...cut,
        });
      } else if (block.type === "text" || block.type === "thinking") {
        const parts: Written[] =
          block.type === "thinking"
            ? [{ type: "thinking", text: block.thinking }]
            : message._goalVisibleResult
              ? [goalOutcomeIn(block.text)]
              : splitThoughts(block.text, isStreaming);
        for (const [place, part] of parts.entries()) {
          if (/\S/.test(part.text ?? "")) list.push({ ...part, identity: `${messageId}:${index}:${place}`, messageId });
        }
      }
    }
  }
  return steps;
}

function taskStartedBy(message: SDKMessage): [callId: string, taskId: string][] {
  if (message.type !== "system" || message.subtype !== "task_started") return [];
  const { tool_use_id: callId, task_id: taskId } = message;
  return callId && taskId ? [[callId, taskId]] : [];
}

/** The text of a failed message is its error, which has a card of its own. */
function shownBlocks({ message: { content }, error, _errorCode }: SDKAssistantMessage) {
  if (!Array.isArray(content)) return [];
  return error ? content.filter(({ type }) => type === "thinking" && _errorCode === "empty_output") : content;
}

function goalOutcomeIn(text: string): Written {
  const statuses = Object.keys(GOAL_STATUS_LABELS) as GoalStatus[];
  const goalStatus = statuses.find((status) => text.startsWith(`Goal ${GOAL_STATUS_LABELS[status]}\n`));
  return { type: "text", text, ...(goalStatus && { goalStatus }) };
}
