/*
 * Sums up the tool calls of a chat reply. `mergeToolCalls` folds the events into one entry per
 * call, and from these come the rows, the count of failures and the step now running. What is
 * drawn depends on the number of calls, on whether the reply is still streaming, and on whether
 * the reader has opened the line.
 */
import type { ChatToolActivity } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { memo } from "react";
import { chatToolsAtom } from "../../../state/chat-tools";
import { Arrow, stepIndent, stepLine } from "../../message/step-line";
import { CurrentStep, TaskProgressSummary } from "../../message/task-progress";
import { useOpened } from "../../message/use-opened";
import type { ToolCall } from "../../tools/tool-call";
import { ToolLabel, ToolRow } from "../../tools/tool-row";
import { mergeToolCalls } from "./tool-activity";

interface ToolActivitySummaryProps {
  /** Under it is remembered what the reader has opened. */
  id: string;
  activities: readonly ChatToolActivity[];
  isStreaming?: boolean;
  startedAt?: number;
}

/** What the model did besides writing: one line, which opens into a line for each call. */
export const ToolActivitySummary = memo(function ToolActivitySummary(props: ToolActivitySummaryProps) {
  const { id, activities, isStreaming = false, startedAt } = props;
  const { isOpen, toggle } = useOpened(id);
  const calls = mergeToolCalls(activities);
  const tools = useAtomValue(chatToolsAtom);
  // Gives undefined while there is no list of tools, and for a call whose tool is not in it.
  const ownNameOf = ({ toolName }: ToolCall) => tools?.find(({ meta }) => meta.id === toolName)?.meta.name;
  const rows = calls.map((call) => (
    <ToolRow key={call.id} id={`${id}:${call.id}`} call={call} ownName={ownNameOf(call)} isLive={isStreaming} />
  ));
  // No calls render nothing, since React skips `false`, and a single call stands as its own row.
  // The hooks are all above this return, as their order may not change between renders.
  if (calls.length < 2) return calls.length > 0 && <section className="mb-1.5">{rows}</section>;

  const failed = calls.filter(({ isError }) => isError).length;
  const isCounting = isStreaming && !isOpen;
  // Of several calls running at once, the one heard of last is named. With A done and B and C
  // running, C is shown below a count of one.
  const current = calls.findLast(({ isDone }) => !isDone);
  return (
    <section className="mb-1.5">
      {/* The same button while the tools run and afterwards, so that it keeps the focus. */}
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => toggle(currentTarget)}
        className={stepLine}
      >
        {isCounting ? (
          <TaskProgressSummary completedSteps={calls.filter(({ isDone }) => isDone).length} startedAt={startedAt} />
        ) : (
          <>
            <Arrow isOpen={isOpen} />
            运行了 {calls.length} 个工具{failed > 0 && <span className="text-danger"> · {failed} 个失败</span>}
          </>
        )}
      </button>
      {isCounting && current && (
        <CurrentStep>
          <ToolLabel call={current} ownName={ownNameOf(current)} isRunning />
        </CurrentStep>
      )}
      {isOpen && <div className={stepIndent}>{rows}</div>}
    </section>
  );
});
