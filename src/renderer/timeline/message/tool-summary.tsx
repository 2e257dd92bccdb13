/*
 * Merges raw tool activities into calls and draws them in one of three ways: nothing for no calls,
 * a bare row for one, a folding summary for more. While a reply streams and the summary is closed,
 * its heading counts finished steps and seconds, with the latest unfinished call below. Each row
 * keeps its own open state and shows the call's output through `OutputCollapse`.
 */
import type { ChatToolActivity } from "@riziro/shared/messages";
import { ChevronRight, CircleAlert, Wrench } from "lucide-react";
import { useState } from "react";
import { Spinner } from "../../ui/spinner";
import { OutputCollapse } from "./output-collapse";
import { mergeToolCalls, type ToolCall } from "./tool-activity";
import { toolLabel } from "./tool-names";
import { useElapsedSeconds } from "./use-elapsed-seconds";

interface ToolActivitySummaryProps {
  activities: readonly ChatToolActivity[];
  isStreaming?: boolean;
  /**
   * Without it the seconds run from the moment counting begins, so opening and closing the summary
   * during a stream starts them again at 0.
   */
  startedAt?: number;
}

/** What the model did besides writing: one line, which opens into a line for each call. */
export function ToolActivitySummary({ activities, isStreaming = false, startedAt }: ToolActivitySummaryProps) {
  const [isOpen, setIsOpen] = useState(false);
  const calls = mergeToolCalls(activities);
  // Opening the summary ends the counting even in mid-stream: the rows then show what is running,
  // and the heading gives the number of calls instead.
  const isCounting = isStreaming && calls.length > 1 && !isOpen;
  // Hooks must run on every render, so this stands before the early returns, also where the
  // seconds go unused.
  const elapsed = useElapsedSeconds(isCounting, startedAt);
  if (calls.length === 0) return null;
  if (calls.length === 1) {
    return (
      <section className="mb-3">
        <ToolActivityRow call={calls[0]!} />
      </section>
    );
  }

  // A call that is done counts here whether or not it failed; failures are named only in the
  // heading that does not count.
  const done = calls.filter(({ isDone }) => isDone).length;
  const failed = calls.filter(({ isError }) => isError).length;
  // Calls may overlap, so the latest unfinished one is named. Between calls there is none, and the
  // line below the heading goes away.
  const current = calls.findLast(({ isDone }) => !isDone);
  return (
    <section className="mb-3">
      <button type="button" aria-expanded={isOpen} onClick={() => setIsOpen(!isOpen)} className={line}>
        {isCounting ? (
          <>
            <Busy />
            正在执行任务{done > 0 && ` · 已完成 ${done} 步`} · 持续 {elapsed} 秒
          </>
        ) : (
          <>
            <Arrow isOpen={isOpen} />
            运行了 {calls.length} 个工具{failed > 0 && <span className="text-danger">· {failed} 个失败</span>}
          </>
        )}
      </button>
      {isCounting && current && <p className="pl-5 text-control text-muted-foreground">{toolLabel(current)}</p>}
      {isOpen && (
        <div className="mt-1 flex flex-col gap-0.5 pl-4">
          {calls.map((call) => (
            <ToolActivityRow key={call.id} call={call} />
          ))}
        </div>
      )}
    </section>
  );
}

const line =
  "-ml-1 flex max-w-full items-center gap-1.5 rounded-sm px-1 py-0.5 text-start text-control text-muted-foreground tabular-nums transition-colors live:hover:text-foreground";

function ToolActivityRow({ call }: { call: ToolCall }) {
  const [isOpen, setIsOpen] = useState(false);
  // An empty result counts as none: the button is disabled, has no arrow and reports no expanded
  // state.
  const hasResult = Boolean(call.result);
  return (
    <div>
      <button
        type="button"
        disabled={!hasResult}
        aria-expanded={hasResult ? isOpen : undefined}
        onClick={() => setIsOpen(!isOpen)}
        className={line}
      >
        {!call.isDone ? (
          <Busy />
        ) : call.isError ? (
          <CircleAlert className="size-4 text-danger" />
        ) : (
          <Wrench className="size-4" />
        )}
        <span className="min-w-0 wrap-anywhere">{toolLabel(call)}</span>
        {hasResult && <Arrow isOpen={isOpen} />}
      </button>
      {isOpen && hasResult && (
        <div className="my-1 ml-5 rounded-md border border-border bg-field px-3 py-2">
          <OutputCollapse isError={call.isError}>{call.result!}</OutputCollapse>
        </div>
      )}
    </div>
  );
}

const Arrow = ({ isOpen }: { isOpen: boolean }) => (
  <ChevronRight aria-hidden className={`size-4 shrink-0 transition-transform ${isOpen ? "rotate-90" : ""}`} />
);
const Busy = () => (
  <span className="flex shrink-0 *:size-4">
    <Spinner />
  </span>
);
