import type { ChatToolActivity } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { ChevronRight, CircleAlert } from "lucide-react";
import { memo } from "react";
import { chatToolsAtom } from "../../../state/chat-tools/chat-tools";
import { Spinner } from "../../../ui/spinner";
import { useElapsedSeconds } from "../../message/use-elapsed-seconds";
import { useOpened } from "../../message/use-opened";
import { mergeToolCalls, type ToolCall } from "./tool-activity";
import { toolDisplay } from "../../tools/tool-display";
import { ToolResultView } from "../../tools/tool-result-view";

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
  const rows = calls.map((call, index) => (
    <ToolActivityRow key={call.id} id={`${id}:${call.id}`} call={call} index={index} isStreaming={isStreaming} />
  ));
  if (calls.length < 2) return calls.length > 0 && <section className="mb-2.5">{rows}</section>;

  const failed = calls.filter(({ isError }) => isError).length;
  const isCounting = isStreaming && !isOpen;
  const current = calls.findLast(({ isDone }) => !isDone);
  return (
    <section className="mb-2.5">
      {/* The same button while the tools run and afterwards, so that it keeps the focus. */}
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => toggle(currentTarget)}
        className={line}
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
        <p className={`${indented} flex items-center gap-1.5 py-0.5 text-control text-muted-foreground`}>
          <CallLabel call={current} isRunning />
        </p>
      )}
      {isOpen && <div className={`${indented} flex flex-col gap-0.5`}>{rows}</div>}
    </section>
  );
});

const line =
  "-ml-1 flex max-w-full items-center gap-1.5 rounded-sm px-1 py-0.5 text-start text-control text-muted-foreground tabular-nums transition-colors live:hover:text-foreground [&>svg]:size-4 [&>svg]:shrink-0";
const indented = "mt-1.5 ml-1.75 border-l-2 border-border pl-3.25";

function TaskProgressSummary({ completedSteps, startedAt }: { completedSteps: number; startedAt?: number }) {
  const seconds = useElapsedSeconds(true, startedAt);
  return (
    <>
      <Spinner />
      正在执行任务{completedSteps > 0 && ` · 已完成 ${completedSteps} 步`} · 持续 {seconds} 秒
      <Arrow isOpen={false} />
    </>
  );
}

function ToolActivityRow({
  id,
  call,
  index,
  isStreaming,
}: {
  id: string;
  call: ToolCall;
  index: number;
  isStreaming: boolean;
}) {
  const { toolName, isDone, isError, result } = call;
  const { isOpen, toggle } = useOpened(id);
  const isRunning = isStreaming && !isDone;
  return (
    <div
      className={isStreaming ? "animate-appear [animation-fill-mode:backwards]" : undefined}
      style={{ animationDelay: `${index < 10 ? index * 30 : 0}ms` }}
    >
      <button
        type="button"
        disabled={!result}
        aria-expanded={result ? isOpen : undefined}
        onClick={({ currentTarget }) => toggle(currentTarget)}
        className={line}
      >
        {isRunning && <Spinner />}
        {isError && <CircleAlert role="img" aria-label="失败" className="text-danger" />}
        <CallLabel call={call} isRunning={isRunning} />
        {/* The reply was stopped or broke off, and no result will come any more. */}
        {!isDone && !isStreaming && <span className="shrink-0">（未完成）</span>}
        {result && <Arrow isOpen={isOpen} />}
      </button>
      {isOpen && result && (
        <div className="mt-1 mb-2 rounded-md border border-border bg-field px-3 py-2.5 select-text">
          <ToolResultView toolName={toolName} result={result} isError={isError} />
        </div>
      )}
    </div>
  );
}

function CallLabel({ call, isRunning }: { call: ToolCall; isRunning: boolean }) {
  const ownName = useAtomValue(chatToolsAtom)?.find(({ meta }) => meta.id === call.toolName)?.meta.name;
  const { Icon, label, runningLabel } = toolDisplay(call, ownName);
  return (
    <>
      <Icon aria-hidden className="size-4 shrink-0" />
      <span className="min-w-0 truncate">{isRunning ? runningLabel : label}</span>
    </>
  );
}

const Arrow = ({ isOpen }: { isOpen: boolean }) => (
  <ChevronRight aria-hidden className={`transition-transform ${isOpen ? "rotate-90" : ""}`} />
);
